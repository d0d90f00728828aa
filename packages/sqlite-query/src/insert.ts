// Insert statements, with the clauses that say what happens when the row is already there.
import { getTableColumns, getTableName, is, type Param, SQL, type Subquery, sql } from "drizzle-orm"
import type { SelectResultFields } from "drizzle-orm/query-builders/select.types"
import {
  type IndexColumn,
  QueryBuilder,
  type SelectedFieldsFlat,
  type SQLiteInsertConfig,
  type SQLiteInsertSelectQueryBuilder,
  type SQLiteInsertValue,
  type SQLiteTable,
  type SQLiteUpdateSetSource,
} from "drizzle-orm/sqlite-core"
import * as Selection from "./selection.ts"
import type { EffectSQLiteSession } from "./session.ts"
import { insertValues, SQLiteEffectStatement, updateSet } from "./statement.ts"

type Source<Table extends SQLiteTable> = SQL | SQLiteInsertSelectQueryBuilder<Table>

/**
 * Holds the table, session and optional WITH queries until the rows are known. Both `values` and
 * `select` end in `statement`, which turns them into a runnable insert.
 */
export class SQLiteEffectInsertBuilder<Table extends SQLiteTable> {
  private readonly table: Table
  private readonly session: EffectSQLiteSession
  private readonly withList: Array<Subquery> | undefined

  constructor(table: Table, session: EffectSQLiteSession, withList?: Array<Subquery>) {
    this.table = table
    this.session = session
    this.withList = withList
  }

  values(values: SQLiteInsertValue<Table> | ReadonlyArray<SQLiteInsertValue<Table>>): SQLiteEffectInsertBase<Table> {
    const records = Array.isArray(values) ? values : [values]
    // Thrown while the statement is being built, so it surfaces as an exception and not as a
    // failure of the effect.
    if (records.length === 0) throw new Error("values() must be called with at least one value")
    return this.statement({ values: records.map((record) => insertValues(this.table, record)) })
  }

  /** Inserts the rows of a query, whose fields must be the table's columns in the table's order. */
  select(query: Source<Table> | ((builder: QueryBuilder) => Source<Table>)): SQLiteEffectInsertBase<Table> {
    const source = typeof query === "function" ? query(new QueryBuilder(this.session.dialect)) : query
    // Plain SQL carries no list of selected fields, so it passes without the check below.
    if (!is(source, SQL)) {
      const fields = Object.keys(source._.selectedFields)
      const columns = Object.keys(getTableColumns(this.table))
      // Names are compared position by position, by their keys in the table object. For columns
      // `id, name`, a query selecting `name, id` has the right length but differs at index 0, so
      // it throws.
      if (fields.length !== columns.length || fields.some((field, index) => field !== columns[index])) {
        throw new Error(
          "Insert select error: selected fields are not the same or are in a different order compared to the table definition",
        )
      }
    }
    return this.statement({ values: source as SQL, select: true })
  }

  private statement(what: { values: Array<Record<string, Param | SQL>> | SQL; select?: boolean }) {
    const config = { table: this.table, ...what, ...(this.withList && { withList: this.withList }) }
    return new SQLiteEffectInsertBase<Table>(this.session, config)
  }
}

interface DoUpdate<Table extends SQLiteTable> {
  readonly target: IndexColumn | Array<IndexColumn>
  readonly set: SQLiteUpdateSetSource<Table>
  /** Which partial index the target means. */
  readonly targetWhere?: SQL | undefined
  /** Which existing rows are updated; the others stay as they are. */
  readonly setWhere?: SQL | undefined
  readonly where?: SQL | undefined
}

/**
 * `Row` is `never` until `returning` is called. The clause methods change this object and return
 * it, so a chain shares one config.
 */
export class SQLiteEffectInsertBase<Table extends SQLiteTable, Row = never> extends SQLiteEffectStatement<Row> {
  private readonly config: SQLiteInsertConfig<Table>

  constructor(session: EffectSQLiteSession, config: SQLiteInsertConfig<Table>) {
    super(session)
    // The fresh array belongs to this statement alone, and the `!` at the pushes below relies on
    // it being there.
    this.config = { ...config, onConflict: [] }
  }

  onConflictDoNothing(clause: { target?: IndexColumn | Array<IndexColumn>; where?: SQL | undefined } = {}): this {
    // The condition belongs to the target, so it is used only when a target is given. Wrapping and
    // flattening lets one column or several render as a parenthesised list.
    const target = clause.target === undefined ? undefined : sql` ${[clause.target].flat()}${where(clause.where)}`
    this.config.onConflict!.push(sql` on conflict${target} do nothing`)
    return this
  }

  onConflictDoUpdate(clause: DoUpdate<Table>): this {
    // `where` fills the same place as `setWhere`, so combining it with either newer option would
    // leave its meaning unclear.
    if (clause.where && (clause.targetWhere || clause.setWhere)) {
      throw new Error(
        'You cannot use both "where" and "targetWhere"/"setWhere" at the same time - "where" is deprecated, use "targetWhere" or "setWhere" instead.',
      )
    }
    const set = this.session.dialect.buildUpdateSet(this.config.table, updateSet(this.config.table, clause.set))
    const target = sql` on conflict ${[clause.target].flat()}${where(clause.targetWhere)}`
    // The first condition follows the target and picks the index; the second follows the
    // assignments and limits which rows change. Clauses are kept in the order of the calls.
    this.config.onConflict!.push(sql`${target} do update set ${set}${where(clause.setWhere ?? clause.where)}`)
    return this
  }

  returning(): SQLiteEffectInsertBase<Table, Table["$inferSelect"]>
  returning<Fields extends SelectedFieldsFlat>(
    fields: Fields,
  ): SQLiteEffectInsertBase<Table, SelectResultFields<Fields>>
  /**
   * Without fields, all of the table's columns are returned. The same object comes back, so only
   * its type changes, which the `any` allows.
   */
  returning(fields: Record<string, unknown> = getTableColumns(this.config.table)): any {
    this.selection = Selection.order(fields)
    return this
  }

  /**
   * Names the written table in the form that `query-cache.ts` takes, where a write is reported to
   * the cache after it has run.
   */
  protected override use() {
    return { type: "insert", tables: [getTableName(this.config.table)] } as const
  }

  override getSQL(): SQL {
    return this.session.dialect.buildInsertQuery({
      ...this.config,
      ...(this.selection && { returning: this.selection }),
    })
  }
}

/**
 * The leading space matters, because the pieces are joined as they stand. An undefined result adds
 * nothing to the SQL around it.
 */
const where = (condition: SQL | undefined) => (condition === undefined ? undefined : sql` where ${condition}`)
