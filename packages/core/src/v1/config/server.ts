// Where the server listens when it runs on its own.
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { Schema } from "effect"

/**
 * Every field may be left out, so an empty object is valid. No defaults are set here; whoever
 * reads the settings must handle an absent port or hostname.
 */
export const Server = Schema.Struct({
  port: optional(PositiveInt),
  hostname: optional(Schema.String),
  mdns: optional(Schema.Boolean.annotate({ description: "Publish the server by mDNS service discovery" })),
  mdnsDomain: optional(Schema.String),
  cors: optional(Schema.Array(Schema.String).annotate({ description: "Additional origins that CORS allows" })),
}).annotate({ identifier: "ServerConfig" })
export type Server = typeof Server.Type
