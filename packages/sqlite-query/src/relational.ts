// Relational queries: rows of a table as records, with those of related tables nested in them, read by one statement.
import {
  type BuildQueryResult,
  createTableRelationsHelpers,
  type DBQueryConfig,
  type ExtractTablesWithRelations,
  extractTablesRelationalConfig,
  type KnownKeysOnly,
  mapRelationalRow,
  type Query,
  type SQL,
  type TableRelationalConfig,
  type TablesRelationalConfig,
} from "drizzle-orm"
import type { SQLiteTable } from "drizzle-orm/sqlite-core"
import { Effectable } from "effect"
import type { QueryError } from "./errors.ts"
import { type Operation, type Placeholders, SQLiteEffectPreparedQuery } from "./prepared-query.ts"
import type { EffectSQLiteSession } from "./session.ts"

/** Tables and their `relations()`, by any names. The tables' names are those of the queries. */
export type Relations = Record<string, unknown>

export type RelationalQueries<R extends Relations> = {
  readonly [Name in keyof ExtractTablesWithRelations<R>]: SQLiteEffectRelationalQueryBuilder<
    ExtractTablesWithRelations<R>,
    ExtractTablesWithRelations<R>[Name]
  >
}

/**
 * The property names are those that the dialect's `buildRelationalQuery` takes, because `query`
 * spreads this object into its argument.
 */
interface Declared {
  readonly fullSchema: Relations
  readonly schema: TablesRelationalConfig
  readonly tableNamesMap: Record<string, string>
}

/**
 * Makes one builder for each table found among the relations, all sharing the same declarations,
 * so that any of them can resolve related tables.
 */
export const relationalQueries = <R extends Relations>(session: EffectSQLiteSession, relations: R) => {
  const { tables, tableNamesMap } = extractTablesRelationalConfig(relations, createTableRelationsHelpers)
  const declared: Declared = { fullSchema: relations, schema: tables, tableNamesMap }
  const builders = Object.entries(tables).map(([name, table]) => [
    name,
    new SQLiteEffectRelationalQueryBuilder(session, declared, table),
  ])
  return Object.fromEntries(builders) as RelationalQueries<R>
}

export class SQLiteEffectRelationalQueryBuilder<
  Schema extends TablesRelationalConfig,
  Fields extends TableRelationalConfig,
> {
  private readonly session: EffectSQLiteSession
  private readonly declared: Declared
  private readonly table: TableRelationalConfig

  constructor(session: EffectSQLiteSession, declared: Declared, table: TableRelationalConfig) {
    this.session = session
    this.declared = declared
    this.table = table
  }

  findMany<Config extends DBQueryConfig<"many", true, Schema, Fields>>(
    config?: KnownKeysOnly<Config, DBQueryConfig<"many", true, Schema, Fields>>,
  ): SQLiteEffectRelationalQuery<Array<BuildQueryResult<Schema, Fields, Config>>> {
    return this.query(config ?? {}, "all")
  }

  findFirst<Config extends Omit<DBQueryConfig<"many", true, Schema, Fields>, "limit">>(
    config?: KnownKeysOnly<Config, Omit<DBQueryConfig<"many", true, Schema, Fields>, "limit">>,
  ): SQLiteEffectRelationalQuery<BuildQueryResult<Schema, Fields, Config> | undefined> {
    // `get` reads every row that the statement finds and keeps the first, so the limit is what
    // stops it from reading more. It stands after the spread so that it wins over a limit in the
    // config. With no row, the result is undefined.
    return this.query({ ...config, limit: 1 }, "get")
  }

  /** The config was checked against this table's own type, which the builder of statements doesn't know. */
  private query<Result>(config: object, method: Operation) {
    // Only builds the SQL and the description of its selection; nothing runs yet. The table's key
    // in the relations serves both to look up the table and as its alias.
    const built = this.session.dialect.buildRelationalQuery({
      ...this.declared,
      table: this.declared.fullSchema[this.table.tsName] as SQLiteTable,
      tableConfig: this.table,
      queryConfig: config as DBQueryConfig<"many", true>,
      tableAlias: this.table.tsName,
    })
    // Rows arrive as arrays, because a prepared query with a mapping asks for values in column
    // order. `built.selection` describes those same columns, so the mapping must stay with the
    // statement it was built with.
    const map = (row: ReadonlyArray<unknown>) =>
      mapRelationalRow(this.declared.schema, this.table, row as Array<unknown>, built.selection)
    return new SQLiteEffectRelationalQuery<Result>(this.session, built.sql as SQL, map, method)
  }
}

/**
 * Pairs a statement with its own row mapping and the operation that reads it. `toSQL`, `execute`
 * and use as an effect all go through `prepare`.
 */
export class SQLiteEffectRelationalQuery<Result> extends Effectable.Class<Result, QueryError> {
  private readonly session: EffectSQLiteSession
  private readonly statement: SQL
  private readonly map: (row: ReadonlyArray<unknown>) => unknown
  private readonly method: Operation

  constructor(
    session: EffectSQLiteSession,
    statement: SQL,
    map: (row: ReadonlyArray<unknown>) => unknown,
    method: Operation,
  ) {
    super()
    this.session = session
    this.statement = statement
    this.map = map
    this.method = method
  }

  getSQL(): SQL {
    return this.statement
  }

  toSQL(): Query {
    return this.prepare().getQuery()
  }

  prepare() {
    const query = this.session.dialect.sqlToQuery(this.statement)
    // No use is passed, so these queries bypass the cache even when the session has one. The
    // method settles whether `execute` gives all rows or the first.
    return new SQLiteEffectPreparedQuery<unknown, Result>(this.session, query, this.map, undefined, this.method)
  }

  /**
   * Prepares anew on each call; to run a query often, keep the result of `prepare` and execute
   * that. The values fill placeholders by name.
   */
  execute(values?: Placeholders) {
    return this.prepare().execute(values)
  }

  override asEffect() {
    // Passes no values, so a query with named placeholders has to be run through `execute`
    // instead.
    return this.execute()
  }
}
