// What a revert by snapshots leaves: files that the project ignores, that are too large or lie in a repository of their own, and
// all files where there are no snapshots. What tools have written there can be undone by the records of their calls.
import * as FSUtil from "@zodezidez/core/fs-util"
import * as ReplaceTexts from "@zodezidez/core/snapshot/replace-texts"
import { contains } from "@zodezidez/core/util/path"
import { realOrGiven } from "@zodezidez/core/util/real-path"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import type * as Snapshot from "../snapshot/index.ts"
import { undo } from "./undo-writes.ts"
import type { Written } from "./written-files.ts"

/** The files of undone parts that are still as the agent left them, or may be. */
export const find = Effect.fnUntraced(function* (
  undone: ReadonlyArray<V1.Part>,
  written: ReadonlyArray<Written>,
  { snapshot, unrestored: lost }: Snapshot.Reverted,
  snapshots: Pick<Snapshot.Interface, "lacking">,
) {
  const fs = yield* FSUtil.Service
  const patches = undone.filter((part) => part.type === "patch")
  const kept = patches.flatMap((patch) => patch.kept ?? [])
  const recorded = new Set([...patches.flatMap((patch) => patch.files), ...kept])
  const lacking = (hash: string | undefined, group: ReadonlyArray<Written>) =>
    group.length > 0
      ? snapshots.lacking({ hash: hash ?? "", files: group.map(({ file }) => file) })
      : Effect.succeed([])

  const { made = [], changed = [] } = Object.groupBy(
    written.filter(({ file }) => !recorded.has(file)),
    ({ changes }) => (changes[0]?.isNew ? "made" : "changed"),
  )
  const left = yield* Effect.forEach(
    Map.groupBy(changed, ({ hash }) => hash),
    ([hash, group]) => lacking(hash, group),
  )
  // Where a snapshot has a new file, nothing of it was left when its step ended: by now it is the user's.
  const leftNew = yield* lacking(snapshot, yield* Effect.filter(made, ({ file }) => fs.existsSafe(file)))
  return [...new Set([...lost.filter((file) => recorded.has(file)), ...kept, ...left.flat(), ...leftNew])]
})

/** How to undo by the records what tools have written to files of a folder, and the files of which something will be left. */
export const planUndo = async (directory: string, files: ReadonlyArray<string>, written: ReadonlyArray<Written>) => {
  const root = await realOrGiven(directory)
  const changes = new Map(written.map((each) => [each.file, each.changes]))
  const plans = await Promise.all(
    files.map(async (file) => {
      const own = changes.get(file)
      const found = own && contains(root, file) ? await ReplaceTexts.read(file).catch(() => undefined) : undefined
      if (!own || !found) return { file, isComplete: false }
      const { text: to, isComplete } = undo(own, found.text)
      return { file, isComplete, replacement: { file, mode: found.mode, from: found.text, to } }
    }),
  )
  const replacements = plans.flatMap(({ replacement }) =>
    replacement && replacement.from !== replacement.to ? [replacement] : [],
  )
  return { root, replacements, left: plans.flatMap(({ file, isComplete }) => (isComplete ? [] : [file])) }
}
