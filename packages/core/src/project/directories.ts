// The directories in which each project is worked on. They are compared as texts: callers name a directory in one way.
import type { AbsolutePath } from "@zodezidez/schema/base"
import type { Directories, Directory } from "@zodezidez/schema/project-directories"
import type { ProjectID } from "@zodezidez/schema/project-id"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, asc, desc, eq, sql } from "drizzle-orm"
import { Context, Effect, Layer } from "effect"
import * as Database from "../database.ts"
import { makeGlobalNode } from "../effect/app-node.ts"
import { ProjectDirectoryTable as Table } from "./sql.ts"

/**
 * These two fields are the table's primary key, so an input names at most one row.
 */
export interface RemoveInput {
  readonly projectID: ProjectID
  readonly directory: AbsolutePath
}

export interface CreateInput extends RemoveInput {
  /** What made this copy of the project; none for a directory that is no copy. */
  readonly strategy?: string | undefined
  /** Whether a directory that is known already takes the given strategy. */
  readonly behavior?: "ignore" | "replace" | undefined
}

/**
 * Both writes can join a transaction of the caller and otherwise run on the service's own
 * database. The reads take no transaction and go through that database. Failures of a query become
 * defects, which is why no method has an error in its type.
 */
export interface Interface {
  /** Answers whether anything changed. */
  readonly create: (input: CreateInput, transaction?: EffectSQLiteDatabase) => Effect.Effect<boolean>
  /** Answers whether the directory was known. */
  readonly remove: (input: RemoveInput, transaction?: EffectSQLiteDatabase) => Effect.Effect<boolean>
  /** The newest first. */
  readonly list: (projectID: ProjectID) => Effect.Effect<Directories>
  readonly contains: (input: RemoveInput) => Effect.Effect<boolean>
  readonly get: (input: RemoveInput) => Effect.Effect<Directory | undefined>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/ProjectDirectories") {}

const isRow = ({ projectID, directory }: RemoveInput) =>
  and(eq(Table.project_id, projectID), eq(Table.directory, directory))

const columns = { directory: Table.directory, strategy: Table.strategy }

/**
 * Null in the table becomes a missing member, not one that is null: a row of /b with a null
 * strategy is read as `{ directory: "/b" }`.
 */
const toDirectory = ({ directory, strategy }: { directory: AbsolutePath; strategy: string | null }): Directory =>
  strategy === null ? { directory } : { directory, strategy }

const make = Effect.gen(function* () {
  const { db } = yield* Database.Service

  const get = Effect.fn("ProjectDirectories.get")(function* (input: RemoveInput) {
    const row = yield* db.select(columns).from(Table).where(isRow(input)).get()
    // Without a row this hands on undefined, and `contains` builds its answer on that.
    return row && toDirectory(row)
  }, Effect.orDie)

  return Service.of({
    create: Effect.fn("ProjectDirectories.create")(function* (input, transaction = db) {
      // A missing strategy becomes null here, so replacing without one clears what was stored.
      const { projectID, directory, strategy = null, behavior } = input
      const insert = transaction.insert(Table).values({ project_id: projectID, directory, strategy })
      // The conflict target is the primary key. `is not` treats null as a value that can be
      // compared: "x" against null counts as a difference and null against null as none. With
      // `<>`, a comparison with null would yield null, and a strategy could neither be set on a
      // row without one nor be cleared.
      const statement =
        behavior === "replace"
          ? insert.onConflictDoUpdate({
              target: [Table.project_id, Table.directory],
              set: { strategy },
              setWhere: sql`${Table.strategy} is not ${strategy}`,
            })
          : insert.onConflictDoNothing()
      // A row comes back only if one was inserted or updated. A conflict that is ignored, or whose
      // strategy is already the given one, returns nothing, and the answer is false.
      return (yield* statement.returning({ directory: Table.directory }).get()) !== undefined
    }, Effect.orDie),
    remove: Effect.fn("ProjectDirectories.remove")(function* (input, transaction = db) {
      // The deleted row itself is the answer, so no earlier read is needed: a second removal of
      // the same directory finds nothing and gives false.
      const removed = transaction.delete(Table).where(isRow(input)).returning({ directory: Table.directory })
      return (yield* removed.get()) !== undefined
    }, Effect.orDie),
    list: Effect.fn("ProjectDirectories.list")(function* (projectID) {
      // Directories created at the same time are ordered by their text, which keeps the list
      // stable.
      const rows = yield* db
        .select(columns)
        .from(Table)
        .where(eq(Table.project_id, projectID))
        .orderBy(desc(Table.time_created), asc(Table.directory))
      return rows.map(toDirectory)
    }, Effect.orDie),
    contains: Effect.fn("ProjectDirectories.contains")((input) => Effect.map(get(input), (row) => row !== undefined)),
    get,
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [Database.node] })
