// How to reach MCP servers: a program to start, or an address.
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { Schema } from "effect"

const text = Schema.String
/**
 * Zero is refused, so it can't be used to switch a time limit off.
 */
const described = (description: string) => optional(PositiveInt.annotate({ description }))

export const Timeout = Schema.Struct({
  startup: described("Maximum time in milliseconds to establish and initialize the MCP server."),
  request: described("Maximum time in milliseconds to wait for each MCP request after initialization."),
}).annotate({ identifier: "ConfigV2.MCP.Timeout" })

/**
 * Spread into both kinds of server, so that either can be disabled or given its own timeout in the
 * same way.
 */
const common = { disabled: optional(Schema.Boolean), timeout: optional(Timeout) }

export const Local = Schema.Struct({
  type: Schema.Literal("local"),
  command: Schema.Array(text),
  cwd: optional(
    text.annotate({
      description: "Working directory for the MCP server process. Relative paths resolve from the workspace directory.",
    }),
  ),
  environment: optional(Schema.Record(text, text)),
  ...common,
}).annotate({ identifier: "ConfigV2.MCP.Local" })

/**
 * Every key may be left out, so `{}` is valid. The port may be 1 or 65535 themselves, but not 0.
 */
export const OAuth = Schema.Struct({
  client_id: optional(text),
  client_secret: optional(text),
  scope: optional(text),
  callback_port: optional(Schema.Int.check(Schema.isBetween({ minimum: 1, maximum: 65535 }))),
  redirect_uri: optional(text),
}).annotate({ identifier: "ConfigV2.MCP.OAuth" })

/**
 * `oauth: false` is a value of its own, so it can be told apart from a key that was left out.
 */
export const Remote = Schema.Struct({
  type: Schema.Literal("remote"),
  url: text,
  headers: optional(Schema.Record(text, text)),
  oauth: optional(Schema.Union([OAuth, Schema.Literal(false)])),
  ...common,
}).annotate({ identifier: "ConfigV2.MCP.Remote" })

/**
 * Servers have a level of their own, so one may be named "timeout" without a clash. `type` decides
 * whether `command` or `url` is required.
 */
export const Info = Schema.Struct({
  /** For the servers that have none of their own. */
  timeout: optional(Timeout),
  servers: optional(Schema.Record(text, Schema.Union([Local, Remote]))),
}).annotate({ identifier: "ConfigV2.MCP" })
export type Info = typeof Info.Type
