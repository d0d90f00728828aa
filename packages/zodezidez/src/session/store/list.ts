// Finds sessions: those of one project, and those of all.
import { ProjectTable } from "@zodezidez/core/project/sql"
import { SessionTable } from "@zodezidez/core/session/sql"
import type { ProjectID } from "@zodezidez/schema/project-id"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, desc, eq, gte, inArray, isNull, like, lt, or, sql } from "drizzle-orm"
import { Effect } from "effect"
import type { GlobalSession } from "../schema.ts"
import { fromRow } from "./row.ts"

interface Filter {
  readonly directory?: string | undefined
  /** Leaves out the sessions that others have started. */
  readonly roots?: boolean | undefined
  /** The oldest update that counts, in epoch milliseconds. */
  readonly start?: number | undefined
  /** A text that the title contains. */
  readonly search?: string | undefined
  /** 100 unless given. */
  readonly limit?: number | undefined
}

export interface ListInput extends Filter {
  /** "project" lists the project's sessions whatever `directory` says. */
  readonly scope?: "project" | undefined
  /** Sessions in this directory of the worktree and below it. */
  readonly path?: string | undefined
  readonly workspaceID?: WorkspaceID | undefined
}

export interface ListGlobalInput extends Filter {
  /** Only sessions whose last update is older. */
  readonly cursor?: number | undefined
  /** Includes archived sessions. */
  readonly archived?: boolean | undefined
}

const { directory, path, parent_id, project_id, time_archived, time_updated, title, workspace_id } = SessionTable

const inDirectory = (value: string | undefined) => (value ? eq(directory, value) : undefined)

const common = ({ roots, start, search }: Filter) =>
  and(
    roots ? isNull(parent_id) : undefined,
    start ? gte(time_updated, start) : undefined,
    search ? like(title, `%${search}%`) : undefined,
  )

const place = (input: ListInput) => {
  if (input.path === undefined) return input.scope === "project" ? undefined : inDirectory(input.directory)
  if (input.path === "") return undefined
  return or(
    eq(path, input.path),
    sql`instr(${path}, ${sql.param(`${input.path}/`, path)}) = 1`,
    // Sessions of earlier versions have no path.
    input.directory ? and(isNull(path), inDirectory(input.directory)) : undefined,
  )
}

export const listByProject = (db: EffectSQLiteDatabase, project: ProjectID, input: ListInput) =>
  db
    .select()
    .from(SessionTable)
    .where(
      and(
        eq(project_id, project),
        input.workspaceID ? eq(workspace_id, input.workspaceID) : undefined,
        place(input),
        common(input),
      ),
    )
    .orderBy(desc(time_updated))
    .limit(input.limit ?? 100)
    .pipe(Effect.map((rows) => rows.map(fromRow)))

export const listGlobal = Effect.fnUntraced(function* (db: EffectSQLiteDatabase, input: ListGlobalInput) {
  const rows = yield* db
    .select()
    .from(SessionTable)
    .where(
      and(
        inDirectory(input.directory),
        input.cursor ? lt(time_updated, input.cursor) : undefined,
        input.archived ? undefined : isNull(time_archived),
        common(input),
      ),
    )
    .orderBy(desc(time_updated), desc(SessionTable.id))
    .limit(input.limit ?? 100)
  const { id, name, worktree } = ProjectTable
  const projects = yield* db
    .select({ id, name, worktree })
    .from(ProjectTable)
    .where(inArray(id, [...new Set(rows.map((row) => row.project_id))]))
  const summaries = new Map(
    projects.map(({ id, name, worktree }) => [id, { id, ...(name !== null && { name }), worktree }]),
  )
  return rows.map((row): GlobalSession => ({ ...fromRow(row), project: summaries.get(row.project_id) ?? null }))
})
