// Select statements: everything the query builder offers, run as a task.
import {
  type ColumnsSelection,
  getTableColumns,
  getViewSelectedFields,
  is,
  SQL,
  Subquery,
  Table,
  type View,
} from "drizzle-orm"
import type {
  BuildSubquerySelection,
  GetSelectTableName,
  GetSelectTableSelection,
  JoinNullability,
  SelectMode,
  SelectResult,
} from "drizzle-orm/query-builders/select.types"
import {
  type SelectedFields,
  type SQLiteSelectHKTBase,
  SQLiteSelectQueryBuilderBase,
  type SQLiteTable,
} from "drizzle-orm/sqlite-core"
import type { Assume } from "drizzle-orm/utils"
import { Effect, Effectable, Inspectable } from "effect"
import type { QueryError } from "./errors.ts"
import type { Placeholders, SQLiteEffectPreparedQuery } from "./prepared-query.ts"
import type { CacheSettings } from "./query-cache.ts"
import * as Selection from "./selection.ts"
import type { EffectSQLiteSession } from "./session.ts"

/**
 * allFields has one branch for each of these four kinds. A fifth kind added here would fall into
 * its view branch, so it needs a check of its own there.
 */
type Source = SQLiteTable | Subquery | View | SQL

interface Options {
  readonly distinct?: boolean
  readonly withList?: Array<Subquery>
}

export class SQLiteEffectSelectBuilder<Fields extends SelectedFields | undefined> {
  private readonly session: EffectSQLiteSession
  private readonly fields: Fields
  private readonly options: Options

  constructor(session: EffectSQLiteSession, fields: Fields, options: Options = {}) {
    this.session = session
    this.fields = fields
    this.options = options
  }

  from<From extends Source>(
    source: From,
  ): SQLiteEffectSelectBase<
    GetSelectTableName<From>,
    Fields extends undefined ? GetSelectTableSelection<From> : Assume<Fields, ColumnsSelection>,
    Fields extends undefined ? "single" : "partial"
  > {
    // Without chosen fields the source's own are taken. isPartialSelect is read from what the
    // caller passed, not from the filled-in fields, because drizzle nests the fields under their
    // table names on a join only when the selection was not given.
    return new SQLiteEffectSelectBase({
      table: source as SQLiteTable,
      fields: this.fields ?? allFields(source),
      isPartialSelect: this.fields !== undefined,
      session: this.session as never,
      dialect: this.session.dialect,
      withList: this.options.withList,
      distinct: this.options.distinct,
    })
  }
}

/**
 * The default selection of a source. Raw SQL has no known columns and gives an empty record, and a
 * view is what remains once the other three kinds are ruled out.
 */
const allFields = (source: Source): Record<string, unknown> => {
  if (is(source, SQL)) return {}
  if (is(source, Table)) return getTableColumns(source)
  if (!is(source, Subquery)) return getViewSelectedFields(source)
  // Read through the subquery, so that its fields are referred to by its alias.
  const fields = source as unknown as Record<string, unknown>
  return Object.fromEntries(Object.keys(source._.selectedFields).map((key) => [key, fields[key]]))
}

/** Lets the query builder's chained operations return the class below. */
interface SQLiteEffectSelectHKT extends SQLiteSelectHKTBase {
  /**
   * The members of drizzle's HKT are typed loosely, so Assume narrows them to the bounds of the
   * class's type parameters.
   */
  _type: SQLiteEffectSelectBase<
    this["tableName"],
    Assume<this["selection"], ColumnsSelection>,
    this["selectMode"],
    Assume<this["nullabilityMap"], Record<string, JoinNullability>>,
    this["dynamic"],
    this["excludedMethods"],
    Assume<this["result"], Array<any>>,
    Assume<this["selectedFields"], ColumnsSelection>
  >
}

/**
 * Mixes Effect's protocol into drizzle's builder class, so that a statement can be yielded like
 * any effect. The cast keeps the generic constructor type that the class below extends.
 */
