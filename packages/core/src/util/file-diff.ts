// What a tool changes in a file, as a patch that can be applied and undone, and as a diff for people to read.
import { formatPatch, type StructuredPatch, structuredPatch } from "diff"

export interface FileDiff {
  /** A unified diff with one section, the path on both of its sides. */
  readonly patch: string
  readonly additions: number
  readonly deletions: number
}

// The best diff of two texts that share most lines in another order can take minutes.
const timeLimit = 500

/** All old lines out, all new ones in. */
const replacement = (path: string, before: string, after: string): StructuredPatch => {
  const patch = structuredPatch(path, path, before, "")
  const [removed, added] = [patch.hunks[0]!, structuredPatch(path, path, "", after).hunks[0]!]
  const { newStart, newLines } = added
  return { ...patch, hunks: [{ ...removed, newStart, newLines, lines: [...removed.lines, ...added.lines] }] }
}

export const fileDiff = (path: string, before: string, after: string): FileDiff => {
  const patch =
    structuredPatch(path, path, before, after, undefined, undefined, { timeout: timeLimit }) ??
    replacement(path, before, after)
  const lines = patch.hunks.flatMap((hunk) => hunk.lines)
  const count = (sign: string) => lines.filter((line) => line.startsWith(sign)).length
  return { patch: formatPatch(patch), additions: count("+"), deletions: count("-") }
}

/** Moves the code of a diff to the left, to be read and not to be applied. */
export const trimDiff = (diff: string) => {
  const lines = diff.split("\n")
  const isContent = (line: string) => /^[-+ ]/.test(line) && !line.startsWith("---") && !line.startsWith("+++")
  const indents = lines
    .filter((line) => isContent(line) && line.slice(1).trim())
    .map((line) => line.slice(1).length - line.slice(1).trimStart().length)
  const indent = indents.reduce((least, each) => Math.min(least, each), Number.POSITIVE_INFINITY)
  if (indent === 0 || indents.length === 0) return diff
  return lines.map((line) => (isContent(line) ? line.charAt(0) + line.slice(1 + indent) : line)).join("\n")
}
