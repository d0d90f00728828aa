// The parts of a conversation, which have the same form in a request and in an answer.
import { Schema } from "effect"

const { optional, Struct } = Schema
const text = Schema.String

export const Role = Schema.Literals(["user", "model"])

export const Part = Schema.Union([
  Struct({ functionCall: Struct({ name: text, args: optional(Schema.Unknown) }), thoughtSignature: optional(text) }),
  Struct({ text, thought: optional(Schema.Boolean), thoughtSignature: optional(text) }),
  Struct({ inlineData: Struct({ mimeType: text, data: text }) }),
  Struct({ functionResponse: Struct({ name: text, response: Schema.Unknown }) }),
])
export type Part = typeof Part.Type
