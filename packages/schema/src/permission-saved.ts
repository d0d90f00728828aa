// What the user allowed for good in a project, by answering a permission request with "always".
import { Schema } from "effect"
import * as Identifier from "./identifier.ts"
import { ProjectID } from "./project-id.ts"

export const ID = Object.assign(Schema.String.pipe(Schema.brand("PermissionSaved.ID")), {
  create: () => ID.make(`psv_${Identifier.ascending()}`),
})
export type ID = typeof ID.Type

export const Info = Schema.Struct({
  id: ID,
  projectID: ProjectID,
  action: Schema.String,
  /** A wildcard pattern. */
  resource: Schema.String,
}).annotate({ identifier: "PermissionSaved.Info" })
export type Info = typeof Info.Type
