// The id of a workspace, apart from its record so that other records can name it.
import { Schema } from "effect"
import { prefixed } from "./base.ts"
import * as Identifier from "./identifier.ts"

const create = () => WorkspaceID.make(`wrk_${Identifier.ascending()}`)

export const WorkspaceID = Object.assign(prefixed("wrk").pipe(Schema.brand("WorkspaceV2.ID")), {
  create,
  /** The given identifier after a check of its prefix, or a new one. */
  ascending: (id?: string) => {
    if (!id) return create()
    if (!id.startsWith("wrk")) throw new Error(`ID ${id} does not start with wrk`)
    return WorkspaceID.make(id)
  },
})
export type WorkspaceID = typeof WorkspaceID.Type
