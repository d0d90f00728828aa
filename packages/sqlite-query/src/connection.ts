// One open SQLite database of this process: its native connection, the statements prepared on it, and the one permit
// that gives it to a single transaction at a time. Everything that runs SQL on a file shares one of these.

import { DatabaseSync, type DatabaseSyncOptions, type SQLInputValue, type StatementSync } from "node:sqlite"
import { Context, Exit, Semaphore } from "effect"
import * as SqlError from "effect/sql/SqlError"
import type { Transaction } from "./open-transaction.ts"

export type Rows<Row> = Exit.Exit<ReadonlyArray<Row>, SqlError.SqlError>

/** Texts with changing lists of parameters could otherwise fill the memory with statements used once. */
const MAX_STATEMENTS = 512

/** The engine's code for a text that it cannot compile: bad syntax, an unknown table or column. */
const SQLITE_ERROR = 1

let opened = 0

export class SqliteConnection {
  readonly native: DatabaseSync
  /** Held by an outermost transaction from before its opening statement until after its last one. */
  readonly permit = Semaphore.makeUnsafe(1)
  /** The context entry that names the transaction of this connection in which a task runs. */
  readonly transaction: Context.Service<Transaction, Transaction>
  private readonly statements = new Map<string, StatementSync>()

  constructor(filename: string, options: DatabaseSyncOptions = {}) {
    this.native = new DatabaseSync(filename, options)
    this.transaction = Context.Service<Transaction>(`@zodezidez/sqlite-query/Transaction/${opened++}`)
  }

  /**
   * Runs one statement to its end and gives every row as a record keyed by column name. Integers are numbers, or with
   * `safeIntegers` all of them are bigints.
   */
  records(text: string, params: ReadonlyArray<unknown> = [], safeIntegers = false): Rows<Record<string, unknown>> {
    return this.execute(text, params, false, safeIntegers) as Rows<Record<string, unknown>>
  }

  /** The same with every row as its values in column order, also when two columns share a name. */
  arrays(text: string, params: ReadonlyArray<unknown> = [], safeIntegers = false): Rows<ReadonlyArray<unknown>> {
    return this.execute(text, params, true, safeIntegers) as Rows<ReadonlyArray<unknown>>
  }

  private execute(text: string, params: ReadonlyArray<unknown>, arrays: boolean, safeIntegers: boolean): Rows<unknown> {
    let statement: StatementSync
    try {
      statement = this.prepare(text)
    } catch (cause) {
      // A text that never compiles is a mistake in the code; a busy or broken file may be met by any statement.
      return errorCode(cause) === SQLITE_ERROR ? Exit.die(cause) : Exit.fail(sqlError(cause))
    }
    try {
      // The statement was kept, and the last caller may have wanted it otherwise.
      statement.setReturnArrays(arrays)
      statement.setReadBigInts(safeIntegers)
      return Exit.succeed(statement.all(...(params as Array<SQLInputValue>)))
    } catch (cause) {
      return Exit.fail(sqlError(cause))
    }
  }

  /**
   * A statement is prepared once and kept. Its rows are read whole before anything else runs, so it is never still in
   * use when it is asked for again, and the engine compiles it anew by itself when the schema has changed.
   */
  private prepare(text: string): StatementSync {
    const known = this.statements.get(text)
    if (known !== undefined) return known
    const statement = this.native.prepare(text)
    if (this.statements.size >= MAX_STATEMENTS) {
      // The oldest goes. One that is in constant use is prepared again and then is the youngest.
      for (const oldest of this.statements.keys()) {
        this.statements.delete(oldest)
        break
      }
    }
    this.statements.set(text, statement)
    return statement
  }

  close(): void {
    this.statements.clear()
    this.native.close()
  }
}

const errorCode = (cause: unknown) => (cause as { readonly errcode?: number } | undefined)?.errcode

const engineMessage = (cause: unknown) => (cause instanceof Error ? cause.message : "Failed to execute statement")

/** The engine's failure in its own words and with its kind: a violated constraint, a locked file, and so on. */
export const sqlError = (cause: unknown, message = engineMessage(cause), operation = "execute") => {
  const code = errorCode(cause)
  // The classifier reads `errno`, where other bindings put the code.
  if (code !== undefined) Object.assign(cause as object, { errno: code })
  return new SqlError.SqlError({ reason: SqlError.classifySqliteError(cause, { message, operation }) })
}
