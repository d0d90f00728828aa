// The id of a session, apart from its record so that other records can name it.
import { Schema } from "effect"
import { prefixed } from "./base.ts"
import * as Identifier from "./identifier.ts"

const create = () => SessionID.make(`ses_${Identifier.descending()}`)

/** Names a session of either engine. Descending, so that the newest sorts first. */
export const SessionID = Object.assign(prefixed("ses").pipe(Schema.brand("SessionID")), {
  create,
  descending: (id?: string) => (id ? SessionID.make(id) : create()),
})
export type SessionID = typeof SessionID.Type
