// Permissions of the first-generation engine: the rules that let an agent act, and the questions put to the user where
// no rule decides. The second generation's records in ../permission.ts name the same ideas differently.
import { Schema } from "effect"
import { JsonMap, optional, prefixed } from "../base.ts"
import { define, inventory } from "../event.ts"
import * as Identifier from "../identifier.ts"
import { SessionID } from "../session-id.ts"

export const ID = Object.assign(prefixed("per").pipe(Schema.brand("PermissionID")), {
  ascending: (id?: string) => ID.make(id || `per_${Identifier.ascending()}`),
})
export type ID = typeof ID.Type

export const Action = Schema.Literals(["allow", "deny", "ask"]).annotate({ identifier: "PermissionAction" })
export type Action = typeof Action.Type

/** `permission` and `pattern` are wildcard patterns. */
export const Rule = Schema.Struct({
  permission: Schema.String,
  pattern: Schema.String,
  action: Action,
}).annotate({ identifier: "PermissionRule" })
export type Rule = typeof Rule.Type

/** The last rule that matches decides; without one the user is asked. */
export const Ruleset = Schema.Array(Rule).annotate({ identifier: "PermissionRuleset" })
export type Ruleset = typeof Ruleset.Type

const question = {
  sessionID: SessionID,
  permission: Schema.String,
  patterns: Schema.Array(Schema.String),
  metadata: JsonMap,
  /** The patterns that are allowed from then on when the user answers "always". */
  always: Schema.Array(Schema.String),
  tool: optional(Schema.Struct({ messageID: Schema.String, callID: Schema.String })),
}

export const Request = Schema.Struct({ id: ID, ...question }).annotate({ identifier: "PermissionRequest" })
export type Request = typeof Request.Type

export const Reply = Schema.Literals(["once", "always", "reject"])
export type Reply = typeof Reply.Type

const answer = {
  reply: Reply,
  /** With a "reject", a correction that the model gets to read. */
  message: optional(Schema.String),
}

export const ReplyBody = Schema.Struct(answer).annotate({ identifier: "PermissionReplyBody" })
export type ReplyBody = typeof ReplyBody.Type

export const AskInput = Schema.Struct({ id: optional(ID), ...question, ruleset: Ruleset }).annotate({
  identifier: "PermissionAskInput",
})
export type AskInput = typeof AskInput.Type

export const ReplyInput = Schema.Struct({ requestID: ID, ...answer }).annotate({ identifier: "PermissionReplyInput" })
export type ReplyInput = typeof ReplyInput.Type

const Asked = define({ type: "permission.asked", schema: Request.fields })
const Replied = define({
  type: "permission.replied",
  schema: { sessionID: SessionID, requestID: ID, reply: Reply },
})
export const Event = { Asked, Replied, Definitions: inventory(Asked, Replied) }
