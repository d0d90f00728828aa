// The records of the first-generation chat, with the message errors as classes that engines can throw and recognise.
import * as Schemas from "@zodezidez/schema/v1/session"
import { NamedError } from "../util/error.ts"

export * from "@zodezidez/schema/v1/session"

export const AuthError = NamedError.fromSchema(Schemas.AuthError.Schema)
export const OutputLengthError = NamedError.fromSchema(Schemas.OutputLengthError.Schema)
export const AbortedError = NamedError.fromSchema(Schemas.AbortedError.Schema)
export const StructuredOutputError = NamedError.fromSchema(Schemas.StructuredOutputError.Schema)
export const ContextOverflowError = NamedError.fromSchema(Schemas.ContextOverflowError.Schema)
export const ContentFilterError = NamedError.fromSchema(Schemas.ContentFilterError.Schema)
export const StandstillError = NamedError.fromSchema(Schemas.StandstillError.Schema)
export const APIError = NamedError.fromSchema(Schemas.APIError.Schema)
