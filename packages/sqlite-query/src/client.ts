// What the query layer needs of whoever opens the database: the connection, and what to say about it in traces.
import { Context, type Effect } from "effect"
import type { SqlError } from "effect/sql/SqlError"
import type { SqliteConnection } from "./connection.ts"

export interface Interface {
  readonly connection: SqliteConnection
  /** Attributes of every statement's trace span. */
  readonly spanAttributes: Readonly<Record<string, unknown>>
  /** Loads an engine extension from a file. */
  readonly loadExtension: (path: string) => Effect.Effect<void, SqlError>
}

export class SqliteClient extends Context.Service<SqliteClient, Interface>()("@zodezidez/sqlite-query/SqliteClient") {}
