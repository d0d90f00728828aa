// What the session routes take in their query and body. Bodies are the engine's inputs without the session's id, which
// stands in the path.
import { NonNegativeInt, optional } from "@zodezidez/schema/base"
import { Reply } from "@zodezidez/schema/v1/permission"
import { MessageID } from "@zodezidez/schema/v1/session"
import { Schema, Struct } from "effect"
import * as Prompt from "../../session/prompt-input.ts"
import * as Session from "../../session/schema.ts"
import { routing } from "../declaration.ts"

export const ListQuery = Schema.Struct({
  ...routing,
  scope: Schema.optionalKey(Schema.Literal("project")),
  global: Schema.optionalKey(Schema.Boolean),
  path: Schema.optionalKey(Schema.String),
  roots: Schema.optionalKey(Schema.Boolean),
  start: Schema.optionalKey(Schema.Finite),
  search: Schema.optionalKey(Schema.String),
  limit: Schema.optionalKey(NonNegativeInt),
})

/** A name that the client gives to a run when it starts it, so that it can abort it before the server has taken it. */
export const RunQuery = Schema.Struct({ ...routing, run: Schema.optionalKey(Schema.String) })

export const DiffQuery = Schema.Struct({ ...routing, messageID: Schema.optionalKey(MessageID) })

export const MessagesQuery = Schema.Struct({
  ...routing,
  limit: Schema.optionalKey(NonNegativeInt),
  /** A page's cursor: gives the messages that stand before that page. */
  before: Schema.optionalKey(Schema.String),
})

export const { CreateInput } = Session
export const ForkPayload = Session.ForkInput.mapFields(Struct.omit(["sessionID"]))

export const UpdatePayload = Schema.Struct({
  title: optional(Schema.String),
  metadata: optional(Session.Metadata),
  /** These rules are added to the session's own. */
  permission: Session.Info.fields.permission,
  time: optional(Schema.Struct({ archived: optional(Session.ArchivedTimestamp) })),
})

export const InitPayload = Schema.Struct({ ...Prompt.ModelRef.fields, messageID: MessageID })
export const SummarizePayload = Schema.Struct({ ...Prompt.ModelRef.fields, auto: optional(Schema.Boolean) })
export const PromptPayload = Prompt.PromptInput.mapFields(Struct.omit(["sessionID"]))
export const CommandPayload = Prompt.CommandInput.mapFields(Struct.omit(["sessionID"]))
export const ShellPayload = Prompt.ShellInput.mapFields(Struct.omit(["sessionID"]))
export const RevertPayload = Schema.Struct({
  messageID: MessageID,
  partID: optional(Session.PartID),
  records: optional(Schema.Boolean),
})
export const PermissionResponsePayload = Schema.Struct({ response: Reply })
