// A file's patch as the two texts that the diff view compares. They hold only the lines that the patch carries, so each
// comes with the numbers that those lines have in the file.
import { readDiff } from "../../render/code/diff.ts"

export interface DiffModels {
  original: string
  modified: string
  originalLineNumbers: string[]
  modifiedLineNumbers: string[]
}

/** False for a binary change and for a change of the mode alone. */
export const patchHasHunks = (patch: string) => readDiff(patch).some(({ kind }) => kind === "hunk")

export function patchToDiffModels(patch: string): DiffModels {
  const lines = readDiff(patch.endsWith("\n") ? patch.slice(0, -1) : patch)
  const before = lines.filter(({ oldNumber }) => oldNumber !== undefined)
  const after = lines.filter(({ newNumber }) => newNumber !== undefined)
  return {
    original: before.map(({ text }) => text).join("\n"),
    modified: after.map(({ text }) => text).join("\n"),
    originalLineNumbers: before.map(({ oldNumber }) => String(oldNumber)),
    modifiedLineNumbers: after.map(({ newNumber }) => String(newNumber)),
  }
}

/** The editor ends a line at a lone carriage return and Git does not: every number below it would be off. */
export const withGitLines = (text: string) => text.replace(/\r$/, "").replace(/\r(?!\n)/g, "␍")
