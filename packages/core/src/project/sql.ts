// Projects, and the directories in which each is worked on.
import type * as Project from "@zodezidez/schema/project"
import type { ProjectID } from "@zodezidez/schema/project-id"
import { integer, primaryKey, sqliteTable, text } from "drizzle-orm/sqlite-core"
import { json, timeOfInsert, timestamps } from "../database/columns.ts"
import { absoluteArrayColumn, absoluteColumn } from "../database/path.ts"

export const ProjectTable = sqliteTable("project", {
  id: text().$type<ProjectID>().primaryKey(),
  worktree: absoluteColumn().notNull(),
  vcs: text().$type<Project.Vcs>(),
  name: text(),
  icon_url: text(),
  icon_url_override: text(),
  icon_color: text(),
  ...timestamps(),
  time_initialized: integer(),
  sandboxes: absoluteArrayColumn().notNull(),
  commands: json<Project.Commands>(),
})

export const ProjectDirectoryTable = sqliteTable(
  "project_directory",
  {
    project_id: text()
      .$type<ProjectID>()
      .notNull()
      .references(() => ProjectTable.id, { onDelete: "cascade" }),
    directory: absoluteColumn().notNull(),
    /** Unused. */
    type: text(),
    /** The strategy that made this copy of the project; null when it is no copy. */
    strategy: text(),
    time_created: timeOfInsert(),
  },
  (table) => [primaryKey({ name: "project_directory_pk", columns: [table.project_id, table.directory] })],
)