const Base = Effectable.Mixin(SQLiteSelectQueryBuilderBase) as unknown as typeof SQLiteSelectQueryBuilderBase

/**
 * A select that is both drizzle's chainable builder and an effect. Yielding it goes through
 * asEffect, execute and all to prepare, which builds the SQL and hands it to the session. Each
 * call of run, all, get or values prepares anew, so a caller that repeats a statement should keep
 * the result of prepare.
 */
export class SQLiteEffectSelectBase<
  TableName extends string | undefined,
  Fields extends ColumnsSelection,
  Mode extends SelectMode = "single",
  Nullability extends Record<string, JoinNullability> = TableName extends string
    ? Record<TableName, "not-null">
    : Record<never, never>,
  Dynamic extends boolean = false,
  Excluded extends string = never,
  Result extends Array<any> = Array<SelectResult<Fields, Mode, Nullability>>,
  SubqueryFields extends ColumnsSelection = BuildSubquerySelection<Fields, Nullability>,
> extends Base<
  SQLiteEffectSelectHKT,
  TableName,
  "async",
  unknown,
  Fields,
  Mode,
  Nullability,
  Dynamic,
  Excluded,
  Result,
  SubqueryFields
> {
  // The base carries these at run time; its type can't say so and stay generic.
  declare readonly [Effect.TypeId]: Effect.Variance<Result, QueryError, never>
  /**
   * `declare` emits no field. A plain one could be initialised to undefined and hide the member
   * inherited from the base.
   */
  declare [Symbol.iterator]: () => Effect.EffectIterator<Effect.Effect<Result, QueryError>>
  declare pipe: Effect.Effect<Result, QueryError>["pipe"]
  declare toJSON: () => unknown
  declare [Inspectable.NodeInspectSymbol]: () => unknown

  /**
   * Undefined means that nothing was asked for, which is distinct from the explicit refusal `{
   * enabled: false }`.
   */
  private caching: CacheSettings | undefined

  override getSQL(): SQL {
    return this.dialect.buildSelectQuery(this._.config)
  }

  asEffect(): Effect.Effect<Result, QueryError> {
    return this.execute()
  }

  /** Asks the cache first, by default until one of the tables changes. `false` passes by a cache that keeps all. */
  $withCache(settings?: Partial<CacheSettings> | false): this {
    // The caller's settings are spread last and win over the defaults: `{ autoInvalidate: false }`
    // gives `{ config: {}, enabled: true, autoInvalidate: false }`. A second call replaces the
    // first instead of adding to it.
    this.caching =
      settings === false ? { enabled: false } : { config: {}, enabled: true, autoInvalidate: true, ...settings }
    return this
  }

  /** Builds the SQL text now, to be run any number of times with other placeholder values. */
  prepare(): SQLiteEffectPreparedQuery<Result[number]> {
    // The builder's `from` passed this very session in under drizzle's type, so the cast only
    // restores its own.
    const session = this.session as unknown as EffectSQLiteSession
    // The tables and cache settings are taken as they are now; a later $withCache does not reach a
    // query already prepared.
    const use = { type: "select", tables: [...this.usedTables], cache: this.caching } as const
    // Values are matched to fields by position, so the flattened order must equal the order in
    // which the dialect writes the result columns. The join map tells which tables may lack a row.
    return session.prepareQuery(this.getSQL(), Selection.order(this._.config.fields), this.joinsNotNullableMap, use)
  }

  run(values?: Placeholders) {
    return this.prepare().run(values)
  }

  all(values?: Placeholders): Effect.Effect<Result, QueryError> {
    return this.prepare().all(values) as Effect.Effect<Result, QueryError>
  }

  get(values?: Placeholders): Effect.Effect<Result[number] | undefined, QueryError> {
    return this.prepare().get(values)
  }

  values(values?: Placeholders) {
    return this.prepare().values(values)
  }

  execute(values?: Placeholders): Effect.Effect<Result, QueryError> {
    return this.all(values)
  }
}
