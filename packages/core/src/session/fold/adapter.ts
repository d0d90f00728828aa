// Where the fold finds and keeps a session's messages: in the database, or in a list.
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import type { QueryError } from "@zodezidez/sqlite-query/errors"
import { and, desc, eq, sql } from "drizzle-orm"
import { Effect } from "effect"
import { preparedOnce } from "../../database/prepared.ts"
import { SessionMessageTable as Table } from "../sql.ts"
import type { Assistant, Message, Shell } from "./stored.ts"

/**
 * Gives the fold one way to find and replace a session's messages, with two implementations: a
 * caller's array and the message table. An update takes the whole new message, which stands in for
 * the old one; updating one that is not there changes nothing. Both implementations apply the same
 * test for an open assistant message. The list has no failures of its own, while the database
 * passes on its query errors.
 */
export interface Adapter<E = never> {
  /** The latest assistant message, unless it is completed. */
  readonly getCurrentAssistant: () => Effect.Effect<Assistant | undefined, E>
  readonly getAssistant: (id: string) => Effect.Effect<Assistant | undefined, E>
  /** The latest one of the call, completed or not. */
  readonly getCurrentShell: (callID: string) => Effect.Effect<Shell | undefined, E>
  readonly updateAssistant: (message: Assistant) => Effect.Effect<unknown, E>
  readonly updateShell: (message: Shell) => Effect.Effect<unknown, E>
  readonly appendMessage: (message: Message) => Effect.Effect<unknown, E>
}

/**
 * Only the message handed in is tested. When the latest is completed the answer is undefined, even
 * if an older one is still open. A missing message passes the test and stays undefined.
 */
const ifOpen = (message: Assistant | undefined) => (message?.time.completed === undefined ? message : undefined)

/** Changes the caller's list in place. */
export const memory = ({ messages }: { readonly messages: Array<Message> }): Adapter => {
  const assistant = (id?: string) =>
    messages.findLast((it): it is Assistant => it.type === "assistant" && (id === undefined || it.id === id))
  const shell = (callID: string) => messages.findLast((it): it is Shell => it.type === "shell" && it.callID === callID)
  // `lastIndexOf` compares by identity, so `old` must be the very object found in the list, not a
  // copy.
  const replace = (old: Message | undefined, message: Message) => {
    if (old) messages[messages.lastIndexOf(old)] = message
  }
  return {
    getCurrentAssistant: () => Effect.sync(() => ifOpen(assistant())),
    getAssistant: (id) => Effect.sync(() => assistant(id)),
    getCurrentShell: (callID) => Effect.sync(() => shell(callID)),
    updateAssistant: (message) => Effect.sync(() => replace(assistant(message.id), message)),
    // The old shell is looked up by its call, so the one replaced is the one that
    // `getCurrentShell` gives.
    updateShell: (message) => Effect.sync(() => replace(shell(message.callID), message)),
    appendMessage: (message) => Effect.sync(() => messages.push(message)),
  }
}

/**
 * Ids, session and data are placeholders filled in at each run, so the same prepared statements
 * serve different sessions.
 */
const statements = preparedOnce((db) => {
  const [id, session, type] = [sql.placeholder("id"), sql.placeholder("session"), sql.placeholder("type")]
  const [seq, time, data] = [sql.placeholder("seq"), sql.placeholder("time"), sql.placeholder("data")]
  const select = () => db.select({ id: Table.id, type: Table.type, data: Table.data }).from(Table)
  // The parameter hides the placeholder of the same name, which only `append` uses; here the type
  // is fixed when the statement is prepared.
  const ofType = (type: Message["type"]) => and(eq(Table.session_id, session), eq(Table.type, type))
  return {
    latestAssistant: select().where(ofType("assistant")).orderBy(desc(Table.seq)).limit(1).prepare(),
    assistant: select()
      .where(and(eq(Table.id, id), ofType("assistant")))
      .prepare(),
    shells: select().where(ofType("shell")).orderBy(desc(Table.seq)).prepare(),
    update: db
      .update(Table)
      .set({ data: sql`${data}` })
      .where(and(eq(Table.id, id), eq(Table.session_id, session)))
      .prepare(),
    append: db.insert(Table).values({ id, session_id: session, type, seq, time_created: time, data }).prepare(),
  }
})

type Row = Pick<typeof Table.$inferSelect, "id" | "type" | "data">

/**
 * The id and type come from their columns and are laid over the data last, so they win. The cast
 * checks nothing: the data is taken as stored, without decoding.
 */
const fromRow = <M extends Message>(row: Row | undefined) => row && ({ ...row.data, id: row.id, type: row.type } as M)

/** For one event of a session: a message that it appends gets its number. */
export const database = (db: EffectSQLiteDatabase, session: string, seq: number): Adapter<QueryError> => {
  const { latestAssistant, assistant, shells, update, append } = statements(db)
  // Id and type are left out of the data because they have columns. The update sets its column
  // through a raw `sql` expression, so the JSON text is made here, whereas `append` hands over the
  // object.
  const replace = ({ id, type: _, ...data }: Message) => update.run({ id, session, data: JSON.stringify(data) })
  return {
    getCurrentAssistant: () => Effect.map(latestAssistant.get({ session }), (row) => ifOpen(fromRow<Assistant>(row))),
    getAssistant: (id) => Effect.map(assistant.get({ id, session }), fromRow<Assistant>),
    // The call's id lies inside the data, not in a column, so the session's shells are read newest
    // first and the first match is the latest.
    getCurrentShell: (callID) =>
      Effect.map(shells.all({ session }), (rows) => rows.map(fromRow<Shell>).find((it) => it?.callID === callID)),
    updateAssistant: replace,
    updateShell: replace,
    // The creation time goes into its own column and also remains in the data, from which
    // `fromRow` restores it.
    appendMessage: ({ id, type, ...data }) => append.run({ id, session, type, seq, time: data.time.created, data }),
  }
}
