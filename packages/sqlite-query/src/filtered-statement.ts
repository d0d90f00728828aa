// What update and delete statements share: which rows of their table they concern.
import { getTableColumns, type Placeholder, type SQL, sql } from "drizzle-orm"
import type { SQLiteColumn, SQLiteTable } from "drizzle-orm/sqlite-core"
import type { EffectSQLiteSession } from "./session.ts"
import { SQLiteEffectStatement } from "./statement.ts"

type Ordering = SQLiteColumn | SQL | SQL.Aliased

export abstract class SQLiteEffectFilteredStatement<Table extends SQLiteTable, Row> extends SQLiteEffectStatement<Row> {
  protected readonly table: Table
  private filter: SQL | undefined
  private ordering: Array<Ordering> = []
  private count: number | Placeholder | undefined

  constructor(session: EffectSQLiteSession, table: Table) {
    super(session)
    this.table = table
  }

  where(condition: SQL | undefined): this {
    this.filter = condition
    return this
  }

  /** Says which rows come first, for a limit. */
  orderBy(...by: Array<Ordering> | [(table: Table["_"]["columns"]) => Ordering | Array<Ordering>]): this {
    const [first] = by
    this.ordering = typeof first === "function" ? [first(getTableColumns(this.table))].flat() : (by as Array<Ordering>)
    return this
  }

  limit(count: number | Placeholder): this {
    this.count = count
    return this
  }

  /** The engine is built without limits on changes, so the rows are picked by a query of their own. */
  protected condition(): SQL | undefined {
    if (this.count === undefined) return this.filter
    const rows = this.session.dialect.buildSelectQuery({
      fields: { rowid: sql`rowid` },
      table: this.table,
      ...(this.filter && { where: this.filter }),
      orderBy: this.ordering,
      limit: this.count,
      setOperators: [],
    })
    return sql`rowid in (${rows})`
  }
}
