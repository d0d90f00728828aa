// The database object that the server's code works with: typed and raw statements and transactions on one client.
// Every statement is a task: `yield*` it, or call `all`, `get`, `run` or `values` on it.
import { type SQL, type SQLWrapper, sql, type WithSubquery } from "drizzle-orm"
import { type MutationOption, NoopCache } from "drizzle-orm/cache/core/cache"
import { QueryBuilder, type WithBuilder } from "drizzle-orm/sqlite-core"
import { Effect, Layer } from "effect"
import type { SqlError } from "effect/sql/SqlError"
import { Builders } from "./builders.ts"
import { type Interface as Client, SqliteClient } from "./client.ts"
import { type Countable, SQLiteEffectCountBuilder } from "./count.ts"
import { RollbackError } from "./errors.ts"
import { invalidate, QueryCache } from "./query-cache.ts"
import { type Action, SQLiteEffectRaw } from "./raw.ts"
import { type RelationalQueries, type Relations, relationalQueries } from "./relational.ts"
import { EffectSQLiteSession, QueryLogger } from "./session.ts"
import type { Behavior } from "./transaction.ts"

type Statement = SQLWrapper | string

export class EffectSQLiteDatabase<R extends Relations = Record<never, never>> extends Builders {
  /** Relational queries, by the name under which their table was declared to `make`. */
  readonly query: RelationalQueries<R>

  constructor(session: EffectSQLiteSession, query: RelationalQueries<R>) {
    super(session)
    this.query = query
  }

  /** For changes that the cache can't see, such as those of raw statements. */
  get $cache() {
    const { cache } = this.session
    return { invalidate: (what: MutationOption) => (cache === undefined ? Effect.void : invalidate(cache, what)) }
  }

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
  transaction<A, E, Needs>(
    body: (transaction: EffectSQLiteTransaction<R>) => Effect.Effect<A, E, Needs>,
    settings?: { readonly behavior?: Behavior },
  ): Effect.Effect<A, E | SqlError, Needs> {
    return this.session.withTransaction(
      Effect.suspend(() => body(new EffectSQLiteTransaction(this.session, this.query))),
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
export class EffectSQLiteTransaction<R extends Relations = Record<never, never>> extends EffectSQLiteDatabase<R> {
  /** The error to fail the body with, when it wants nothing kept. */
  rollback(): RollbackError {
    return new RollbackError()
  }
}

/** Says nothing about the statements that run, and keeps no results. */
export const DefaultServices = Layer.merge(
  Layer.succeed(QueryLogger, { logQuery: () => {} }),
  Layer.succeed(QueryCache, new NoopCache()),
)

interface Settings<R extends Relations> {
  readonly relations?: R
}

export const make = Effect.fn("sqlite-query.make")(function* <R extends Relations = Record<never, never>>(
  settings: Settings<R> = {},
) {
  const session = new EffectSQLiteSession(yield* SqliteClient, yield* QueryLogger, yield* QueryCache)
  return new EffectSQLiteDatabase<R>(session, relationalQueries(session, settings.relations ?? ({} as R)))
})

export const makeWithDefaults = <R extends Relations = Record<never, never>>(settings?: Settings<R>) =>
  Effect.provide(make(settings), DefaultServices)
