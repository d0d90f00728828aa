// How the model sees a file or a directory that it reads: as a page with a note at its end on how to read on.
import { isRecord } from "@zodezidez/llm/utils/record"
import type { Loaded } from "../../session/instruction.ts"
import { MAX_BYTES, type Window } from "./read-lines.ts"

const preview = (lines: ReadonlyArray<string>) => lines.slice(0, 20).join("\n")

/**
 * The blank line keeps the note apart from the last line shown. shortenFile looks for this closing
 * tag, so both must change together.
 */
const page = (path: string, type: "file" | "directory", lines: ReadonlyArray<string>, note: string) => {
  const tag = type === "file" ? "content" : "entries"
  return `<path>${path}</path>\n<type>${type}</type>\n<${tag}>\n${lines.join("\n")}\n\n${note}\n</${tag}>`
}

export const directoryResult = (path: string, all: ReadonlyArray<string>, offset: number, limit: number) => {
  // The offset counts from 1. Of 5 entries, offset 2 and limit 3 give entries 2 to 4 and next = 5:
  // that is still within the list, so the page counts as truncated. With limit 4, next is 6 and
  // the list is done.
  const entries = all.slice(offset - 1, offset - 1 + limit)
  const next = offset + entries.length
  const truncated = next <= all.length
  const note = truncated
    ? `(Showing ${entries.length} of ${all.length} entries. Use 'offset' parameter to read beyond entry ${next})`
    : `(${all.length} entries)`
  return {
    output: page(path, "directory", entries, note),
    metadata: {
      preview: preview(entries),
      truncated,
      loaded: [],
      display: { type: "directory", path, entries, offset, totalEntries: all.length, truncated },
    },
  }
}

/**
 * A cut window has more lines too, so cut is asked first. Its count stops where reading stopped
 * and is no total, which is why that note doesn't give one. For offset 11 and 5 lines, last is 15
 * and reading goes on at 16.
 */
const fileNote = ({ raw, count, cut, more, offset }: Window) => {
  const last = offset + raw.length - 1
  const next = `Use offset=${last + 1} to continue.`
  if (cut) return `(Output capped at ${MAX_BYTES / 1024} KB. Showing lines ${offset}-${last}. ${next})`
  return more ? `(Showing lines ${offset}-${last} of ${count}. ${next})` : `(End of file - total ${count} lines)`
}

const numbered = (lines: ReadonlyArray<string>, offset: number) =>
  lines.map((line, index) => `${offset + index}: ${line}`)

export const fileResult = (path: string, window: Window, instructions: ReadonlyArray<Loaded>) => {
  const { raw, count, cut, more, offset } = window
  const texts = instructions.map(({ content }) => content).join("\n\n")
  const truncated = more || cut
  const display = {
    type: "file",
    path,
    text: raw.join("\n"),
    lineStart: offset,
    lineEnd: offset + raw.length - 1,
    totalLines: count,
    truncated,
  }
  // Without instructions texts is the empty string, and the page ends with its closing tag.
  return {
    output:
      page(path, "file", numbered(raw, offset), fileNote(window)) +
      (texts && `\n\n<system-reminder>\n${texts}\n</system-reminder>`),
    metadata: { preview: preview(raw), truncated, loaded: instructions.map(({ filepath }) => filepath), display },
  }
}

interface Result {
  readonly output: string
  readonly metadata: Readonly<Record<string, any>>
}

/** The page of a file with the lines that fit into so many characters, but at least one. Nothing for any other result. */
export const shortenFile = <R extends Result>(result: R, length: number): R | undefined => {
  // The lines are numbered afresh from the metadata and must be found in the output character by
  // character, so numbered has to give the same text here as in fileResult.
  const { output, metadata } = result
  const { display } = metadata
  if (!isRecord(display) || display.type !== "file") return undefined
  const { path, text, lineStart: offset } = display as { path: string; text: string; lineStart: number }
  const raw = text.split("\n")
  const content = numbered(raw, offset).join("\n")
  const start = output.indexOf(content)
  // The search begins after the lines, since the file itself may contain such a tag.
  const end = output.indexOf("\n</content>", start + content.length)
  // A plugin may have changed it.
  if (start < 0 || end < 0) return undefined
  // The length counts from the start of the output, so the page's head uses some of it, but the
  // new note and what follows the page come on top. The last piece may be a broken line and is
  // dropped: "1: a\n2: b\n3:" splits into three and gives 2. When not even the head fits, the
  // slice is empty and the count of 0 becomes 1.
  const count = Math.max(1, output.slice(start, length).split("\n").length - 1)
  if (count >= raw.length) return result
  const last = offset + count - 1
  const note = `(Cut to what fits into your context. Showing lines ${offset}-${last}. Use offset=${last + 1} to continue.)`
  const shown = raw.slice(0, count)
  // What follows the page, such as the instructions, stays whole. The display is cut along with
  // the output, so that a second shortening finds its lines again; totalLines stays that of the
  // window.
  return {
    ...result,
    output: page(path, "file", numbered(shown, offset), note) + output.slice(end + "\n</content>".length),
    metadata: {
      ...metadata,
      truncated: true,
      display: { ...display, text: shown.join("\n"), lineEnd: last, truncated: true },
    },
  }
}
