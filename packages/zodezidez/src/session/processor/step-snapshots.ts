// The snapshots of one step, and the patches by which a revert takes back what its tools have changed.
import * as StepChanges from "@zodezidez/core/snapshot/step-changes"
import * as EndNote from "@zodezidez/core/util/end-note"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { PartID } from "@zodezidez/schema/v1/session"
import { Effect, Fiber, type Scope } from "effect"
import type * as Snapshot from "../../snapshot/index.ts"
import type * as Session from "../session.ts"

interface Services {
  readonly session: Session.Interface
  readonly snapshots: Snapshot.Interface
  readonly scope: Scope.Scope
}

export const statesOf = (snapshots: Snapshot.Interface): StepChanges.Snapshots => ({
  track: snapshots.track(),
  compare: (from, to) => Effect.map(snapshots.patch(from, to), ({ files }) => files),
})

/** For so long the snapshot with which a step has ended may open the next one. */
const CLOSING_LIFETIME = 2000

/** Only a command changes more files than that. */
const MAX_LISTED = 1000

/** As the start of the step tells it: a long list is written once, as a patch. Until then two snapshots tell the files. */
const brief = (change: StepChanges.Change): StepChanges.Change =>
  change.files.length > MAX_LISTED ? { ...change, files: [], open: { any: true, server: EndNote.ownName() } } : change

/** `closing` is the snapshot with which the step before has ended. */
export const make = (
  { session, snapshots, scope }: Services,
  { id: messageID, sessionID }: Pick<SessionV1.Assistant, "id" | "sessionID">,
  closing: StepChanges.Taken | undefined,
) => {
  const ids = () => ({ id: PartID.ascending(), sessionID, messageID })
  const states = statesOf(snapshots)

  let first = closing
  let startPart: SessionV1.StepStartPart | undefined
  let taking: Fiber.Fiber<void> | undefined
  /** By their numbers. */
  const changes = new Map<number, StepChanges.Change>()
  /** From then on, only `storePatches` writes: the session may have moved to another server. */
  let isOver = false

  const inOrder = () => [...changes].sort(([a], [b]) => a - b).map(([, change]) => change)

  const updateStart = Effect.fnUntraced(function* (fields: Partial<SessionV1.StepStartPart>) {
    if (startPart) startPart = yield* session.updatePart({ ...startPart, ...fields })
  })

  const opened = Effect.suspend(() => (taking ? Fiber.join(taking) : Effect.void))

  const {
    reportsOf,
    finish,
    isUnrecorded,
    closing: current,
  } = StepChanges.make({
    snapshots: states,
    opening: Effect.map(opened, () => first),
    store: Effect.fnUntraced(function* (change, { index }) {
      // A tool that comes to act only now has been told to stop, and nothing would take back what it does.
      if (isOver && change.open) return yield* Effect.interrupt
      // What the user saved before the first tool acted is no part of the step.
      const from = changes.size === 0 ? { snapshot: change.snapshot } : {}
      changes.set(index, change)
      if (!isOver) yield* updateStart({ ...from, changes: inOrder().map(brief) })
    }),
  })

  return {
    /** Stores the step's start. Nothing changes files before a tool runs, so the first words don't wait for a snapshot. */
    start: Effect.gen(function* () {
      yield* opened
      isOver = false
      if (first && Date.now() - first.time >= CLOSING_LIFETIME) first = undefined
      const known = first && { snapshot: first.snapshot }
      startPart = yield* session.updatePart({ ...ids(), type: "step-start" as const, ...known })
      if (known) return
      const take = Effect.gen(function* () {
        first = yield* StepChanges.take(states)
        if (first && !isOver) yield* updateStart({ snapshot: first.snapshot })
      })
      taking = yield* Effect.forkIn(take, scope)
    }),

    /** Waits for the snapshot with which the step opens. */
    opened,

    /** Where the tools tell what they change. */
    reportsOf,

    /** Gives the snapshot with which the step ends; none where it holds unknown changes, by which a revert can tell them. */
    finish: Effect.gen(function* () {
      yield* opened
      isOver = true
      const end = yield* finish
      return isUnrecorded() ? undefined : end?.snapshot
    }),

    /** Stores as patches what the tools have changed, also in a step that was cut short. */
    storePatches: Effect.gen(function* () {
      isOver = true
      if (changes.size === 0) return
      yield* finish
      const all = inOrder()
      changes.clear()
      for (const { snapshot: hash, until, files, open } of all) {
        if (!open && files.length > 0) yield* session.updatePart({ ...ids(), type: "patch", hash, until, files })
        yield* Effect.yieldNow
      }
      const left = all.filter(({ open }) => open)
      yield* updateStart({ changes: left.length > 0 ? left : undefined })
    }),

    /** Nothing when the step has changed files since its last snapshot. */
    closing: current,
  }
}
