// How an MCP server fares, as clients of the HTTP API see it.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

export const Connected = Schema.Struct({ status: Schema.Literal("connected") }).annotate({
  identifier: "MCPStatusConnected",
})

/** Not connected by choice. */
export const Disabled = Schema.Struct({ status: Schema.Literal("disabled") }).annotate({
  identifier: "MCPStatusDisabled",
})

export const Failed = Schema.Struct({ status: Schema.Literal("failed"), error: Schema.String }).annotate({
  identifier: "MCPStatusFailed",
})

export const NeedsAuth = Schema.Struct({ status: Schema.Literal("needs_auth") }).annotate({
  identifier: "MCPStatusNeedsAuth",
})

export const NeedsClientRegistration = Schema.Struct({
  status: Schema.Literal("needs_client_registration"),
  error: Schema.String,
}).annotate({ identifier: "MCPStatusNeedsClientRegistration" })

/**
 * Readers tell the five variants apart by `status`. `error` exists on the failed and
 * needs_client_registration variants only, so narrow on `status` before reading it.
 */
export const Status = Schema.Union([Connected, Disabled, Failed, NeedsAuth, NeedsClientRegistration]).annotate({
  identifier: "MCPStatus",
})
export type Status = typeof Status.Type

export const Resource = Schema.Struct({
  name: Schema.String,
  uri: Schema.String,
  description: optional(Schema.String),
  mimeType: optional(Schema.String),
  /** The server's name. */
  client: Schema.String,
}).annotate({ identifier: "McpResource" })

/**
 * Shared constants do for these two, as they carry nothing that differs from server to server.
 */
export const connected: Status = { status: "connected" }
export const disabled: Status = { status: "disabled" }
/**
 * A function, because each failure has its own text: `failed("x")` gives `{ status: "failed",
 * error: "x" }`. Sign-in returns it as an ordinary result, so a refused code doesn't make the
 * effect itself fail.
 */
export const failed = (error: string): Status => ({ status: "failed", error })
