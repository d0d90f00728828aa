// The two kinds of message of the first-generation engine: what the user asked and what the assistant answered.
import { Effect, Schema } from "effect"
import { JsonMap, NonNegative, NonNegativeInt, optional } from "../base.ts"
import * as FileDiff from "../file-diff.ts"
import * as Model from "../model.ts"
import * as Provider from "../provider.ts"
import { SessionID } from "../session-id.ts"
import { AssistantError } from "./message-error.ts"
import { MessageID, Part, Tokens } from "./part.ts"

export const OutputFormatText = Schema.Struct({ type: Schema.Literal("text") }).annotate({
  identifier: "OutputFormatText",
})
export type OutputFormatText = typeof OutputFormatText.Type
export const OutputFormatJsonSchema = Schema.Struct({
  type: Schema.Literal("json_schema"),
  schema: JsonMap.annotate({ identifier: "JSONSchema" }),
  retryCount: NonNegativeInt.pipe(Schema.withDecodingDefaultKey(Effect.succeed(2))),
}).annotate({ identifier: "OutputFormatJsonSchema" })
export type OutputFormatJsonSchema = typeof OutputFormatJsonSchema.Type

/** The form in which a prompt wants its answer. */
export const Format = Schema.Union([OutputFormatText, OutputFormatJsonSchema]).annotate({ identifier: "OutputFormat" })
export type Format = typeof Format.Type

const message = { id: MessageID, sessionID: SessionID }

export const User = Schema.Struct({
  ...message,
  role: Schema.Literal("user"),
  time: Schema.Struct({ created: NonNegative }),
  format: optional(Format),
  /** What the turn changed. */
  summary: optional(
    Schema.Struct({
      title: optional(Schema.String),
      body: optional(Schema.String),
      diffs: Schema.Array(FileDiff.Info),
    }),
  ),
  agent: Schema.String,
  model: Schema.Struct({ providerID: Provider.ID, modelID: Model.ID, variant: optional(Schema.String) }),
  /** Added to the system prompt. */
  system: optional(Schema.String),
  /** Tools switched on or off for this prompt. */
  tools: optional(Schema.Record(Schema.String, Schema.Boolean)),
}).annotate({ identifier: "UserMessage" })
export type User = typeof User.Type

export const Assistant = Schema.Struct({
  ...message,
  role: Schema.Literal("assistant"),
  time: Schema.Struct({
    created: NonNegativeInt,
    /** Absent while the answer is being written. */
    completed: optional(NonNegativeInt),
  }),
  error: optional(AssistantError),
  /** The user message that this answers. */
  parentID: MessageID,
  modelID: Model.ID,
  providerID: Provider.ID,
  mode: Schema.String,
  agent: Schema.String,
  path: Schema.Struct({ cwd: Schema.String, root: Schema.String }),
  /** Marks the summary that a compaction writes. */
  summary: optional(Schema.Boolean),
  /** Of all model calls together. */
  cost: Schema.Finite,
  /** Of the latest model call alone. */
  tokens: Tokens,
  structured: optional(Schema.Any),
  variant: optional(Schema.String),
  /** Why the latest model call ended. */
  finish: optional(Schema.String),
}).annotate({ identifier: "AssistantMessage" })
export type Assistant = typeof Assistant.Type

export const Info = Schema.Union([User, Assistant]).annotate({ identifier: "Message" })
export type Info = typeof Info.Type

/** The parts stand in the order of their identifiers. */
export const WithParts = Schema.Struct({ info: Info, parts: Schema.Array(Part) })
export type WithParts = typeof WithParts.Type
