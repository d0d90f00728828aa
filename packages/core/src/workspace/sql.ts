// Workspaces: other places than the project's own directory in which its sessions run.
import type { ProjectID } from "@zodezidez/schema/project-id"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { sqliteTable, text } from "drizzle-orm/sqlite-core"
import { json, timeOfInsert } from "../database/columns.ts"
import { ProjectTable } from "../project/sql.ts"

export const WorkspaceTable = sqliteTable("workspace", {
  id: text().$type<WorkspaceID>().primaryKey(),
  /** The adapter that created it. */
  type: text().notNull(),
  name: text().notNull().default(""),
  branch: text(),
  directory: text(),
  /** The adapter's own data. */
  extra: json<unknown>(),
  project_id: text()
    .$type<ProjectID>()
    .notNull()
    .references(() => ProjectTable.id, { onDelete: "cascade" }),
  time_used: timeOfInsert(),
})
