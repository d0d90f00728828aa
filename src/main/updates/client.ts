// What the host asks of whatever finds and applies new releases. A client never acts unasked.
import type { DiagnosticLevel } from "../diagnostics/record.ts"

export interface UpdateClient {
  /** The version of a newer release, or nothing. */
  check(): Promise<string | undefined>
  /** Fetches and verifies the release that the last check found. */
  download(onProgress: (percent: number) => void): Promise<void>
  /** When it fails, the app is as it was and runs on. */
  quitAndInstall(): Promise<void>
}

/** The diagnostics log takes no free text, so a client's line is its level alone. */
export type UpdateLog = (level: DiagnosticLevel) => void
