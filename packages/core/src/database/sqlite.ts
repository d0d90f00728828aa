// Opens SQLite files. The engine is synchronous, so a second connection that waited for the first would stop the event
// loop that must finish the first: all service graphs of the process share one connection, with its one permit, for
// each file. It closes with its last user. An in-memory database belongs to the graph that opened it.

import { closeSync, openSync, statSync } from "node:fs"
import { SqliteClient } from "@zodezidez/sqlite-query/client"
import { SqliteConnection, sqlError } from "@zodezidez/sqlite-query/connection"
import { onConnection } from "@zodezidez/sqlite-query/transaction"
import { Context, Effect, Exit, Layer, Schedule } from "effect"
import type { SqlClient } from "effect/sql/SqlClient"
import { type Options as SqlClientOptions, layer as sqlClientLayer } from "./sql-client.ts"

export interface Options extends SqlClientOptions {
  /** Path of the database file, or ":memory:". */
  readonly filename: string
  readonly readonly?: boolean
  /** How long a statement waits for another process's lock, in milliseconds. */
  readonly timeout?: number
  readonly allowExtension?: boolean
  /** Leaves the journal as the file has it. */
  readonly disableWAL?: boolean
  readonly spanAttributes?: Readonly<Record<string, unknown>>
}

/** The open connection. Whoever opens a file first decides its options. */
export class SqliteNative extends Context.Service<SqliteNative, SqliteConnection>()(
  "@zodezidez-ai/core/database/SqliteNative",
) {}

interface Shared {
  readonly connection: SqliteConnection
  readonly key: string | undefined
  users: number
}

const shared = new Map<string, Shared>()

const acquire = (options: Options): Shared => {
  const key = identify(options)
  const known = key === undefined ? undefined : shared.get(key)
  if (known !== undefined) {
    known.users++
    return known
  }
  const connection = new SqliteConnection(options.filename, {
    readOnly: options.readonly ?? false,
    timeout: options.timeout ?? 0,
    allowExtension: options.allowExtension ?? false,
    enableForeignKeyConstraints: true,
  })
  const opened = { connection, key, users: 1 }
  if (key !== undefined) shared.set(key, opened)
  return opened
}

const release = (user: Shared) => {
  if (--user.users > 0) return
  if (user.key !== undefined) shared.delete(user.key)
  user.connection.close()
}

/** Tells files apart by what they are, not by their path, which may lead through links. */
const identify = ({ filename, readonly = false }: Options) => {
  if (filename === "" || filename === ":memory:") return undefined
  if (!readonly) createPrivate(filename)
  const file = statSync(filename, { bigint: true, throwIfNoEntry: false })
  return file && `${file.dev}:${file.ino}:${readonly}`
}

/**
 * The file will hold tokens, so only its owner may read it. An existing file must not be opened here: closing it again
 * would drop the locks that this process's connection holds on it.
 */
const createPrivate = (filename: string) => {
  try {
    closeSync(openSync(filename, "wx", 0o600))
  } catch {
    // The file exists, or the engine is about to say why it can't be created.
  }
}

/**
 * Switches the file to the write-ahead journal. The engine does not wait for its turn here: while another process does
 * the same to a new file, the switch fails at once, so it is repeated for as long as a statement would wait.
 */
export const useWriteAheadLog = (connection: SqliteConnection, patience = 0) =>
  Effect.withFiber((fiber) =>
    onConnection(
      connection,
      fiber.context,
      () => Exit.asVoid(connection.records("PRAGMA journal_mode = WAL;")),
      (error) => error,
    ),
  ).pipe(
    Effect.retry({
      while: (error) => error.reason._tag === "LockTimeoutError",
      schedule: Schedule.spaced("20 millis").pipe(Schedule.upTo({ duration: patience })),
    }),
  )

export const layerNative = (options: Options): Layer.Layer<SqliteNative> =>
  Layer.effect(
    SqliteNative,
    Effect.gen(function* () {
      const { connection } = yield* Effect.acquireRelease(
        Effect.sync(() => acquire(options)),
        (user) => Effect.sync(() => release(user)),
      )
      if (!options.disableWAL && !options.readonly) {
        yield* Effect.orDie(useWriteAheadLog(connection, options.timeout))
      }
      return connection
    }),
  )

export const make = Effect.fnUntraced(function* (options: Options) {
  const connection = yield* SqliteNative
  return SqliteClient.of({
    connection,
    spanAttributes: options.spanAttributes ?? {},
    loadExtension: (path) =>
      Effect.withFiber((fiber) =>
        onConnection(
          connection,
          fiber.context,
          () => {
            try {
              return Exit.succeed(connection.native.loadExtension(path))
            } catch (cause) {
              return Exit.fail(sqlError(cause, "Failed to load extension", "loadExtension"))
            }
          },
          (error) => error,
        ),
      ),
  })
})

/** The clients of typed and of plain statements for one file, with the connection that they share. */
export const layer = (options: Options): Layer.Layer<SqliteClient | SqliteNative | SqlClient> =>
  sqlClientLayer(options).pipe(
    Layer.provideMerge(Layer.effect(SqliteClient, make(options))),
    Layer.provideMerge(layerNative(options)),
  )
