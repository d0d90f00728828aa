// A statement's SQL text with its parameters and row mapping, ready to run any number of times. Callers on hot paths
// build one with placeholders and keep it.
import { is, Param, Placeholder, type Query } from "drizzle-orm"
import type { Cache } from "drizzle-orm/cache/core/cache"
import { Cause, Context, Effect, Exit, type Fiber, identity } from "effect"
import { SafeIntegers } from "effect/sql/SqlClient"
import type { Interface as Client } from "./client.ts"
import { QueryError } from "./errors.ts"
import { cachedUse, type StatementUse, throughCache } from "./query-cache.ts"
import { current, onConnection } from "./transaction.ts"

/** Is told every statement before it runs. Parameters may hold secrets. */
export interface Logger {
  readonly logQuery: (query: string, params: ReadonlyArray<unknown>) => void
}

interface Session {
  readonly client: Client
  readonly logger: Logger
  /** Absent where nothing is kept. */
  readonly cache?: Cache | undefined
}

/** Values for the placeholders of a prepared query, by name. */
export type Placeholders = Readonly<Record<string, unknown>>

type Values = ReadonlyArray<unknown>

/** A parameter whose value is made anew for every run, such as the time of a change. */
export class Computed extends Placeholder {
  readonly compute: () => unknown
  constructor(compute: () => unknown) {
    super("computed")
    this.compute = compute
  }
}

/** What `execute` does: give all rows, or the first. */
export type Operation = "all" | "get"

export class SQLiteEffectPreparedQuery<Row, Result = Array<Row>> {
  private readonly session: Session
  private readonly query: Query
  private readonly map: ((values: Values) => Row) | undefined
  private readonly open: boolean
  private readonly use: StatementUse | undefined
  private readonly operation: Operation

  /** Without a mapping, rows are the database's own records, keyed by column name. */
  constructor(
    session: Session,
    query: Query,
    map?: (values: Values) => Row,
    use?: StatementUse,
    operation: Operation = "all",
  ) {
    this.session = session
    this.query = query
    this.map = map
    this.open = query.params.some((param) => is(param, Placeholder) || is(param, Param))
    this.use = session.cache && use && cachedUse(session.cache, use)
    this.operation = operation
  }

  getQuery(): Query {
    return { sql: this.query.sql, params: this.query.params }
  }

  /** Runs the operation that the query was prepared for. */
  execute(values?: Placeholders): Effect.Effect<Result, QueryError> {
    return this[this.operation](values) as Effect.Effect<Result, QueryError>
  }

  /** Runs the statement for its effect. The rows are unmapped, and none for a plain write. */
  run(values?: Placeholders): Effect.Effect<ReadonlyArray<unknown>, QueryError> {
    return this.perform(values, "records", (rows) => rows)
  }

  all(values?: Placeholders): Effect.Effect<Array<Row>, QueryError> {
    const { map } = this
    if (map === undefined) return this.perform(values, "records", (rows) => rows as Array<Row>)
    return this.perform(values, "arrays", (rows) => rows.map((row) => map(row as Values)))
  }

  /** The first row, if any. The others are read too, so a statement that finds many needs a limit of its own. */
  get(values?: Placeholders): Effect.Effect<Row | undefined, QueryError> {
    const { map } = this
    if (map === undefined) return this.perform(values, "records", (rows) => rows[0] as Row | undefined)
    return this.perform(values, "arrays", (rows) => (rows.length === 0 ? undefined : map(rows[0] as Values)))
  }

  /** Every row as its undecoded values in column order. */
  values(values?: Placeholders): Effect.Effect<Array<Array<unknown>>, QueryError> {
    return this.perform(values, "arrays", (rows) => rows as Array<Array<unknown>>)
  }

  private perform<A>(
    values: Placeholders | undefined,
    shape: "records" | "arrays",
    result: (rows: ReadonlyArray<unknown>) => A,
  ): Effect.Effect<A, QueryError> {
    return Effect.withFiber((fiber) => {
      const { cache, client, logger } = this.session
      const { connection } = client
      const safeIntegers = Context.get(fiber.context, SafeIntegers)
      const { sql } = this.query
      const params = this.open ? this.query.params.map((param) => bind(param, values ?? {})) : this.query.params
      logger.logQuery(sql, params)

      const failed = (cause: unknown) => new QueryError({ query: sql, params, cause })
      const finished = <B>(finish: (rows: ReadonlyArray<unknown>) => B, rows: ReadonlyArray<unknown>) => {
        try {
          return Exit.succeed(finish(rows))
        } catch (cause) {
          return Exit.fail(failed(cause))
        }
      }
      const read = <B>(finish: (rows: ReadonlyArray<unknown>) => B) => {
        const work = (): Exit.Exit<B, QueryError> => {
          const rows: Exit.Exit<ReadonlyArray<unknown>, unknown> = connection[shape](sql, params, safeIntegers)
          return Exit.isSuccess(rows) ? finished(finish, rows.value) : Exit.failCause(Cause.map(rows.cause, failed))
        }
        return traced(fiber, this.session, sql, () => onConnection(connection, fiber.context, work, failed))
      }

      const { use } = this
      // A transaction reads what it has written itself, which nobody else may see yet.
      const direct = use?.type === "select" && current(connection, fiber.context) !== undefined
      if (cache === undefined || use === undefined || direct) return read(result)
      // The same text gives rows of another shape to another operation.
      return throughCache(cache, use, `${shape} ${sql}`, params, read(identity)).pipe(
        Effect.mapError((cause) => (cause instanceof QueryError ? cause : failed(cause))),
        Effect.flatMap((rows) => finished(result, rows)),
      )
    })
  }
}

const bind = (param: unknown, values: Placeholders): unknown => {
  if (is(param, Param)) {
    const value = bind(param.value, values)
    // Null is the column's null, also where the encoder would write it as JSON.
    return value === null || value === undefined ? null : param.encoder.mapToDriverValue(value)
  }
  if (param instanceof Computed) return param.compute()
  if (!is(param, Placeholder)) return param
  if (!Object.hasOwn(values, param.name)) throw new Error(`No value for placeholder "${param.name}" was provided`)
  return values[param.name]
}

/** Spans cost more than most statements, so they are made only when somebody collects them. */
const traced = <A, E>(
  fiber: Fiber.Fiber<unknown, unknown>,
  session: Session,
  sql: string,
  run: () => Effect.Effect<A, E>,
): Effect.Effect<A, E> => {
  if (fiber.cache.tracer === undefined || !fiber.cache.tracerEnabled) return run()
  const attributes = { ...session.client.spanAttributes, "db.system.name": "sqlite", "db.query.text": sql }
  return Effect.useSpan("sql.execute", { kind: "client", attributes }, run)
}
