// Delete statements.
import { getTableColumns, getTableName, type SQL, type Subquery } from "drizzle-orm"
import type { SelectResultFields } from "drizzle-orm/query-builders/select.types"
import type { SelectedFieldsFlat, SQLiteTable } from "drizzle-orm/sqlite-core"
import { SQLiteEffectFilteredStatement } from "./filtered-statement.ts"
import * as Selection from "./selection.ts"
import type { EffectSQLiteSession } from "./session.ts"

/**
 * Row stays never until returning says which columns of the deleted rows come back.
 */
export class SQLiteEffectDeleteBase<Table extends SQLiteTable, Row = never> extends SQLiteEffectFilteredStatement<
  Table,
  Row
> {
  private readonly withList: Array<Subquery>

  constructor(table: Table, session: EffectSQLiteSession, withList: Array<Subquery> = []) {
    super(session, table)
    this.withList = withList
  }

  returning(): SQLiteEffectDeleteBase<Table, Table["$inferSelect"]>
  returning<Fields extends SelectedFieldsFlat>(
    fields: Fields,
  ): SQLiteEffectDeleteBase<Table, SelectResultFields<Fields>>
  /**
   * Without fields, every column of the table is returned. The same builder is changed and handed
   * back, only under a new row type.
   */
  returning(fields: Record<string, unknown> = getTableColumns(this.table)): any {
    this.selection = Selection.order(fields)
    return this
  }

  protected override use() {
    // The table goes by its name in the database, not by that of its variable.
    return { type: "delete", tables: [getTableName(this.table)] } as const
  }

  override getSQL(): SQL {
    // No order or limit is passed on, so condition() must already express them. The returning
    // clause is left out while nothing is selected.
    return this.session.dialect.buildDeleteQuery({
      table: this.table,
      where: this.condition(),
      withList: this.withList,
      ...(this.selection && { returning: this.selection }),
    })
  }
}
