// Which files a step's tools did not find as its first snapshot has them, because the user has saved them since. A revert must
// bring back what the tool found, so there is a new snapshot before it writes such a file.
import { Effect, Semaphore } from "effect"
import type * as Snapshot from "../../snapshot.ts"
import { isTouchedSince } from "../../util/touched.ts"

/** A snapshot, and when its taking began: it holds whatever was saved before then. */
export interface Taken {
  readonly snapshot: string | undefined
  readonly time: number
}

export const take = (snapshots: Snapshot.Interface): Effect.Effect<Taken> =>
  Effect.suspend(() => {
    const time = Date.now()
    return Effect.map(snapshots.capture(), (snapshot) => ({ snapshot, time }))
  })

export const make = (snapshots: Snapshot.Interface, first: Effect.Effect<Taken>) => {
  /** By the files' real paths. */
  const found = new Map<string, string | undefined>()
  // The tools of a step run side by side.
  const lock = Semaphore.makeUnsafe(1)
  let latest: Taken | undefined

  return {
    willWrite: Effect.fnUntraced(function* (path: string) {
      if (found.has(path)) return
      const opening = yield* first
      latest ??= opening
      const { time } = latest
      if (opening.snapshot && (yield* Effect.promise(() => isTouchedSince([path], time))))
        latest = yield* take(snapshots)
      found.set(path, latest === opening ? undefined : latest.snapshot)
    }, lock.withPermit),

    /** The snapshot that has a file as it was found, unless that is the first one. */
    snapshotOf: (path: string) => found.get(path),
  }
}
