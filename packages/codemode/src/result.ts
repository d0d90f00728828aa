// What a run of a script answers: its value or a diagnostic, beside its log lines and the tool calls that it made.
import { Schema } from "effect"

export const DiagnosticKind = Schema.Literals([
  "ParseError",
  "UnsupportedSyntax",
  "UnknownTool",
  "InvalidToolInput",
  "InvalidToolOutput",
  "InvalidDataValue",
  "ToolCallLimitExceeded",
  "TimeoutExceeded",
  "ToolFailure",
  "ExecutionFailure",
])
export type DiagnosticKind = typeof DiagnosticKind.Type

export const Diagnostic = Schema.Struct({
  kind: DiagnosticKind,
  message: Schema.String,
  /** Counted from 1. */
  location: Schema.optionalKey(Schema.Struct({ line: Schema.Number, column: Schema.Number })),
  suggestions: Schema.optionalKey(Schema.Array(Schema.String)),
})
export type Diagnostic = typeof Diagnostic.Type

const trace = {
  logs: Schema.optionalKey(Schema.Array(Schema.String)),
  truncated: Schema.optionalKey(Schema.Boolean),
  toolCalls: Schema.Array(Schema.Struct({ name: Schema.String })),
}

export const Success = Schema.Struct({ ok: Schema.Literal(true), value: Schema.Json, ...trace })
export type Success = typeof Success.Type

export const Failure = Schema.Struct({ ok: Schema.Literal(false), error: Diagnostic, ...trace })
export type Failure = typeof Failure.Type

export const Result = Schema.Union([Success, Failure])
export type Result = typeof Result.Type
