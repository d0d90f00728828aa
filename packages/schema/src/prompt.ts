// What a user sends to a session: text, with the files and agents that it names.
import { Schema } from "effect"
import { optional } from "./base.ts"

/** The piece of the prompt's text that names an attachment. */
export const Source = Schema.Struct({
  start: Schema.Finite,
  end: Schema.Finite,
  text: Schema.String,
}).annotate({ identifier: "Prompt.Source" })
export type Source = typeof Source.Type

export const FileAttachment = Object.assign(
  Schema.Struct({
    /** A "data:" or file URL, or a path. */
    uri: Schema.String,
    /** "application/x-directory" for a directory. */
    mime: Schema.String,
    name: optional(Schema.String),
    description: optional(Schema.String),
    source: optional(Source),
  }).annotate({ identifier: "Prompt.FileAttachment" }),
  {
    create: ({ uri, mime, name, description, source }: FileAttachment): FileAttachment => ({
      uri,
      mime,
      ...(name !== undefined && { name }),
      ...(description !== undefined && { description }),
      ...(source && { source }),
    }),
  },
)
export type FileAttachment = typeof FileAttachment.Type

export const AgentAttachment = Schema.Struct({
  name: Schema.String,
  source: optional(Source),
}).annotate({ identifier: "Prompt.AgentAttachment" })
export type AgentAttachment = typeof AgentAttachment.Type

const schema = Schema.Struct({
  text: Schema.String,
  files: optional(Schema.Array(FileAttachment)),
  agents: optional(Schema.Array(AgentAttachment)),
}).annotate({ identifier: "Prompt" })

const encode = Schema.encodeSync(schema)
const encodedEquivalence = Schema.toEquivalence(Schema.toEncoded(schema))

export const Prompt = Object.assign(schema, {
  fromUserMessage: ({ text, files, agents }: Prompt): Prompt => ({
    text,
    ...(files && { files }),
    ...(agents && { agents }),
  }),
  /** Compares what would be stored, so that a field set to undefined equals an absent one. */
  equivalence: (self: Prompt, that: Prompt) => encodedEquivalence(encode(self), encode(that)),
})
export type Prompt = typeof schema.Type
