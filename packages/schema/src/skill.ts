// A skill is a named text of instructions that an agent pulls in when it needs it; a source says where skills are found.
import { Schema } from "effect"
import { AbsolutePath, optional } from "./base.ts"

export const Info = Schema.Struct({
  name: Schema.String,
  description: optional(Schema.String),
  /** For clients only. */
  slash: optional(Schema.Boolean),
  /** The file that it was read from. */
  location: AbsolutePath,
  content: Schema.String,
}).annotate({ identifier: "SkillV2.Info" })
export type Info = typeof Info.Type

export const DirectorySource = Schema.Struct({ type: Schema.Literal("directory"), path: AbsolutePath }).annotate({
  identifier: "SkillV2.DirectorySource",
})
export const UrlSource = Schema.Struct({ type: Schema.Literal("url"), url: Schema.String }).annotate({
  identifier: "SkillV2.UrlSource",
})
export const EmbeddedSource = Schema.Struct({ type: Schema.Literal("embedded"), skill: Info }).annotate({
  identifier: "SkillV2.EmbeddedSource",
})

export const Source = Schema.Union([DirectorySource, UrlSource, EmbeddedSource]).annotate({
  identifier: "SkillV2.Source",
})
export type Source = typeof Source.Type
