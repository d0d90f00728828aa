// Which files a revert puts back, and from which snapshots. A path may be written in any way, as long as it is always the
// same.
import { Effect } from "effect"

export interface Change<Path> {
  readonly snapshot: string
  /** Has the files as the change left them. Older records don't say. */
  readonly until?: string | undefined
  readonly files: ReadonlyArray<Path>
  readonly kept?: ReadonlyArray<Path> | undefined
}

/** For each file the snapshot that has the wanted version of it. */
export type Plan<Path extends string = string> = ReadonlyMap<Path, string>

/** Those of the files that are the same in two snapshots. What can't be told is none. */
export type Same<Path, R = never> = (
  from: string,
  to: string,
  files: ReadonlyArray<Path>,
) => Effect.Effect<ReadonlyArray<Path>, never, R>

/**
 * Takes changes back, given oldest first: each file as the first of them found it. What the user has saved after a change was
 * cut off stays, or is what the next change has found. So does a file of which later changes have left nothing: whatever it
 * holds now is the user's.
 */
export const undoing = Effect.fnUntraced(function* <Path extends string, R = never>(
  changes: Iterable<Change<Path>>,
  same: Same<Path, R>,
) {
  const plan = new Map<Path, string>()
  /** The last states of the files that have changed more than once. A single change always leaves something. */
  const ends = new Map<Path, string | undefined>()
  for (const { snapshot, until, files, kept = [] } of changes) {
    for (const path of files) {
      if (plan.has(path)) ends.set(path, until)
      else plan.set(path, snapshot)
    }
    for (const path of kept) {
      plan.delete(path)
      ends.delete(path)
    }
  }
  const spans = [...ends].flatMap(([path, to]) => (to ? [{ path, from: plan.get(path)!, to }] : []))
  for (const group of Map.groupBy(spans, ({ from, to }) => `${from} ${to}`).values()) {
    const [{ from, to }] = group as [(typeof group)[number]]
    for (const path of yield* same(
      from,
      to,
      group.map((span) => span.path),
    ))
      plan.delete(path)
  }
  return plan as Plan<Path>
})

/**
 * Leads from one revert to another, or to none with an empty plan. A file that both take back to the same state stays, with
 * all that the user has made of it meanwhile. `original` has the files as they were before any revert.
 */
export const moving = <Path extends string>(from: Plan<Path>, to: Plan<Path>, original?: string): Plan<Path> => {
  const plan = new Map([...to].filter(([path, snapshot]) => from.get(path) !== snapshot))
  if (original) for (const path of from.keys()) if (!to.has(path)) plan.set(path, original)
  return plan
}
