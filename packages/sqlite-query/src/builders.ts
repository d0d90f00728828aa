// Where typed statements begin. The same operations stand on the database object, on a transaction, and on what
// `with` gives: there each statement carries the named subqueries.
import type { Subquery } from "drizzle-orm"
import type { SelectedFields, SQLiteTable } from "drizzle-orm/sqlite-core"
import { SQLiteEffectDeleteBase } from "./delete.ts"
import { SQLiteEffectInsertBuilder } from "./insert.ts"
import { SQLiteEffectSelectBuilder } from "./select.ts"
import type { EffectSQLiteSession } from "./session.ts"
import { SQLiteEffectUpdateBuilder } from "./update.ts"

export class Builders {
  readonly session: EffectSQLiteSession
  private readonly withList: Array<Subquery>

  constructor(session: EffectSQLiteSession, withList: Array<Subquery> = []) {
    this.session = session
    this.withList = withList
  }

  /** Selects the given fields, or everything that the source has. */
  select(): SQLiteEffectSelectBuilder<undefined>
  select<Fields extends SelectedFields>(fields: Fields): SQLiteEffectSelectBuilder<Fields>
  select(fields?: SelectedFields): unknown {
    return new SQLiteEffectSelectBuilder(this.session, fields, { withList: this.withList, distinct: false })
  }

  selectDistinct(): SQLiteEffectSelectBuilder<undefined>
  selectDistinct<Fields extends SelectedFields>(fields: Fields): SQLiteEffectSelectBuilder<Fields>
  selectDistinct(fields?: SelectedFields): unknown {
    return new SQLiteEffectSelectBuilder(this.session, fields, { withList: this.withList, distinct: true })
  }

  insert<Table extends SQLiteTable>(table: Table): SQLiteEffectInsertBuilder<Table> {
    return new SQLiteEffectInsertBuilder(table, this.session, this.withList)
  }

  update<Table extends SQLiteTable>(table: Table): SQLiteEffectUpdateBuilder<Table> {
    return new SQLiteEffectUpdateBuilder(table, this.session, this.withList)
  }

  delete<Table extends SQLiteTable>(table: Table): SQLiteEffectDeleteBase<Table> {
    return new SQLiteEffectDeleteBase(table, this.session, this.withList)
  }
}
