// A statement written as SQL, run as a task. Its rows are what the database gives: nothing is decoded.
import type { Query, SQL } from "drizzle-orm"
import { type Effect, Effectable } from "effect"
import type { QueryError } from "./errors.ts"
import type { EffectSQLiteSession } from "./session.ts"

export type Action = "run" | "all" | "get" | "values"

/**
 * Building one runs nothing. Used as an effect, it goes through `asEffect` to `execute`.
 */
export class SQLiteEffectRaw<Result> extends Effectable.Class<Result, QueryError> {
  private readonly session: EffectSQLiteSession
  private readonly statement: SQL
  private readonly action: Action

  constructor(session: EffectSQLiteSession, statement: SQL, action: Action) {
    super()
    this.session = session
    this.statement = statement
    this.action = action
  }

  getSQL(): SQL {
    return this.statement
  }

  getQuery(): Query & { readonly method: Action } {
    // Prepares the statement only to read its text and parameters; the database is not asked.
    return { ...this.session.prepareQuery(this.statement).getQuery(), method: this.action }
  }

  execute(): Effect.Effect<Result, QueryError> {
    // The action is also the name of the prepared query's method, so it decides the shape of the
    // result. Each call prepares the statement anew.
    return this.session.prepareQuery(this.statement)[this.action]() as Effect.Effect<Result, QueryError>
  }

  override asEffect() {
    return this.execute()
  }
}
