// Pages of sessions and of messages. A page begins next to a row that the caller has seen, never at an offset, and comes in
// the requested order whichever way it was reached.
import type { ProjectID } from "@zodezidez/schema/project-id"
import type { ListAnchor } from "@zodezidez/schema/session"
import type * as SessionMessage from "@zodezidez/schema/session-message"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, asc, desc, eq, gt, like, lt, or } from "drizzle-orm"
import { Effect } from "effect"
import * as SessionHistory from "./history.ts"
import type { ID } from "./schema.ts"
import { SessionMessageTable, SessionTable } from "./sql.ts"
import { fromRow } from "./store.ts"

type Direction = ListAnchor["direction"]

interface Page {
  /** All rows unless given. */
  readonly limit?: number | undefined
  /** The newest first unless given. */
  readonly order?: "asc" | "desc" | undefined
}

export interface ListInput extends Page {
  readonly directory?: string | undefined
  readonly project?: ProjectID | undefined
  readonly workspaceID?: WorkspaceID | undefined
  /** Part of the title; "%" and "_" are wildcards. */
  readonly search?: string | undefined
  /**
   * The row next to which the page begins, given by its time and id; the row itself is left out.
   */
  readonly anchor?: ListAnchor | undefined
}

export interface MessagesInput extends Page {
  readonly sessionID: ID
  readonly cursor?: { readonly id: SessionMessage.ID; readonly direction: Direction } | undefined
}

/**
 * Reading forwards follows the requested order. Any other direction reads the opposite way, so
 * that a limit keeps the rows nearest the anchor, and then turns them round. With the newest first
 * and a page of 6, 5, 4, going back from 6 with a limit of 2 reads 7, 8 in ascending order and
 * returns 8, 7.
 */
const walk = ({ order = "desc" }: Page, direction: Direction = "next") => ({
  ...((order === "asc") === (direction === "next") ? { sort: asc, beyond: gt } : { sort: desc, beyond: lt }),
  arrange: <A>(rows: ReadonlyArray<A>) => (direction === "next" ? rows : rows.toReversed()),
})

export const sessions = Effect.fnUntraced(function* (db: EffectSQLiteDatabase, input: ListInput) {
  const { directory, project, workspaceID, search, anchor, limit } = input
  const { sort, beyond, arrange } = walk(input, anchor?.direction)
  // Sessions may share a creation time, so the id breaks the tie in both the sort and the anchor's
  // condition. The two must use the same pair of columns, or pages would skip or repeat rows.
  const { id, time_created: time } = SessionTable
  // Conditions that are undefined drop out of `and`. An empty workspaceID or search counts as not
  // given, whereas an empty directory is compared like any other.
  const query = db
    .select()
    .from(SessionTable)
    .where(
      and(
        directory === undefined ? undefined : eq(SessionTable.directory, directory),
        project === undefined ? undefined : eq(SessionTable.project_id, project),
        workspaceID ? eq(SessionTable.workspace_id, workspaceID) : undefined,
        search ? like(SessionTable.title, `%${search}%`) : undefined,
        anchor && or(beyond(time, anchor.time), and(eq(time, anchor.time), beyond(id, anchor.id))),
      ),
    )
    .orderBy(sort(time), sort(id))
  // The limit applies in the database, before the rows are turned round.
  return arrange(yield* (limit === undefined ? query : query.limit(limit)).all()).map(fromRow)
}, Effect.orDie)

/** Empty when the cursor's message is none of the session's. */
export const messages = Effect.fnUntraced(function* (db: EffectSQLiteDatabase, input: MessagesInput) {
  const { sessionID, cursor, limit } = input
  const { sort, beyond, arrange } = walk(input, cursor?.direction)
  // The cursor's id becomes a place in the session's sequence, because messages are ordered by seq
  // and not by id.
  const anchor = cursor && (yield* SessionHistory.position(db, sessionID, cursor.id))
  // Without this check an unknown cursor would look like no cursor and return the first page.
  if (cursor && anchor === undefined) return []
  const where = anchor === undefined ? undefined : beyond(SessionMessageTable.seq, anchor)
  return SessionHistory.messagesOf(arrange(yield* SessionHistory.select(db, sessionID, where, sort, limit)))
})
