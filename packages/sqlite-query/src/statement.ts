// What insert, update and delete statements share: they run as a task by themselves, and their values become
// parameters encoded by the columns they are meant for.
import { Column, getTableColumns, is, Param, type Query, SQL } from "drizzle-orm"
import type { SQLiteTable } from "drizzle-orm/sqlite-core"
import { type Effect, Effectable } from "effect"
import type { QueryError } from "./errors.ts"
import { Computed, type Placeholders, type SQLiteEffectPreparedQuery } from "./prepared-query.ts"
import type { StatementUse } from "./query-cache.ts"
import type * as Selection from "./selection.ts"
import type { EffectSQLiteSession } from "./session.ts"

/** Everything a statement can be asked to do once it is built; yielding the statement itself runs `execute`. */
export abstract class SQLiteEffectStatement<Row> extends Effectable.Class<Array<Row>, QueryError> {
  protected readonly session: EffectSQLiteSession
  protected selection: Selection.Ordered | undefined

  constructor(session: EffectSQLiteSession) {
    super()
    this.session = session
  }

  abstract getSQL(): SQL
  protected abstract use(): StatementUse

  toSQL(): Query {
    const { sql, params } = this.session.dialect.sqlToQuery(this.getSQL())
    return { sql, params }
  }

  /** Builds the SQL text now, to be run any number of times with other placeholder values. */
  prepare(): SQLiteEffectPreparedQuery<Row> {
    return this.session.prepareQuery<Row>(this.getSQL(), this.selection, undefined, this.use())
  }

  run(values?: Placeholders) {
    return this.prepare().run(values)
  }

  all(values?: Placeholders) {
    return this.prepare().all(values)
  }

  get(values?: Placeholders) {
    return this.prepare().get(values)
  }

  values(values?: Placeholders) {
    return this.prepare().values(values)
  }

  /** The returned rows; none when nothing is to be returned. */
  execute(values?: Placeholders): Effect.Effect<Array<Row>, QueryError> {
    return this.prepare().execute(values)
  }

  override asEffect() {
    return this.execute()
  }

  $dynamic(): this {
    return this
  }
}

type Values = Readonly<Record<string, unknown>>

/** A record to insert. Columns left out get their default, computed when the statement runs. */
export const insertValues = (table: SQLiteTable, record: Values): Record<string, Param | SQL> => {
  const values: Record<string, Param | SQL> = {}
  for (const [key, column] of Object.entries(getTableColumns(table))) {
    const value = record[key]
    const compute = column.defaultFn ?? column.onUpdateFn
    if (is(value, SQL)) values[key] = value
    else if (value !== undefined) values[key] = new Param(value, column)
    else if (column.default === undefined && compute) values[key] = new Param(new Computed(compute), column)
  }
  return values
}

/** New values of an update. Columns that follow every change, such as its time, are set unless given. */
export const updateSet = (table: SQLiteTable, changes: Values): Record<string, Param | SQL | Column> => {
  const set: Record<string, Param | SQL | Column> = {}
  const columns = getTableColumns(table)
  for (const [key, value] of Object.entries(changes)) {
    if (value === undefined) continue
    set[key] = is(value, SQL) || is(value, Column) ? value : new Param(value, columns[key])
  }
  if (Object.keys(set).length === 0) throw new Error("No values to set")
  for (const [key, column] of Object.entries(columns)) {
    if (!(key in set) && column.onUpdateFn) set[key] = new Param(new Computed(column.onUpdateFn), column)
  }
  return set
}
