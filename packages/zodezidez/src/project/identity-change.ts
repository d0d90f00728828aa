// A repository can become another project: when it gets its first commit, or another remote. What is stored under the
// old identity then follows it, except for what belongs to another clone that still has that identity.
import type * as Git from "@zodezidez/core/git"
import { PermissionTable } from "@zodezidez/core/permission/sql"
import { ProjectDirectoryTable, ProjectTable } from "@zodezidez/core/project/sql"
import { SessionTable } from "@zodezidez/core/session/sql"
import { contains } from "@zodezidez/core/util/path"
import { WorkspaceTable } from "@zodezidez/core/workspace/sql"
import type { AbsolutePath } from "@zodezidez/schema/base"
import type { ProjectID } from "@zodezidez/schema/project-id"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, eq, inArray, sql } from "drizzle-orm"
import { Effect } from "effect"

export interface Change {
  readonly from: ProjectID
  readonly to: ProjectID
  /** The worktree in which the change was noticed. */
  readonly directory: AbsolutePath
  /** All worktrees of the repository. */
  readonly own: ReadonlyArray<AbsolutePath>
  /** Worktrees of other clones that are known under the old identity. */
  readonly others: ReadonlyArray<AbsolutePath>
}

type Plan = Pick<Change, "from" | "to" | "directory">

/** Finds out whose data is whose; nothing when there is none. Asks Git, so it runs before the transaction. */
export const plan = Effect.fnUntraced(function* (git: Git.Interface, db: EffectSQLiteDatabase, change: Plan) {
  const { from, directory } = change
  const project = yield* db.select().from(ProjectTable).where(eq(ProjectTable.id, from)).get()
  const repository = project && (yield* git.repo.discover(directory))
  if (!repository) return undefined

  const worktrees = yield* Effect.orElseSucceed(git.worktree.list(repository), () => [])
  const own = [...new Set([directory, ...worktrees.map((worktree) => worktree.directory)])]
  const rows = yield* db.select().from(ProjectDirectoryTable).where(eq(ProjectDirectoryTable.project_id, from))
  const known = new Set([project.worktree, ...project.sandboxes, ...rows.map((row) => row.directory)])
  const others = yield* Effect.filter(
    [...known].filter((path) => !own.includes(path)),
    (path) =>
      Effect.map(
        git.repo.discover(path),
        // A folder that is gone may lie in yet another repository.
        (found) => found?.worktree === path && found.commonDirectory !== repository.commonDirectory,
      ),
    { concurrency: 4 },
  )
  return { ...change, own, others }
})

/** Whether a directory lies in one of the repository's worktrees. Where repositories are nested, the inner one counts. */
export const isOwn = ({ own, others }: Pick<Change, "own" | "others">, directory: string | null) => {
  if (!directory) return false
  const around = [...own, ...others].filter((worktree) => contains(worktree, directory))
  const innermost = around.reduce<string>((inner, next) => (next.length > inner.length ? next : inner), "")
  return own.some((worktree) => worktree === innermost)
}

/** Needs a transaction around it. */
export const apply = Effect.fnUntraced(function* (db: EffectSQLiteDatabase, change: Change) {
  const { from, to, directory, others } = change
  const project = yield* db.select().from(ProjectTable).where(eq(ProjectTable.id, from)).get()
  if (!project) return
  const known = yield* db.select({ id: ProjectTable.id }).from(ProjectTable).where(eq(ProjectTable.id, to)).get()
  const copy = { ...project, id: to, time_updated: Date.now() }
  const ownSession = { project_id: to, time_updated: sql`${SessionTable.time_updated}` }

  const [otherWorktree] = others
  if (!otherWorktree) {
    if (!known) yield* db.insert(ProjectTable).values(copy)
    yield* db.update(SessionTable).set(ownSession).where(eq(SessionTable.project_id, from))
    yield* db.update(WorkspaceTable).set({ project_id: to }).where(eq(WorkspaceTable.project_id, from))
    // Saved permissions that the new project has as well are left behind.
    yield* db.run(sql`update or ignore ${PermissionTable} set project_id = ${to} where project_id = ${from}`)
    // Deleting the old project deletes every row that still refers to it, so it comes last.
    yield* db.delete(ProjectTable).where(eq(ProjectTable.id, from))
    return
  }

  const own = (path: string | null) => isOwn(change, path)
  const worktree = own(project.worktree) ? project.worktree : directory
  if (!known) {
    const sandboxes = project.sandboxes.filter((path) => own(path) && path !== worktree)
    yield* db.insert(ProjectTable).values({ ...copy, worktree, sandboxes })
  }
  const sessions = yield* db
    .selectDistinct({ directory: SessionTable.directory })
    .from(SessionTable)
    .where(eq(SessionTable.project_id, from))
  for (const session of sessions.filter((row) => own(row.directory))) {
    const here = and(eq(SessionTable.project_id, from), eq(SessionTable.directory, session.directory))
    yield* db.update(SessionTable).set(ownSession).where(here)
  }
  const workspaces = yield* db.select().from(WorkspaceTable).where(eq(WorkspaceTable.project_id, from))
  for (const { id } of workspaces.filter((row) => own(row.directory))) {
    yield* db.update(WorkspaceTable).set({ project_id: to }).where(eq(WorkspaceTable.id, id))
  }
  yield* db
    .delete(ProjectDirectoryTable)
    .where(and(eq(ProjectDirectoryTable.project_id, from), inArray(ProjectDirectoryTable.directory, change.own)))
  const remaining = own(project.worktree) ? otherWorktree : project.worktree
  yield* db
    .update(ProjectTable)
    .set({
      worktree: remaining,
      sandboxes: project.sandboxes.filter((path) => !own(path) && path !== remaining),
    })
    .where(eq(ProjectTable.id, from))
})
