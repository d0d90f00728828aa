// Turns built SQL into prepared queries on one client, and opens transactions there.
import { is, type SQL } from "drizzle-orm"
import { type Cache, NoopCache } from "drizzle-orm/cache/core/cache"
import { SQLiteAsyncDialect } from "drizzle-orm/sqlite-core"
import { Context, Effect } from "effect"
import type { SqlError } from "effect/sql/SqlError"
import type { Interface as Client } from "./client.ts"
import type { QueryError } from "./errors.ts"
import { type Logger, SQLiteEffectPreparedQuery } from "./prepared-query.ts"
import type { StatementUse } from "./query-cache.ts"
import * as Selection from "./selection.ts"
import * as Transaction from "./transaction.ts"

export class QueryLogger extends Context.Service<QueryLogger, Logger>()("@zodezidez/sqlite-query/QueryLogger") {}

/**
 * Binds one client to a dialect, a logger and a cache. Statements are rendered by the same dialect
 * that builds them, and transactions are tied to the client's connection, so sessions that share a
 * connection also share its transactions.
 */
export class EffectSQLiteSession {
  readonly dialect = new SQLiteAsyncDialect()
  readonly client: Client
  readonly logger: Logger
  readonly cache: Cache | undefined

  constructor(client: Client, logger: Logger, cache: Cache) {
    this.client = client
    this.logger = logger
    // Drizzle's NoopCache stores nothing, so it is kept as undefined and a plain presence check
    // tells whether there is a cache.
    this.cache = is(cache, NoopCache) ? undefined : cache
  }

  /** With a selection, rows become records of its shape; without one they stay as the database names them. */
  prepareQuery<Row>(sql: SQL, selection?: Selection.Ordered, joins?: Selection.JoinNullability, use?: StatementUse) {
    // The mapper is built once for each prepared query and reused for its rows. Without a
    // selection, `joins` has no effect.
    const map = selection && (Selection.mapper(selection, joins) as (values: ReadonlyArray<unknown>) => Row)
    return new SQLiteEffectPreparedQuery<Row>(this, this.dialect.sqlToQuery(sql), map, use)
  }

  /** The first value of the first row, for statements that count. */
  count(sql: SQL): Effect.Effect<number, QueryError> {
    // No row or a null value counts as 0; rows of `[[3]]` give 3.
    return Effect.map(this.prepareQuery(sql).values(), (rows) => Number(rows[0]?.[0] ?? 0))
  }

  /**
   * Looks at the context of the task that runs it, so two tasks can get different answers at the
   * same moment. The client is read inside the callback because this field is initialised before
   * the constructor assigns it.
   */
  isInTransaction: Effect.Effect<boolean> = Effect.withFiber((fiber) =>
    Effect.succeed(Transaction.current(this.client.connection, fiber.context) !== undefined),
  )

  withTransaction<A, E, R>(
    body: Effect.Effect<A, E, R>,
    behavior?: Transaction.Behavior,
  ): Effect.Effect<A, E | SqlError, R> {
    // SqlError joins the body's own errors because opening or ending the transaction can itself
    // fail.
    return Transaction.withTransaction(this.client.connection, body, behavior)
  }

  afterCommit<R>(effect: Effect.Effect<void, never, R>): Effect.Effect<void, never, R> {
    return Transaction.afterCommit(this.client.connection, effect)
  }
}
