// What the durable events of the second generation write inside their commits: the session's messages, its inbox, and the
// columns of its row that these events own.
import * as SessionEvent from "@zodezidez/schema/session-event"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, eq, gt, or } from "drizzle-orm"
import { DateTime, Effect } from "effect"
import type * as Event from "../event.ts"
import * as SessionContextEpoch from "./context-epoch.ts"
import * as SessionHistory from "./history.ts"
import * as SessionInput from "./input.ts"
import * as SessionMessageUpdater from "./message-updater.ts"
import { SessionInputTable, SessionMessageTable, SessionTable } from "./sql.ts"

const { Shell, Step, Text, Tool, Reasoning, RevertEvent } = SessionEvent

/**
 * Events whose one effect is on the messages. Those that also write the session's row or its inbox
 * are registered one by one below, so an event belongs either here or there.
 */
const foldedOnly = [
  SessionEvent.ContextUpdated,
  SessionEvent.Synthetic,
  Shell.Started,
  Shell.Ended,
  Step.Started,
  Step.Ended,
  Step.Failed,
  Text.Started,
  Text.Ended,
  Tool.Input.Started,
  Tool.Input.Ended,
  Tool.Called,
  Tool.Progress,
  Tool.Success,
  Tool.Failed,
  Reasoning.Started,
  Reasoning.Ended,
  SessionEvent.Compaction.Ended,
]

/**
 * An event along with its place in the log, which becomes the seq that the adapter gets.
 */
type Committed = SessionEvent.All & { readonly durable: { readonly seq: number } }

/**
 * Takes the data of both Prompted and PromptAdmitted, so the two must keep these fields in common.
 */
const entryOf = ({ messageID, sessionID, prompt, delivery, timestamp }: typeof SessionEvent.Prompted.data.Type) => ({
  id: messageID,
  sessionID,
  prompt,
  delivery,
  timeCreated: timestamp,
})

export const register = Effect.fnUntraced(function* (db: EffectSQLiteDatabase, events: Event.Interface) {
  // The adapter is made anew for each event, since it is bound to one session and one seq.
  const fold = (event: Committed) =>
    SessionMessageUpdater.update(SessionMessageUpdater.database(db, event.data.sessionID, event.durable.seq), event)

  // Any change made here also moves time_updated, to the time of the event, so a replay writes the
  // same value.
  const set = ({ data }: Committed, columns: Partial<typeof SessionTable.$inferInsert>) =>
    db
      .update(SessionTable)
      .set({ ...columns, time_updated: DateTime.toEpochMillis(data.timestamp) })
      .where(eq(SessionTable.id, data.sessionID))
      .run()

  yield* events.project(SessionEvent.Moved, (event) => {
    const { sessionID, location, subdirectory: path } = event.data
    // Drizzle leaves out columns that are undefined, so only null clears the workspace of a
    // session that moved out of one.
    const columns = { directory: location.directory, path, workspace_id: location.workspaceID ?? null }
    return Effect.andThen(set(event, columns), SessionContextEpoch.reset(db, sessionID))
  })
  yield* events.project(SessionEvent.AgentSwitched, (event) =>
    Effect.andThen(set(event, { agent: event.data.agent }), fold(event)),
  )
  yield* events.project(SessionEvent.ModelSwitched, (event) =>
    Effect.andThen(set(event, { model: event.data.model }), fold(event)),
  )
  // The inbox entry is marked as promoted and the user's message is appended in the same
  // projection, both under this event's seq.
  yield* events.project(SessionEvent.Prompted, (event) => {
    const promotion = { ...entryOf(event.data), promotedSeq: event.durable.seq }
    return Effect.andThen(SessionInput.projectPrompted(db, promotion), fold(event))
  })
  // Admission writes to the inbox alone; the message appears once the prompt is promoted.
  yield* events.project(SessionEvent.PromptAdmitted, ({ data, durable }) =>
    SessionInput.projectAdmitted(db, { ...entryOf(data), admittedSeq: durable.seq }),
  )
  for (const definition of foldedOnly) yield* events.project(definition, fold)

  yield* events.project(RevertEvent.Staged, (event) => set(event, { revert: event.data.revert }))
  yield* events.project(RevertEvent.Cleared, (event) => set(event, { revert: null }))
  yield* events.project(
    RevertEvent.Committed,
    Effect.fnUntraced(function* (event) {
      const { sessionID, messageID } = event.data
      // The boundary has to be found before anything is deleted. If it isn't there, dying here
      // comes ahead of the first delete.
      const boundary = yield* SessionHistory.position(db, sessionID, messageID)
      if (boundary === undefined) return yield* Effect.die(new Error(`Revert boundary message not found: ${messageID}`))
      const [messages, inbox] = [SessionMessageTable, SessionInputTable]
      // The boundary message itself stays: with a boundary of 12, messages from seq 13 on go.
      yield* db.delete(messages).where(and(eq(messages.session_id, sessionID), gt(messages.seq, boundary)))
      // An entry admitted at 10 and promoted at 14 goes too when the boundary is 12, as its
      // message has just been deleted. Where promoted_seq is null its comparison can't be true, so
      // admitted_seq decides alone.
      const later = or(gt(inbox.admitted_seq, boundary), gt(inbox.promoted_seq, boundary))
      yield* db.delete(inbox).where(and(eq(inbox.session_id, sessionID), later))
      yield* set(event, { revert: null })
      // The epoch was built on a history that has now been cut.
      yield* SessionContextEpoch.reset(db, sessionID)
    }),
  )
})
