// What the host may write to its log: listed names, small counts, identifiers and fingerprints. Whatever else a caller
// passes is dropped here, so no path, message or content of the user's can reach the file.
import { createHash } from "node:crypto"
import type { WorkspaceTarget } from "../../bridge/records/workspace.ts"
import { DIAGNOSTIC_CODES, DIAGNOSTIC_EVENTS, type DiagnosticCode, type DiagnosticEvent } from "./names.ts"

export type DiagnosticLevel = "info" | "warn" | "error"

export interface DiagnosticInput {
  readonly event: DiagnosticEvent
  readonly code: DiagnosticCode
  readonly level?: DiagnosticLevel | undefined
  readonly workspaceID?: string | undefined
  readonly directoryFingerprint?: string | undefined
  readonly category?: "stderr" | "stdout" | undefined
  readonly count?: number | undefined
  readonly exitCode?: number | null | undefined
  /** The id of the page that the record concerns. */
  readonly webContentsID?: number | undefined
}

export interface DiagnosticRecord extends DiagnosticInput {
  readonly time: string
  readonly level: DiagnosticLevel
}

/** Never fails and never waits. */
export type WriteDiagnostic = (input: DiagnosticInput) => void

const matches = (pattern: RegExp) => (value: unknown) => typeof value === "string" && pattern.test(value)
const isCount = (value: unknown) => typeof value === "number" && Number.isInteger(value) && value >= 0 && value <= 1e9

const optionalFields = [
  ["workspaceID", matches(/^[\w-]{1,128}$/)],
  ["directoryFingerprint", matches(/^[0-9a-f]{64}$/)],
  ["category", matches(/^std(err|out)$/)],
  ["count", isCount],
  ["exitCode", isCount],
  ["webContentsID", isCount],
] as const

export const diagnosticRecord = (input: DiagnosticInput): DiagnosticRecord => ({
  time: new Date().toISOString(),
  level: input.level ?? "info",
  event: DIAGNOSTIC_EVENTS.includes(input.event) ? input.event : "diagnostics",
  code: DIAGNOSTIC_CODES.includes(input.code) ? input.code : "diagnostics-start-failed",
  ...Object.fromEntries(optionalFields.flatMap(([name, fits]) => (fits(input[name]) ? [[name, input[name]]] : []))),
})

/** Stands for a file or a folder in the log. */
export const diagnosticPathFingerprint = (path: string) => createHash("sha256").update(path).digest("hex")

export { diagnosticPathFingerprint as diagnosticDirectoryFingerprint }

/** The field that relates a record to a project. */
export const diagnosticWorkspace = (workspace: WorkspaceTarget) =>
  workspace.kind === "ssh"
    ? { workspaceID: workspace.workspaceID }
    : { directoryFingerprint: diagnosticPathFingerprint(workspace.directory) }
