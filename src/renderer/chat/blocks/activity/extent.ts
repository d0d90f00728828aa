/** How much of a file a call concerns: its line range, and the lines that an edit adds and removes. */
import { countDiffLines, type DiffCounts, readDiff } from "../../../render/code/diff.ts"
import type { JsonObject } from "../../../render/json.ts"
import { firstFound, firstNumber, metadataDiff, type ParsedCall, patchOf, stringOf } from "./parsed-call.ts"

/**
 * Stated line fields win over the numbers printed in the output, and those over the first hunk of
 * a patch. Empty when none gives a start.
 */
export function lineRange(call: ParsedCall): string {
  return (
    firstFound([call.display, call.input, call.output], rangeOfFields) ||
    rangeOfNumberedLines(call.tool.output) ||
    firstFound([metadataDiff(call), patchOf(call.input)], rangeOfFirstHunk)
  )
}

function formatRange(start: number | undefined, end: number | undefined): string {
  // Lines count from 1, so a start of 0 is as good as none.
  if (!start) return ""
  return end === undefined || end === start ? `#${start}` : `#${start}-${end}`
}

function rangeOfFields(object: JsonObject | undefined): string {
  return formatRange(
    firstNumber(object, "startLine", "lineStart", "start", "from"),
    firstNumber(object, "endLine", "lineEnd", "end", "to"),
  )
}

function rangeOfNumberedLines(output: string): string {
  // Takes the first and last numbers as printed, without zeros: "0| x", "3| y", "9| z" give
  // "#3-9".
  const numbers = Array.from(output.matchAll(/^[ \t]*(\d+)[ \t]*\|/gm), (match) => Number(match[1])).filter(Boolean)
  return formatRange(numbers[0], numbers.at(-1))
}

function rangeOfFirstHunk(patch: string): string {
  const hunk = readDiff(patch).find((line) => line.hunk)?.hunk
  // The end is inclusive: a hunk "+12,3" gives 12 + 3 - 1 = 14. A hunk that only deletes may have
  // a new count of 0; the minimum of 1 keeps its end from falling before its start.
  return hunk ? formatRange(hunk.newStart, hunk.newStart + Math.max(1, hunk.newCount) - 1) : ""
}

/**
 * Undefined means that the extent is unknown, while two zeros say that nothing changed, which
 * toolCallLabel words as a failure. Hence only counts reported by the tool may give two zeros.
 */
export function diffCounts(call: ParsedCall): DiffCounts | undefined {
  const { tool, input, filediff } = call
  const added = firstNumber(filediff, "additions")
  const removed = firstNumber(filediff, "deletions")
  if (added !== undefined || removed !== undefined) return { added: added ?? 0, removed: removed ?? 0 }

  const counted = countDiffLines([metadataDiff(call), tool.input, tool.output].join("\n"))
  // Finding no diff lines proves nothing about the edit, so zeros here go on to the old and new
  // texts.
  if (counted.added > 0 || counted.removed > 0) return counted

  const oldText = stringOf(input?.oldString) ?? stringOf(input?.oldText)
  const newText = stringOf(input?.newString) ?? stringOf(input?.newText)
  // Counts whole texts and does not compare them: an empty old text and "a\nb" give 2 added and 0
  // removed.
  return oldText || newText ? { added: lineCount(newText), removed: lineCount(oldText) } : undefined
}

/**
 * Splitting an empty text would still give one line, so it is counted apart.
 */
const lineCount = (text: string | undefined) => (text ? text.split("\n").length : 0)
