// The errors that are kept on assistant messages, in their plain form.
import { Schema } from "effect"
import { NonNegativeInt, optional } from "../base.ts"
import * as NamedError from "../named-error.ts"

/**
 * The record sits under the key `Schema`, hence `AuthError.Schema` in the union below. `const
 * Name` keeps the name a literal type, by which code can tell the errors apart.
 */
const kind = <const Name extends string, const Fields extends Schema.Struct.Fields>(name: Name, fields: Fields) => ({
  Schema: NamedError.record(name, Schema.Struct(fields)),
})

export const AuthError = kind("ProviderAuthError", { providerID: Schema.String, message: Schema.String })
/**
 * It has no fields, yet `data` must be there: `{ name: "MessageOutputLengthError", data: {} }`
 * decodes, the name alone does not.
 */
export const OutputLengthError = kind("MessageOutputLengthError", {})
export const AbortedError = kind("MessageAbortedError", { message: Schema.String })
export const StructuredOutputError = kind("StructuredOutputError", { message: Schema.String, retries: NonNegativeInt })
export const ContextOverflowError = kind("ContextOverflowError", {
  message: Schema.String,
  responseBody: optional(Schema.String),
})
export const ContentFilterError = kind("ContentFilterError", { message: Schema.String })
/** The steps of a turn brought nothing new any more. */
export const StandstillError = kind("StandstillError", { message: Schema.String })
/**
 * `isRetryable` is required, so a message alone is refused, as is a status code such as 404.5.
 */
export const APIError = kind("APIError", {
  message: Schema.String,
  statusCode: optional(NonNegativeInt),
  isRetryable: Schema.Boolean,
  responseHeaders: optional(Schema.Record(Schema.String, Schema.String)),
  responseBody: optional(Schema.String),
  metadata: optional(Schema.Record(Schema.String, Schema.String)),
})

/**
 * An error that fits no member makes the whole assistant message fail to decode, so a new kind has
 * to be added here.
 */
export const AssistantError = Schema.Union([
  AuthError.Schema,
  NamedError.Unknown,
  OutputLengthError.Schema,
  AbortedError.Schema,
  StructuredOutputError.Schema,
  ContextOverflowError.Schema,
  ContentFilterError.Schema,
  StandstillError.Schema,
  APIError.Schema,
])
export type AssistantError = typeof AssistantError.Type
