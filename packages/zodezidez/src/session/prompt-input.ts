// What clients send to a session: prompts, shell commands and slash commands.
import { optional } from "@zodezidez/schema/base"
import * as ModelV2 from "@zodezidez/schema/model"
import * as ProviderV2 from "@zodezidez/schema/provider"
import { SessionID } from "@zodezidez/schema/session-id"
import * as V1 from "@zodezidez/schema/v1/session"
import { Schema } from "effect"

export const ModelRef = Schema.Struct({ providerID: ProviderV2.ID, modelID: ModelV2.ID })
export type ModelRef = typeof ModelRef.Type

/** The new user message gets `messageID`. */
const message = { sessionID: SessionID, messageID: optional(V1.MessageID) }

export const PromptInput = Schema.Struct({
  ...message,
  model: optional(ModelRef),
  agent: optional(Schema.String),
  /** Stores the prompt without answering it. */
  noReply: optional(Schema.Boolean),
  tools: optional(Schema.Record(Schema.String, Schema.Boolean)).annotate({
    description: "Deprecated: set permissions on the session instead.",
  }),
  format: optional(V1.Format),
  /** Added to the system prompt. */
  system: optional(Schema.String),
  variant: optional(Schema.String),
  parts: Schema.Array(Schema.Union([V1.TextPartInput, V1.FilePartInput, V1.AgentPartInput, V1.SubtaskPartInput])),
})
export type PromptInput = typeof PromptInput.Type
export type PartInput = PromptInput["parts"][number]

export const LoopInput = Schema.Struct({ sessionID: SessionID }).annotate({ identifier: "SessionPrompt.LoopInput" })
export type LoopInput = typeof LoopInput.Type

export const ShellInput = Schema.Struct({
  ...message,
  agent: Schema.String,
  model: optional(ModelRef),
  command: Schema.String,
})
export type ShellInput = typeof ShellInput.Type

export const CommandInput = Schema.Struct({
  ...message,
  agent: optional(Schema.String),
  /** As "provider/model". */
  model: optional(Schema.String),
  /** As the user typed them. */
  arguments: Schema.String,
  /** The command's name. */
  command: Schema.String,
  variant: optional(Schema.String),
  parts: optional(Schema.Array(V1.FilePartInput)),
})
export type CommandInput = typeof CommandInput.Type
