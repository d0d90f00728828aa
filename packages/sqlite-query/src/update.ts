// Update statements.
import { getTableColumns, getTableName, type SQL, type Subquery, type View } from "drizzle-orm"
import type { SelectResultFields } from "drizzle-orm/query-builders/select.types"
import {
  type SelectedFields,
  type SQLiteTable,
  SQLiteUpdateBase,
  type SQLiteUpdateSetSource,
} from "drizzle-orm/sqlite-core"
import { SQLiteEffectFilteredStatement } from "./filtered-statement.ts"
import * as Selection from "./selection.ts"
import type { EffectSQLiteSession } from "./session.ts"
import { updateSet } from "./statement.ts"

/**
 * Holds the table, session and `with` list until `set` supplies the changes. Each call of `set`
 * makes a new statement with its own drizzle builder, so conditions and joins added to one don't
 * reach another from the same builder.
 */
export class SQLiteEffectUpdateBuilder<Table extends SQLiteTable> {
  private readonly table: Table
  private readonly session: EffectSQLiteSession
  private readonly withList: Array<Subquery>

  constructor(table: Table, session: EffectSQLiteSession, withList: Array<Subquery> = []) {
    this.table = table
    this.session = session
    this.withList = withList
  }

  /** Keys without a value leave their column as it is. */
  set(changes: SQLiteUpdateSetSource<Table>): SQLiteEffectUpdateBase<Table> {
    return new SQLiteEffectUpdateBase<Table>(this.table, updateSet(this.table, changes), this.session, this.withList)
  }
}

type Source = SQLiteTable | Subquery | View | SQL

/** A condition, or a function of the updated table's columns and, after `from`, the joined source's fields. */
type JoinCondition<Table extends SQLiteTable> =
  SQL | undefined | ((table: Table["_"]["columns"], joined: any) => SQL | undefined)

/**
 * Splits the work: drizzle's `SQLiteUpdateBase` gathers the set values, sources and returned
 * fields, while the inherited class keeps the condition and the session. The two halves meet in
 * `getSQL`. `Row` stays `never` until `returning` changes it.
 */
export class SQLiteEffectUpdateBase<Table extends SQLiteTable, Row = never> extends SQLiteEffectFilteredStatement<
  Table,
  Row
> {
  /** Collects the sources and writes the SQL; it never runs, so it has no session. */
  private readonly builder: SQLiteUpdateBase

  constructor(
    table: Table,
    set: ReturnType<typeof updateSet>,
    session: EffectSQLiteSession,
    withList: Array<Subquery>,
  ) {
    super(session, table)
    // The dialect still has to be passed, since the SQL is written with it.
    this.builder = new SQLiteUpdateBase(table, set, undefined as never, session.dialect, withList)
  }

  from(source: Source): this {
    this.builder.from(source as SQLiteTable)
    return this
  }

  leftJoin(source: Source, on: JoinCondition<Table>): this {
    return this.join("leftJoin", source, on)
  }

  rightJoin(source: Source, on: JoinCondition<Table>): this {
    return this.join("rightJoin", source, on)
  }

  innerJoin(source: Source, on: JoinCondition<Table>): this {
    return this.join("innerJoin", source, on)
  }

  fullJoin(source: Source, on: JoinCondition<Table>): this {
    return this.join("fullJoin", source, on)
  }

  private join(
    kind: "leftJoin" | "rightJoin" | "innerJoin" | "fullJoin",
    source: Source,
    on: JoinCondition<Table>,
  ): this {
    // `kind` is the name of the builder's method, so the four public joins differ in that string
    // alone. Drizzle calls a condition function during this call, which is why `from` has to come
    // before a join whose condition reads the joined fields.
    this.builder[kind](source as SQLiteTable, on as SQL)
    return this
  }

  returning(): SQLiteEffectUpdateBase<Table, Table["$inferSelect"]>
  returning<Fields extends SelectedFields>(fields: Fields): SQLiteEffectUpdateBase<Table, SelectResultFields<Fields>>
  /**
   * Without fields, the updated table's columns are returned, not those of joined sources. Changes
   * this same object and merely gives it another type, so the statement it was called on returns
   * rows too.
   */
  returning(fields: SelectedFields = getTableColumns(this.table)): any {
    this.selection = Selection.order(fields)
    this.builder.returning(fields)
    return this
  }

  protected override use() {
    // Names the updated table alone; sources from `from` and the joins are read, not changed.
    return { type: "update", tables: [getTableName(this.table)] } as const
  }

  override getSQL(): SQL {
    // The condition is handed over as late as this, so that it holds whatever was added before the
    // SQL is asked for. It replaces the builder's earlier one, so asking twice doesn't add it
    // twice.
    this.builder.where(this.condition())
    return (this.builder as unknown as { getSQL(): SQL }).getSQL()
  }
}
