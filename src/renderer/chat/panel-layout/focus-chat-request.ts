// How the window brings a chat forward that is already shown somewhere.
import type { SessionRef } from "../../../bridge/records/workspace.ts"

/** The panels that can hold chat tabs. */
export type ChatPlacement = "side" | "bottom"

export interface FocusChatRequest {
  view: "main" | ChatPlacement
  session: SessionRef
  /** Grows with every request; a receiver acts once for each. */
  nonce: number
  highlight: boolean
}
