// How to reach an MCP server: a program to start, or an address.
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { Schema } from "effect"

/**
 * Spread into both kinds of server, so that a switch or time-out added here applies to local and
 * remote ones alike.
 */
const common = {
  enabled: optional(Schema.Boolean.annotate({ description: "Start the server on startup" })),
  timeout: optional(PositiveInt.annotate({ description: "Time-out in milliseconds of requests to the server" })),
}

/**
 * Program and arguments are separate elements of `command`. A relative `cwd` is kept as it is
 * written; nothing is resolved here.
 */
export const Local = Schema.Struct({
  type: Schema.Literal("local"),
  command: Schema.Array(Schema.String).annotate({ description: "The program and its arguments" }),
  cwd: optional(
    Schema.String.annotate({ description: "Working directory; a relative path resolves from the workspace" }),
  ),
  environment: optional(Schema.Record(Schema.String, Schema.String)),
  ...common,
}).annotate({ identifier: "McpLocalConfig" })
export type Local = typeof Local.Type

/**
 * No field is required, so `{}` is valid. The port must lie between 1 and 65535, and its default
 * is not filled in by decoding. The names are in camel case here; `migrateMcp` changes them to
 * snake case, so a new field has to be added there too.
 */
export const OAuth = Schema.Struct({
  clientId: optional(Schema.String.annotate({ description: "Without it the client registers itself (RFC 7591)" })),
  clientSecret: optional(Schema.String),
  scope: optional(Schema.String),
  callbackPort: optional(
    Schema.Int.check(Schema.isBetween({ minimum: 1, maximum: 65535 })).annotate({
      description: "Port of the local callback server (default 19876); ignored when redirectUri is set",
    }),
  ),
  redirectUri: optional(Schema.String.annotate({ description: "Default: http://127.0.0.1:19876/mcp/oauth/callback" })),
}).annotate({ identifier: "McpOAuthConfig" })
export type OAuth = typeof OAuth.Type

/**
 * `oauth` has three states: absent, settings, or `false`. Migration keeps `false` distinct from
 * absent.
 */
export const Remote = Schema.Struct({
  type: Schema.Literal("remote"),
  url: Schema.String,
  headers: optional(Schema.Record(Schema.String, Schema.String)),
  oauth: optional(Schema.Union([OAuth, Schema.Literal(false)])),
  ...common,
}).annotate({ identifier: "McpRemoteConfig" })
export type Remote = typeof Remote.Type

/**
 * The literal in `type` tells the two apart. `migrate` also uses the presence of `type` to tell a
 * definition from an entry that merely holds `enabled`.
 */
export const Info = Schema.Union([Local, Remote])
export type Info = typeof Info.Type
