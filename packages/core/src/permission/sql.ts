// Permissions that the user gave for good, kept for each project.
import type { ProjectID } from "@zodezidez/schema/project-id"
import { sqliteTable, text, uniqueIndex } from "drizzle-orm/sqlite-core"
import { timestamps } from "../database/columns.ts"
import { ProjectTable } from "../project/sql.ts"

export const PermissionTable = sqliteTable(
  "permission",
  {
    id: text().primaryKey(),
    project_id: text()
      .$type<ProjectID>()
      .notNull()
      .references(() => ProjectTable.id, { onDelete: "cascade" }),
    action: text().notNull(),
    /** A wildcard pattern. */
    resource: text().notNull(),
    ...timestamps(),
  },
  (table) => [uniqueIndex("permission_project_action_resource_idx").on(table.project_id, table.action, table.resource)],
)
