// The text of a file after the chunks of a patch, and a rough diff of the two texts.
import { type AppendAt, derive } from "@zodezidez/core/patch/derive"
import * as Bom from "@zodezidez/core/util/bom"
import type { UpdateFileChunk } from "./parse.ts"

export interface FileUpdate {
  /** Compares line by line, without looking for lines that have moved. */
  readonly unified_diff: string
  /** Without a byte-order mark. */
  readonly content: string
  readonly bom: boolean
}

const beforeBlankLastLine: AppendAt = (lines) => (lines.at(-1) === "" ? lines.length - 1 : lines.length)

const generateUnifiedDiff = (before: string, after: string) => {
  const [old, now] = [before.split("\n"), after.split("\n")]
  const signed = (sign: string, line: string) => (line === "" ? "" : `${sign}${line}\n`)
  let diff = "@@ -1 +1 @@\n"
  let isEqual = true
  for (let index = 0; index < Math.max(old.length, now.length); index++) {
    const [a = "", b = ""] = [old[index], now[index]]
    if (a !== b) isEqual = false
    diff += a === b ? signed(" ", a) : signed("-", a) + signed("+", b)
  }
  return isEqual ? "" : diff
}

/** Throws when a chunk doesn't match; the path is only for the message. */
export const deriveNewContentsFromChunks = (
  filePath: string,
  chunks: ReadonlyArray<UpdateFileChunk>,
  source: string,
): FileUpdate => {
  const named = chunks.map((chunk) => ({
    oldLines: chunk.old_lines,
    newLines: chunk.new_lines,
    changeContext: chunk.change_context,
    endOfFile: chunk.is_end_of_file,
  }))
  const { content, bom } = derive(filePath, named, source, beforeBlankLastLine)
  return { unified_diff: generateUnifiedDiff(Bom.split(source).text, content), content, bom }
}
