// The secrets with which an integration is connected.
import { Schema } from "effect"
import { JsonMap, NonNegativeInt, optional } from "./base.ts"
import * as Identifier from "./identifier.ts"
import { MethodID } from "./integration-id.ts"

/**
 * The brand adds no check of the prefix, so any string decodes as an id; only `create` puts
 * `cred_` in front.
 */
export const ID = Object.assign(Schema.String.pipe(Schema.brand("Credential.ID")), {
  create: () => ID.make(`cred_${Identifier.ascending()}`),
})
export type ID = typeof ID.Type

/**
 * `expires` must be a whole number from 0 up: 0 decodes, 2.5 does not.
 */
export const OAuth = Schema.Struct({
  type: Schema.Literal("oauth"),
  methodID: MethodID,
  refresh: Schema.String,
  access: Schema.String,
  expires: NonNegativeInt,
  metadata: optional(JsonMap),
}).annotate({ identifier: "Credential.OAuth" })
export type OAuth = typeof OAuth.Type

export const Key = Schema.Struct({
  type: Schema.Literal("key"),
  key: Schema.String,
  metadata: optional(JsonMap),
}).annotate({ identifier: "Credential.Key" })
export type Key = typeof Key.Type

/**
 * The literal `type` picks the member. There is no `env` kind, because a connection by variable
 * holds only the variable's name.
 */
export const Value = Schema.Union([OAuth, Key]).annotate({ identifier: "Credential.Value" })
export type Value = typeof Value.Type
