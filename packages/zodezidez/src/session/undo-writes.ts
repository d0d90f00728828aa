// Works out what a file was like before tools changed it, where only the records of their calls tell. What the user has
// changed elsewhere in the file stays.
import { applyPatch, parsePatch, reversePatch } from "diff"
import type { Change } from "./written-files.ts"

type Direction = "forth" | "back"

/** The patch of one file. Tools of plugins may have the names of ours, and other records. */
const read = (patch: string) => {
  try {
    const files = parsePatch(patch)
    return files.length === 1 ? files[0] : undefined
  } catch {
    return undefined
  }
}

/** The text after a change, or before it; undefined where that isn't known or the change doesn't fit. */
const move = (text: string | undefined, { patch }: Change, direction: Direction) => {
  const parsed = patch === undefined ? undefined : read(patch)
  if (text === undefined || !parsed) return undefined
  const wanted = direction === "back" ? reversePatch(parsed) : parsed
  const result = applyPatch(text, wanted, { autoConvertLineEndings: false })
  return result === false ? undefined : result
}

const moveAll = (text: string, changes: ReadonlyArray<Change>, direction: Direction) =>
  (direction === "back" ? changes.toReversed() : changes).reduce<string | undefined>(
    (found, change) => move(found, change, direction),
    text,
  )

export interface Undone {
  /** Undefined for a file that is to go, or is gone. */
  readonly text: string | undefined
  /** Whether nothing is left of the changes. */
  readonly isComplete: boolean
}

/** A file that tools have made goes only as they left it: what else it holds exists nowhere else. */
const undoCreation = (changes: ReadonlyArray<Change>, text: string): Undone => {
  const isNew = changes[0]?.isNew ?? false
  const start = changes.findLastIndex((change) => change.isNew || change.isGone || change.patch === undefined)
  const made = changes[start]!
  // By now it is another file.
  if (made.isGone) return { text, isComplete: isNew }
  const left = made.text ?? move("", made, "forth")
  const isAsLeft = isNew && left !== undefined && moveAll(text, changes.slice(start + 1), "back") === left
  return isAsLeft ? { text: undefined, isComplete: true } : { text, isComplete: false }
}

/** The changes of one file, oldest first, and its text by now. */
export const undo = (changes: ReadonlyArray<Change>, text: string | undefined): Undone => {
  if (text === undefined) return { text, isComplete: changes[0]?.isNew ?? false }
  if (changes.some(({ isNew }) => isNew)) return undoCreation(changes, text)
  const before = moveAll(text, changes, "back")
  if (before !== undefined) return { text: before, isComplete: true }
  // They may have been undone already.
  if (moveAll(text, changes, "forth") !== undefined) return { text, isComplete: true }
  // Without a change of which nothing is known, taking later ones back would bring up what the agent itself had made.
  const end = changes.findIndex(({ patch }) => patch === undefined)
  const known = end < 0 ? changes : changes.slice(0, end)
  const rest = known.reduceRight((found, change) => move(found, change, "back") ?? found, text)
  return { text: rest, isComplete: false }
}
