// Takes a session back to one of its messages. Staging puts the files back and can be moved or cleared; only the commit
// deletes the later messages.
import type { RelativePath } from "@zodezidez/schema/base"
import type * as Revert from "@zodezidez/schema/revert"
import { RevertEvent } from "@zodezidez/schema/session-event"
import type * as SessionMessage from "@zodezidez/schema/session-message"
import { and, eq, gt } from "drizzle-orm"
import { DateTime, Effect } from "effect"
import * as Database from "../database.ts"
import * as Event from "../event.ts"
import * as BegunRevert from "../snapshot/begun-revert.ts"
import * as RevertPlan from "../snapshot/revert-plan.ts"
import * as Snapshot from "../snapshot.ts"
import { resolve } from "../util/path.ts"
import { MessageNotFoundError } from "./errors.ts"
import * as FileChanges from "./file-changes.ts"
import * as SessionHistory from "./history.ts"
import type { ID, Info } from "./schema.ts"
import { SessionMessageTable as Table } from "./sql.ts"

const none: Snapshot.Plan = new Map()

const failed = <A, R>(task: Effect.Effect<A, { readonly message: string }, R>) =>
  Effect.mapError(task, (cause) => new Snapshot.SnapshotError({ operation: "restore", message: cause.message, cause }))

/**
 * Each file that a step after the boundary changed, as the first such step found it. What the session changed in another
 * checkout before it moved is not in this one.
 */
export const plan = Effect.fn("SessionRevert.plan")(function* (input: {
  readonly sessionID: ID
  readonly messageID: SessionMessage.ID
}) {
  const { db } = yield* Database.Service
  const boundary = yield* SessionHistory.position(db, input.sessionID, input.messageID)
  if (boundary === undefined) return yield* new MessageNotFoundError(input)
  const later = and(eq(Table.type, "assistant"), gt(Table.seq, boundary))
  const snapshots = yield* Snapshot.Service
  const here = resolve(yield* snapshots.root())
  const steps = yield* Effect.orDie(SessionHistory.select(db, input.sessionID, later))
  return yield* RevertPlan.undoing(
    steps.flatMap(({ message }): ReadonlyArray<RevertPlan.Change<RelativePath>> => {
      const { start, end, files = [], changes } = (message.type === "assistant" && message.snapshot) || {}
      return changes
        ? changes.filter(({ root }) => root === here)
        : start
          ? [{ snapshot: start, until: end, files }]
          : []
    }),
    snapshots.same,
  )
})

/** What a staged revert has taken back: it left some files alone. */
const standing = Effect.fnUntraced(function* ({ id: sessionID, revert }: Info) {
  if (!revert?.files?.length) return none
  const paths = new Set(revert.files.map(({ path }) => path))
  const planned = yield* plan({ sessionID, messageID: revert.messageID })
  return new Map([...planned].filter(([path]) => paths.has(path)))
})

/** A file that the project has begun to ignore is in no new snapshot, so `clear` could not bring its content back. */
const withoutIgnored = Effect.fnUntraced(function* (files: Snapshot.Plan) {
  if (files.size === 0) return files
  const ignored = yield* (yield* Snapshot.Service).ignored([...files.keys()])
  return new Map([...files].filter(([path]) => !ignored.has(path)))
})

/** Takes back what was cut short, as by a killed server, before the session's record told of it. */
const undoBegun = Effect.fnUntraced(function* ({ id, revert }: Info) {
  const snapshots = yield* Snapshot.Service
  yield* BegunRevert.takeBack<RelativePath, Snapshot.SnapshotError, never>(id, revert, {
    root: yield* snapshots.root(),
    track: snapshots.capture(),
    same: snapshots.same,
    restore: (files) => snapshots.restore({ files }),
  })
}, failed)

/** Changes files and then the session's record, or neither. `before` has them as they are, where that could be recorded. */
const changeFiles = Effect.fnUntraced(function* <A, E, R>(
  session: Info,
  { before, files }: { readonly before: string | undefined; readonly files: Snapshot.Plan },
  record: Effect.Effect<A, E, R>,
) {
  const { id, revert } = session
  yield* failed(BegunRevert.begin(id, revert, { snapshot: before, plan: files }))
  yield* Effect.tapError((yield* Snapshot.Service).restore({ files }), () => BegunRevert.end(id))
  const putBack = Effect.catch(undoBegun(session), (error) =>
    Effect.logError("failed to put files back after a failed revert", { sessionID: id, error }),
  )
  const result = yield* Effect.onError(record, () => putBack)
  yield* BegunRevert.end(id)
  return result
})

export interface StageInput {
  readonly session: Info
  readonly messageID: SessionMessage.ID
  /** False leaves the files as they were before any staging. */
  readonly files?: boolean | undefined
}

export const stage = Effect.fn("SessionRevert.stage")(function* ({ session, messageID, files = true }: StageInput) {
  const snapshots = yield* Snapshot.Service
  const events = yield* Event.Service
  yield* undoBegun(session)
  yield* FileChanges.settle(session.id)
  const planned = yield* plan({ sessionID: session.id, messageID })
  const reverted = files ? yield* withoutIgnored(planned) : none

  const before = yield* snapshots.capture()
  const original = session.revert?.snapshot ?? before
  const restored = RevertPlan.moving(yield* standing(session), reverted, original)
  const record = Effect.gen(function* () {
    const paths = [...reverted.keys()]
    // Without the files' names `clear` could not bring them back, so a diff is made even where nothing can be captured.
    const to = paths.length > 0 ? ((yield* snapshots.capture()) ?? original) : undefined
    const diffs = original && to ? yield* snapshots.diff({ from: original, to, paths }) : []
    const diff = diffs.map(({ patch }) => patch).join("")
    const revert: Revert.State = { messageID, snapshot: original, diff: diff.trim(), files: diffs }
    yield* events.publish(RevertEvent.Staged, { sessionID: session.id, timestamp: yield* DateTime.now, revert })
    return revert
  })
  if (restored.size === 0) return yield* record
  if (!before) {
    const message = "The current files could not be recorded, so the revert could not be undone"
    return yield* new Snapshot.SnapshotError({ operation: "capture", message })
  }
  return yield* changeFiles(session, { before, files: restored }, record)
}, Effect.uninterruptible)

export const clear = Effect.fn("SessionRevert.clear")(function* (session: Info) {
  yield* undoBegun(session)
  const { id: sessionID, revert } = session
  if (!revert) return
  const { snapshot, files = [] } = revert
  const events = yield* Event.Service
  const record = Effect.flatMap(DateTime.now, (timestamp) =>
    events.publish(RevertEvent.Cleared, { sessionID, timestamp }),
  )
  if (!snapshot || files.length === 0) return yield* record
  const before = yield* (yield* Snapshot.Service).capture()
  const original = new Map(files.map(({ path }) => [path, snapshot]))
  yield* changeFiles(session, { before, files: original }, record)
}, Effect.uninterruptible)

export const commit = Effect.fn("SessionRevert.commit")(function* ({
  id: sessionID,
  revert,
}: Pick<Info, "id" | "revert">) {
  // New work may build on what a revert has left that was cut short.
  yield* BegunRevert.end(sessionID)
  if (!revert) return
  const data = { sessionID, timestamp: yield* DateTime.now, messageID: revert.messageID }
  yield* (yield* Event.Service).publish(RevertEvent.Committed, data)
})
