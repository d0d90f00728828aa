// The terminals of a page. Ids are the page's own; a missing or blank one means "default".
import type { WorkspaceRequest } from "./workspace.ts"

interface TerminalRef {
  id?: string | undefined
}

export type TerminalStartRequest = TerminalRef & WorkspaceRequest
export type TerminalWriteRequest = TerminalRef & { data: string }
export type TerminalResizeRequest = TerminalRef & { cols: number; rows: number }

export type TerminalEvent =
  | { id: string; type: "terminal-output"; data: string }
  /** With a `failure` the shell has not ended by itself, and the code says nothing. */
  | { id: string; type: "terminal-exit"; code: number; failure?: string }
