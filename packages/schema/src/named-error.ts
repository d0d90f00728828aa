// The plain form of a named error: how errors are stored on messages, sent in events and returned over HTTP. The error
// classes that are thrown live in the core package.
import { Schema } from "effect"
import { optional } from "./base.ts"

/** The record of one kind of error: its fixed name and the data that the kind declares. */
export const record = <const Name extends string, Data extends Schema.Top>(name: Name, data: Data) =>
  Schema.Struct({ name: Schema.Literal(name), data }).annotate({ identifier: name })

/** Any failure without a kind of its own. */
export const Unknown = record("UnknownError", Schema.Struct({ message: Schema.String, ref: optional(Schema.String) }))
export type Unknown = typeof Unknown.Type
