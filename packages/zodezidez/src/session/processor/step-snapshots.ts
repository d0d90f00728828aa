// The snapshots of one step, and the patches by which a revert takes its changes back. A revert must bring a file back as
// the step's tool found it, so a snapshot that the file has changed since is followed by a new one before the tool writes.
import { isTouchedSince } from "@zodezidez/core/util/touched"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { PartID } from "@zodezidez/schema/v1/session"
import { Effect, Fiber, type Scope, Semaphore } from "effect"
import type * as Snapshot from "../../snapshot/index.ts"
import type * as Session from "../session.ts"
import * as OwnChanges from "./own-changes.ts"

interface Services {
  readonly session: Session.Interface
  readonly snapshots: Snapshot.Interface
  readonly scope: Scope.Scope
}

/** A snapshot, and when its taking began: it holds whatever was saved before then. */
export interface Taken {
  readonly snapshot: string
  readonly time: number
}

/** The files that a revert brings back from one snapshot. */
interface Stage {
  from: Taken | undefined
  readonly own: ReturnType<typeof OwnChanges.make>
}

/** For so long the snapshot with which a step has ended may open the next one. */
const CLOSING_LIFETIME = 2000

/** `closing` is the snapshot with which the step before has ended. */
export const make = (
  { session, snapshots, scope }: Services,
  { id: messageID, sessionID }: Pick<SessionV1.Assistant, "id" | "sessionID">,
  closing: Taken | undefined,
) => {
  const ids = () => ({ id: PartID.ascending(), sessionID, messageID })
  const first: Stage = { from: undefined, own: OwnChanges.make() }
  const stages = [first]
  // The tools of a step run side by side.
  const announcing = Semaphore.makeUnsafe(1)

  let latest = closing
  let startPart: SessionV1.StepStartPart | undefined
  let taking: Fiber.Fiber<void> | undefined

  const track = Effect.gen(function* () {
    const time = Date.now()
    const snapshot = yield* snapshots.track()
    latest = snapshot ? { snapshot, time } : undefined
    return latest
  })

  const openWith = Effect.fnUntraced(function* (taken: Taken | undefined) {
    if (!taken) return
    first.from = taken
    if (startPart) yield* session.updatePart({ ...startPart, snapshot: taken.snapshot })
  })

  const opened = Effect.suspend(() => (taking ? Fiber.join(taking) : Effect.void))

  /** Those of the files that no stage before this one brings back. */
  const unclaimed = Effect.fnUntraced(function* (files: ReadonlyArray<string>, before = stages.length) {
    const claimed = yield* Effect.forEach(stages.slice(0, before), ({ own }) => own.among(files))
    const known = new Set(claimed.flat())
    return files.filter((file) => !known.has(file))
  })

  /** A command may change any file, so it gets a snapshot of the step's own in place of an inherited one. */
  const isOutdated = Effect.fnUntraced(function* ({ from, own }: Stage, reach: OwnChanges.Reach) {
    if (!from || own.reachesAny()) return false
    if (reach === "any") return from === closing
    const paths = yield* unclaimed(reach)
    return yield* Effect.promise(() => isTouchedSince(paths, from.time))
  })

  return {
    /** Stores the step's start. Nothing changes files before a tool runs, so the first words don't wait for a snapshot. */
    start: Effect.gen(function* () {
      yield* opened
      if (latest && Date.now() - latest.time < CLOSING_LIFETIME) first.from ??= latest
      const known = first.from && { snapshot: first.from.snapshot }
      startPart = yield* session.updatePart({ ...ids(), type: "step-start" as const, ...known })
      if (!known) taking = yield* Effect.forkIn(Effect.flatMap(track, openWith), scope)
    }),

    /** Waits for the snapshot with which the step opens. */
    opened,

    willChange: Effect.fnUntraced(function* (reach: OwnChanges.Reach) {
      const taken = (yield* isOutdated(stages.at(-1)!, reach)) ? yield* track : undefined
      if (first.own.isEmpty()) yield* openWith(taken)
      else if (taken) stages.push({ from: taken, own: OwnChanges.make() })
      latest = undefined
      yield* stages.at(-1)!.own.add(reach)
    }, announcing.withPermit),

    /** The snapshot with which the step ends. One that has changed no file ends where it began. */
    finish: Effect.gen(function* () {
      yield* opened
      return (first.own.isEmpty() ? first.from : yield* track)?.snapshot
    }),

    /** Records which files the step has changed, up to a snapshot or to this moment. */
    storePatches: Effect.fnUntraced(function* (until?: string) {
      for (const [index, stage] of stages.entries()) {
        const { from, own } = stage
        stage.from = undefined
        if (!from || from.snapshot === until || own.isEmpty()) continue
        const { hash, files: changed } = yield* snapshots.patch(from.snapshot, until)
        const files = yield* unclaimed(yield* own.among(changed), index)
        if (files.length > 0) yield* session.updatePart({ ...ids(), type: "patch", hash, files })
      }
    }),

    /** Nothing when the step has changed files since its last snapshot. */
    closing: () => latest,
  }
}
