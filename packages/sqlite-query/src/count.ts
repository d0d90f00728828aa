// Counts rows: run as a task it gives the number, inside another statement it is a subquery.
import { SQL, type SQLWrapper, sql, type Table } from "drizzle-orm"
import { Effectable } from "effect"
import type { EffectSQLiteSession } from "./session.ts"

export type Countable = Table | SQLWrapper

export class SQLiteEffectCountBuilder extends Effectable.Mixin(SQL<number>) {
  private readonly session: EffectSQLiteSession
  private readonly statement: SQL

  constructor(session: EffectSQLiteSession, source: Countable, filters?: SQL) {
    const statement = sql`select count(*) from ${source}${filters && sql` where ${filters}`}`
    super(sql`(${statement})`.queryChunks)
    this.session = session
    this.statement = statement
  }

  execute() {
    return this.session.count(this.statement)
  }

  asEffect() {
    return this.execute()
  }
}
