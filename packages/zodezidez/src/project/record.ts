// The project record as the database keeps it, and what clients may change about it.
import type { ProjectTable } from "@zodezidez/core/project/sql"
import { optional } from "@zodezidez/schema/base"
import * as Project from "@zodezidez/schema/project"
import { ProjectID } from "@zodezidez/schema/project-id"
import { Schema } from "effect"

type Row = typeof ProjectTable.$inferSelect

/**
 * Shared by both schemas below, so a field added here can be changed by either; the second merely
 * adds the project's id.
 */
const changes = { name: optional(Schema.String), icon: optional(Project.Icon), commands: optional(Project.Commands) }

/** Fields that are not given keep their value. */
export const UpdatePayload = Schema.Struct(changes).annotate({ identifier: "ProjectUpdateInput" })
export const UpdateInput = Schema.Struct({ projectID: ProjectID, ...changes })
export type UpdateInput = typeof UpdateInput.Type

/**
 * Drops null alone: an empty string or a zero stays.
 */
const present = <Fields extends Record<string, unknown>>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null)) as {
    [Name in keyof Fields]?: NonNullable<Fields[Name]>
  }

/**
 * Throws on a kind that the schema doesn't know, so a row with such a value can't be turned into a
 * record.
 */
const decodeVcs = Schema.decodeUnknownSync(Project.Vcs)

/**
 * Null columns become absent keys. A row with just icon_color "red" gives the icon { color: "red"
 * }, and one with all three icon columns null has no icon key at all.
 */
export const fromRow = (row: Row): Project.Info => {
  const icon = present({ url: row.icon_url, override: row.icon_url_override, color: row.icon_color })
  return {
    id: row.id,
    worktree: row.worktree,
    ...(row.vcs !== null && { vcs: decodeVcs(row.vcs) }),
    ...present({ name: row.name }),
    ...(Object.keys(icon).length > 0 && { icon }),
    ...present({ commands: row.commands }),
    time: {
      created: row.time_created,
      updated: row.time_updated,
      ...present({ initialized: row.time_initialized }),
    },
    sandboxes: row.sandboxes,
  }
}
