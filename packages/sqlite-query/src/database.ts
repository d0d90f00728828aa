// The database object that the server's code works with: typed and raw statements and transactions on one client.
// Every statement is a task: `yield*` it, or call `all`, `get`, `run` or `values` on it.
import { type SQL, type SQLWrapper, sql, type WithSubquery } from "drizzle-orm"
import { QueryBuilder, type WithBuilder } from "drizzle-orm/sqlite-core"
import { Effect, Layer } from "effect"
import type { SqlError } from "effect/sql/SqlError"
import { Builders } from "./builders.ts"
import { type Interface as Client, SqliteClient } from "./client.ts"
import { type Countable, SQLiteEffectCountBuilder } from "./count.ts"
import { RollbackError } from "./errors.ts"
import { type Action, SQLiteEffectRaw } from "./raw.ts"
import { EffectSQLiteSession, QueryLogger } from "./session.ts"
import type { Behavior } from "./transaction.ts"

type Statement = SQLWrapper | string

export class EffectSQLiteDatabase extends Builders {
  /** Relational queries, one for each declared relation: there are none. */
  readonly query = {}
  /** Results are not cached. */
  readonly $cache = { invalidate: Effect.void }

  get $client(): Client {
    return this.session.client
  }

  /** Names a subquery for `with`. */
  get $with(): WithBuilder {
    return new QueryBuilder(this.session.dialect).$with
  }

  with(...subqueries: Array<WithSubquery>): Builders {
    return new Builders(this.session, subqueries)
  }

  $count(source: Countable, filters?: SQL): SQLiteEffectCountBuilder {
    return new SQLiteEffectCountBuilder(this.session, source, filters)
  }

  /** Raw statements, as text or as a SQL template. Rows are the database's own records, undecoded. */
  run(statement: Statement) {
    return this.raw<ReadonlyArray<unknown>>(statement, "run")
  }

  all<Row = Record<string, unknown>>(statement: Statement) {
    return this.raw<Array<Row>>(statement, "all")
  }

  get<Row = Record<string, unknown>>(statement: Statement) {
    return this.raw<Row | undefined>(statement, "get")
  }

  values<Row extends Array<unknown> = Array<unknown>>(statement: Statement) {
    return this.raw<Array<Row>>(statement, "values")
  }

  private raw<Result>(statement: Statement, action: Action) {
    const built = typeof statement === "string" ? sql.raw(statement) : statement.getSQL()
    return new SQLiteEffectRaw<Result>(this.session, built, action)
  }

  /**
   * Keeps everything that the body writes, or nothing when it fails or is interrupted. Statements belong to the
   * transaction of the task that runs them, whichever object they are built from. Inside a transaction this is a
   * savepoint. Give the behaviour "immediate" when the body reads before it writes: another process may otherwise
   * have written in between, and the write then fails at once.
   */
  transaction<A, E, R>(
    body: (transaction: EffectSQLiteTransaction) => Effect.Effect<A, E, R>,
    settings?: { readonly behavior?: Behavior },
  ): Effect.Effect<A, E | SqlError, R> {
    return this.session.withTransaction(
      Effect.suspend(() => body(new EffectSQLiteTransaction(this.session))),
      settings?.behavior,
    )
  }

  /**
   * Runs an effect once all that the task has written is committed: at once outside a transaction, otherwise right
   * after the outermost commit, in order, with the context it has here, and uninterruptibly. A rollback drops it.
   */
  afterCommit<R>(effect: Effect.Effect<void, never, R>): Effect.Effect<void, never, R> {
    return this.session.afterCommit(effect)
  }
}

/** What a transaction's body works with. */
export class EffectSQLiteTransaction extends EffectSQLiteDatabase {
  /** The error to fail the body with, when it wants nothing kept. */
  rollback(): RollbackError {
    return new RollbackError()
  }
}

/** Says nothing about the statements that run. */
export const DefaultServices = Layer.succeed(QueryLogger, { logQuery: () => {} })

export const make = Effect.fn("sqlite-query.make")(function* () {
  const client = yield* SqliteClient
  return new EffectSQLiteDatabase(new EffectSQLiteSession(client, yield* QueryLogger))
})

export const makeWithDefaults = () => Effect.provide(make(), DefaultServices)
