// The names of integrations and of what belongs to them, apart from the records so that credentials can use them too.
import { Schema } from "effect"
import * as Identifier from "./identifier.ts"

/** By default the id of the provider that the integration connects. */
export const ID = Schema.String.pipe(Schema.brand("Integration.ID"))
export type ID = typeof ID.Type

export const MethodID = Schema.String.pipe(Schema.brand("Integration.MethodID"))
export type MethodID = typeof MethodID.Type

export const AttemptID = Object.assign(Schema.String.pipe(Schema.brand("Integration.AttemptID")), {
  create: () => AttemptID.make(`con_${Identifier.ascending()}`),
})
export type AttemptID = typeof AttemptID.Type
