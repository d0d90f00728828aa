/**
 * The one reader of unified diffs and of the agent's "*** Begin Patch" format. Inside a hunk it trusts the hunk's
 * counts, so a removed line "-- x" or an added "++ x" is a change there, not a file header.
 */

export interface Hunk {
  oldStart: number
  oldCount: number
  newStart: number
  newCount: number
}

export interface DiffLine {
  kind: "header" | "hunk" | "note" | "context" | "add" | "remove"
  raw: string
  /** Without the sign in its first column. */
  text: string
  /** The numbers are known only after a hunk header. */
  oldNumber?: number
  newNumber?: number
  hunk?: Hunk
}

export interface DiffCounts {
  added: number
  removed: number
}

export interface CodeRow {
  text: string
  /** Empty when the row has none. */
  number: string
  kind: "context" | "add" | "remove"
}

const HUNK_HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/
const AGENT_HEADER = /^\*\*\* (?:Begin Patch|End Patch|(?:Add|Update|Delete) File:|Move to:)/
const SIDE_HEADER = /^(?:---|\+\+\+)\s/
const OTHER_HEADER =
  /^(?:diff --git |Index:\s|index [0-9a-f]+\.\.|(?:new|deleted) file mode |similarity index |rename (?:from|to) |={3,}\r?$)/

export function readDiff(text: string): DiffLine[] {
  // The next number on each side, and the number at which the hunk ends there.
  let position: { old: number; new: number; oldEnd: number; newEnd: number } | undefined
  // The agent's format has no counts, but no "---" and "+++" headers either.
  let agentFormat = false

  function isHeader(raw: string): boolean {
    if (!SIDE_HEADER.test(raw)) return AGENT_HEADER.test(raw) || OTHER_HEADER.test(raw)
    if (!position) return !agentFormat
    return raw.startsWith("-") ? position.old >= position.oldEnd : position.new >= position.newEnd
  }

  return text.split("\n").map((raw): DiffLine => {
    if (isHeader(raw)) {
      position = undefined
      agentFormat = AGENT_HEADER.test(raw) && !raw.startsWith("*** End")
      return { kind: "header", raw, text: raw }
    }
    const hunk = parseHunkHeader(raw)
    if (hunk) {
      const { oldStart, oldCount, newStart, newCount } = hunk
      position = { old: oldStart, new: newStart, oldEnd: oldStart + oldCount, newEnd: newStart + newCount }
      return { kind: "hunk", raw, text: raw, hunk }
    }
    if (!position && raw.startsWith("@@")) agentFormat = true
    if (raw.startsWith("\\")) return { kind: "note", raw, text: raw }
    const kind = raw.startsWith("+") ? "add" : raw.startsWith("-") ? "remove" : "context"
    const line: DiffLine = { kind, raw, text: /^[-+ ]/.test(raw) ? raw.slice(1) : raw }
    if (position && kind !== "add") line.oldNumber = position.old++
    if (position && kind !== "remove") line.newNumber = position.new++
    return line
  })
}

function parseHunkHeader(raw: string): Hunk | undefined {
  const match = HUNK_HEADER.exec(raw)
  if (!match) return undefined
  const [, oldStart, oldCount = 1, newStart, newCount = 1] = match
  return {
    oldStart: Number(oldStart),
    oldCount: Number(oldCount),
    newStart: Number(newStart),
    newCount: Number(newCount),
  }
}

export function countDiffLines(text: string): DiffCounts {
  const counts = { added: 0, removed: 0 }
  for (const { kind } of readDiff(text)) {
    if (kind === "add") counts.added++
    if (kind === "remove") counts.removed++
  }
  return counts
}

/** What the code panel shows. A line outside a numbered hunk stands as written, untinted. */
export function diffRows(text: string): CodeRow[] {
  return readDiff(text).flatMap(({ kind, raw, text, oldNumber, newNumber }): CodeRow | [] => {
    if (kind === "header" || kind === "hunk" || kind === "note") return []
    const number = newNumber ?? oldNumber
    return number === undefined ? { text: raw, number: "", kind: "context" } : { text, number: String(number), kind }
  })
}

export function stripDiffHeaders(text: string): string {
  return readDiff(text)
    .filter((line) => line.kind !== "header")
    .map((line) => line.raw)
    .join("\n")
    .trim()
}
