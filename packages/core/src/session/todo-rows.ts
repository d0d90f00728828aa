// A session's todo list as rows. Both generations keep it here, and so see the same list.
import type { SessionID } from "@zodezidez/schema/session-id"
import type { Todo } from "@zodezidez/schema/session-todo"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { asc, eq } from "drizzle-orm"
import { Effect } from "effect"
import { TodoTable } from "./sql.ts"

/**
 * One transaction, so that a failed insert leaves the old list in place and nobody reads a
 * half-replaced one.
 */
export const replace = (db: EffectSQLiteDatabase, sessionID: SessionID, todos: ReadonlyArray<Todo>) =>
  db.transaction((tx) =>
    Effect.gen(function* () {
      const rows = todos.map((todo, position) => ({ session_id: sessionID, ...todo, position }))
      yield* tx.delete(TodoTable).where(eq(TodoTable.session_id, sessionID))
      // Drizzle refuses an insert without values; an empty list just clears the rows.
      if (rows.length > 0) yield* tx.insert(TodoTable).values(rows)
    }),
  )

export const read = (db: EffectSQLiteDatabase, sessionID: SessionID) =>
  db
    .select({ content: TodoTable.content, status: TodoTable.status, priority: TodoTable.priority })
    .from(TodoTable)
    .where(eq(TodoTable.session_id, sessionID))
    .orderBy(asc(TodoTable.position))
