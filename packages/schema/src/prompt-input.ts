// A prompt as a client sends it. The server adds the media type of each file.
import { Schema } from "effect"
import { optional } from "./base.ts"
import { AgentAttachment, Source } from "./prompt.ts"

export const FileAttachment = Schema.Struct({
  /** A "data:" URI, a URL or a path. */
  uri: Schema.String,
  name: optional(Schema.String),
  description: optional(Schema.String),
  source: optional(Source),
}).annotate({ identifier: "PromptInput.FileAttachment" })
export type FileAttachment = typeof FileAttachment.Type

export const PromptInput = Schema.Struct({
  text: Schema.String,
  files: optional(Schema.Array(FileAttachment)),
  agents: optional(Schema.Array(AgentAttachment)),
}).annotate({ identifier: "PromptInput" })
export type PromptInput = typeof PromptInput.Type
