// The id of a project, apart from its record so that other records can name it.
import { Schema } from "effect"

const ID = Schema.String.pipe(Schema.brand("Project.ID"))

/** A project's identity. `global` stands for every directory outside version control. */
export const ProjectID = Object.assign(ID, { global: ID.make("global") })
export type ProjectID = typeof ProjectID.Type
