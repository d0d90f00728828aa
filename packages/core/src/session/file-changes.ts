// What the tools of a session's steps change in the project's files, as the events of the session tell it.
import { join, relative, sep } from "node:path"
import { RelativePath } from "@zodezidez/schema/base"
import { Tool } from "@zodezidez/schema/session-event"
import type { FileChange } from "@zodezidez/schema/session-message"
import { and, eq, sql } from "drizzle-orm"
import { DateTime, Effect } from "effect"
import * as Database from "../database.ts"
import * as Event from "../event.ts"
import * as StepChanges from "../snapshot/step-changes.ts"
import * as Snapshot from "../snapshot.ts"
import { resolve } from "../util/path.ts"
import * as SessionHistory from "./history.ts"
import type { Emit } from "./runner/step-events.ts"
import type { ID } from "./schema.ts"
import { SessionMessageTable as Table } from "./sql.ts"

/** Snapshots of the checkout at `root`, with absolute paths. */
const statesOf = (snapshots: Snapshot.Interface, root: string): StepChanges.Snapshots => ({
  track: snapshots.capture(),
  compare: (from, to) =>
    snapshots.files({ from, to }).pipe(
      Effect.map((files) => files.map((file) => join(root, file))),
      Effect.catch((error) => Effect.as(Effect.logWarning("failed to list the files of a step", { error }), [])),
    ),
})

const rootOf = (snapshots: Snapshot.Interface) => Effect.map(snapshots.root(), resolve)

const toRelative = (root: string, files: ReadonlyArray<string>) =>
  // Where "/" separates, a backslash is part of a name.
  files.map((file) => RelativePath.make(relative(root, file).split(sep).join("/")))

/** The fields of the event that tells a change. Nothing else is known of the call's output yet. */
const progress = (change: FileChange) => ({ callID: change.callID, structured: {}, content: [], change })

export const take = (snapshots: Snapshot.Interface) => StepChanges.take({ track: snapshots.capture() })

/** Follows the tools of one step, whose events `publisher` publishes. */
export const make = Effect.fnUntraced(function* (
  snapshots: Snapshot.Interface,
  opening: Effect.Effect<StepChanges.Taken | undefined>,
  emit: Emit,
) {
  const root = yield* rootOf(snapshots)
  const changed = new Set<RelativePath>()
  const { reportsOf, finish } = StepChanges.make({
    snapshots: statesOf(snapshots, root),
    opening,
    store: ({ snapshot, until, files, open }, { callID, index }) => {
      const paths = toRelative(root, files)
      if (!open) for (const path of paths) changed.add(path)
      return emit(Tool.Progress, progress({ callID, index, root, snapshot, until, files: paths, open }))
    },
  })
  return {
    reportsOf,
    /** Gives the project's files after the step, and those that it has changed. */
    finish: Effect.map(finish, (end) => (end ? { snapshot: end.snapshot, files: [...changed] } : {})),
  }
})

export type Following = Effect.Success<ReturnType<typeof make>>

/** Completes what a killed server has left open in a session at which nobody is at work. */
export const settle = Effect.fn("SessionFileChanges.settle")(function* (sessionID: ID) {
  const { db } = yield* Database.Service
  const events = yield* Event.Service
  const snapshots = yield* Snapshot.Service
  const mentions = and(eq(Table.type, "assistant"), sql`instr(${Table.data}, '"open"')`)
  for (const { message } of yield* Effect.orDie(SessionHistory.select(db, sessionID, mentions))) {
    if (message.type !== "assistant") continue
    for (const change of message.snapshot?.changes ?? []) {
      const { root, open } = change
      // What lies in another checkout can be told only there.
      if (!open || root !== (yield* rootOf(snapshots))) continue
      const found = { ...change, files: change.files.map((file) => join(root, file)) }
      const settled = yield* StepChanges.settle(found, statesOf(snapshots, root))
      if (!settled) continue
      const [files, kept] = [toRelative(root, settled.files), toRelative(root, settled.kept)]
      yield* events.publish(Tool.Progress, {
        ...{ sessionID, assistantMessageID: message.id, timestamp: yield* DateTime.now },
        ...progress({ ...change, open: undefined, files, kept }),
      })
    }
  }
})
