// Permissions of the second-generation engine. They name the ideas of v1/permission.ts anew: an action on resources is
// asked for, and the rules decide its effect.
import { Schema } from "effect"
import { JsonMap, optional, prefixed } from "./base.ts"
import { define, inventory } from "./event.ts"
import * as Identifier from "./identifier.ts"
import { SessionID } from "./session-id.ts"

export const ID = Object.assign(prefixed("per").pipe(Schema.brand("PermissionV2.ID")), {
  create: (id?: string) => ID.make(id || `per_${Identifier.ascending()}`),
})
export type ID = typeof ID.Type

export const Source = Schema.Union([
  Schema.Struct({ type: Schema.Literal("tool"), messageID: Schema.String, callID: Schema.String }),
]).annotate({ identifier: "PermissionV2.Source" })
export type Source = typeof Source.Type

export const Request = Schema.Struct({
  id: ID,
  sessionID: SessionID,
  action: Schema.String,
  resources: Schema.Array(Schema.String),
  /** What stays allowed in the project when the user answers "always". */
  save: optional(Schema.Array(Schema.String)),
  metadata: optional(JsonMap),
  source: optional(Source),
}).annotate({ identifier: "PermissionV2.Request" })
export type Request = typeof Request.Type

export const Reply = Schema.Literals(["once", "always", "reject"]).annotate({ identifier: "PermissionV2.Reply" })
export type Reply = typeof Reply.Type

export const Effect = Schema.Literals(["allow", "deny", "ask"]).annotate({ identifier: "PermissionV2.Effect" })
export type Effect = typeof Effect.Type

/** `action` and `resource` are wildcard patterns. */
export const Rule = Schema.Struct({
  action: Schema.String,
  resource: Schema.String,
  effect: Effect,
}).annotate({ identifier: "PermissionV2.Rule" })
export type Rule = typeof Rule.Type

/** The last rule that matches decides; without one the user is asked. */
export const Ruleset = Schema.Array(Rule).annotate({ identifier: "PermissionV2.Ruleset" })
export type Ruleset = typeof Ruleset.Type

const Asked = define({ type: "permission.v2.asked", schema: Request.fields })
const Replied = define({
  type: "permission.v2.replied",
  schema: { sessionID: SessionID, requestID: ID, reply: Reply },
})
export const Event = { Asked, Replied, Definitions: inventory(Asked, Replied) }
