// The two ways in which a tool call fails: the tool says so itself, or the runtime refuses what goes in or comes out.
import { Data } from "effect"
import type { DiagnosticKind } from "./result.ts"

export class ToolError extends Data.TaggedError("ToolError")<{ readonly message: string; readonly cause?: unknown }> {}

export const toolError = (message: string, cause?: unknown) =>
  new ToolError(cause === undefined ? { message } : { message, cause })

export class ToolRuntimeError extends Error {
  override readonly name = "ToolRuntimeError"
  readonly kind: DiagnosticKind
  readonly suggestions: ReadonlyArray<string>

  constructor(kind: DiagnosticKind, message: string, suggestions: ReadonlyArray<string> = []) {
    super(message)
    this.kind = kind
    this.suggestions = suggestions
  }
}
