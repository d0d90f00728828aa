// Which files a revert puts back, and from which snapshots. A path may be written in any way, as long as it is always the
// same.

interface Change<Path> {
  readonly snapshot: string
  readonly files: ReadonlyArray<Path>
  readonly kept?: ReadonlyArray<Path> | undefined
}

/** For each file the snapshot that has the wanted version of it. */
export type Plan<Path extends string = string> = ReadonlyMap<Path, string>

/**
 * Takes changes back, given oldest first: each file as the first of them found it. What the user has saved after a change was
 * cut off stays, or is what the next change has found.
 */
export const undoing = <Path extends string>(changes: Iterable<Change<Path>>): Plan<Path> => {
  const plan = new Map<Path, string>()
  for (const { snapshot, files, kept = [] } of changes) {
    for (const path of files) if (!plan.has(path)) plan.set(path, snapshot)
    for (const path of kept) plan.delete(path)
  }
  return plan
}

/**
 * Leads from one revert to another, or to none with an empty plan. A file that both take back to the same state stays, with
 * all that the user has made of it meanwhile. `original` has the files as they were before any revert.
 */
export const moving = <Path extends string>(from: Plan<Path>, to: Plan<Path>, original?: string): Plan<Path> => {
  const plan = new Map([...to].filter(([path, snapshot]) => from.get(path) !== snapshot))
  if (original) for (const path of from.keys()) if (!to.has(path)) plan.set(path, original)
  return plan
}
