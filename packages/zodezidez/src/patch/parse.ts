// Reads the patch language in which a model changes several files at once. What models leave out is filled in where only
// one reading makes sense. Any other line that is not of the language is refused: its change would be lost.
import { contextOf } from "@zodezidez/core/patch/parse"

export interface UpdateFileChunk {
  readonly old_lines: ReadonlyArray<string>
  readonly new_lines: ReadonlyArray<string>
  /** A line of the file after which the old lines come. */
  readonly change_context?: string
  /** The old lines are the last ones of the file. */
  readonly is_end_of_file?: true
}

export type Hunk =
  | { readonly type: "add"; readonly path: string; readonly contents: string }
  | { readonly type: "delete"; readonly path: string }
  | {
      readonly type: "update"
      readonly path: string
      readonly move_path?: string
      readonly chunks: ReadonlyArray<UpdateFileChunk>
    }

const beginMarker = "*** Begin Patch"
const endMarker = "*** End Patch"
const endOfFile = "*** End of File"
const moveHeader = "*** Move to:"
const headers = { add: "*** Add File:", delete: "*** Delete File:", update: "*** Update File:" } as const

/** The patch inside a shell's way of passing a text of several lines. */
const stripHeredoc = (text: string) => {
  const lines = text.split("\n")
  const delimiter = /^(?:cat\s+)?<<['"]?(\w+)['"]?\s*$/.exec(lines[0]!)?.[1]
  return delimiter !== undefined && lines.length > 2 && lines.at(-1) === delimiter
    ? lines.slice(1, -1).join("\n")
    : text
}

const parsePatchHeader = (line: string) => {
  for (const [type, header] of Object.entries(headers)) {
    const path = line.startsWith(header) && line.slice(header.length).trim()
    if (path) return { type: type as keyof typeof headers, path }
  }
  return undefined
}

/** The lines up to the next one that begins with one of these texts. */
const linesUntil = (lines: ReadonlyArray<string>, start: number, ...beginnings: ReadonlyArray<string>) => {
  const end = lines.findIndex((line, index) => index >= start && beginnings.some((each) => line.startsWith(each)))
  return lines.slice(start, end < 0 ? undefined : end)
}

const isBlank = (line: string) => line.trim() === ""
const isSigned = (line: string) => /^[-+ ]/.test(line)
/** Tools that compare files write this below a last line, and models copy it. */
const isNote = (line: string) => line.startsWith("\\ ")

/**
 * The lines of a chunk, each with its sign. Models leave out that of an empty line: between added lines it is added too,
 * elsewhere it is the file's own. Around the chunk it only sets the chunk apart, unless the file ends there.
 */
const signedLines = (path: string, body: ReadonlyArray<string>, endsFile: boolean) => {
  const lines = body.filter((line) => !isNote(line))
  const stray = lines.find((line) => !isSigned(line) && !isBlank(line))
  if (stray !== undefined) {
    throw new Error(
      `Invalid line in the update of ${path}: ${JSON.stringify(stray)}. Begin it with " " if it stays, "-" if it goes, "+" if it is new.`,
    )
  }
  const first = lines.findIndex(isSigned)
  const last = lines.findLastIndex(isSigned)
  if (first < 0) return []
  let before = ""
  return lines.slice(first, endsFile ? undefined : last + 1).map((line, index) => {
    if (!isSigned(line)) return before === "+" && lines.slice(first + index).find(isSigned)?.[0] === "+" ? "+" : " "
    before = line[0]!
    return line
  })
}

/** The texts of the lines with one of these signs in front. */
const withSign = (lines: ReadonlyArray<string>, ...signs: ReadonlyArray<string>) =>
  lines.filter((line) => signs.includes(line.charAt(0))).map((line) => line.slice(1))

const parseUpdateFileChunks = (path: string, lines: ReadonlyArray<string>, start: number) => {
  const chunks: Array<UpdateFileChunk> = []
  let at = start
  while (at < lines.length && !lines[at]!.startsWith("***")) {
    // The first chunk often comes without this line.
    const isOpened = lines[at]!.startsWith("@@")
    const context = isOpened ? contextOf(lines[at++]!) : ""
    const body = linesUntil(lines, at, "@@", "***")
    at += body.length
    const isEndOfFile = lines[at]?.trimEnd() === endOfFile
    if (isEndOfFile) at++
    const signed = signedLines(path, body, isEndOfFile)
    if (!isOpened && signed.length === 0) continue
    chunks.push({
      old_lines: withSign(signed, " ", "-"),
      new_lines: withSign(signed, " ", "+"),
      ...(context && { change_context: context }),
      ...(isEndOfFile && { is_end_of_file: true }),
    })
  }
  return { chunks, end: at }
}

/** Empty lines after the last one only set the section apart. */
const newContents = (path: string, body: ReadonlyArray<string>) => {
  const lines = body.slice(0, body.findLastIndex((line) => !isBlank(line)) + 1).filter((line) => !isNote(line))
  const stray = lines.find((line, index) => !line.startsWith("+") && (index === 0 || !isBlank(line)))
  if (stray !== undefined) {
    throw new Error(
      `Invalid line in the new file ${path}: ${JSON.stringify(stray)}. Every line of a new file begins with "+".`,
    )
  }
  return lines.map((line) => line.slice(1)).join("\n")
}

const parseHunks = (lines: ReadonlyArray<string>) => {
  const hunks: Array<Hunk> = []
  let at = 0
  while (at < lines.length) {
    const line = lines[at++]!
    if (isBlank(line) || [endOfFile, endMarker, beginMarker].includes(line.trimEnd())) continue
    const header = parsePatchHeader(line)
    if (!header) {
      const known = Object.values(headers).map((each) => `"${each} <path>"`)
      throw new Error(`Invalid section header: ${JSON.stringify(line)}. A section begins with ${known.join(" or ")}.`)
    }
    const { type, path } = header
    if (type === "delete") hunks.push({ type, path })
    else if (type === "add") {
      const body = linesUntil(lines, at, "***")
      at += body.length
      hunks.push({ type, path, contents: newContents(path, body) })
    } else {
      const isMove = lines[at]?.startsWith(moveHeader)
      const target = isMove && lines[at++]!.slice(moveHeader.length).trim()
      if (isMove && !target) throw new Error(`"${moveHeader}" of ${path} names no path`)
      const { chunks, end } = parseUpdateFileChunks(path, lines, at)
      at = end
      hunks.push({ type, path, ...(target && { move_path: target }), chunks })
    }
  }
  return hunks
}

/** Throws when the text is no patch, or holds what can't be read. A patch may turn out to hold nothing. */
export const parsePatch = (patchText: string): { readonly hunks: ReadonlyArray<Hunk> } => {
  const lines = stripHeredoc(patchText.trim()).split("\n")
  const isMarker = (marker: string) => (line: string) => line.trim() === marker
  const begin = lines.findIndex(isMarker(beginMarker))
  const end = lines.findIndex(isMarker(endMarker))
  if (begin < 0 || end < begin) throw new Error("Invalid patch format: missing Begin/End markers")
  // The last one: a line of a file may read like the marker, and some models send two patches in one text.
  return { hunks: parseHunks(lines.slice(begin + 1, lines.findLastIndex(isMarker(endMarker)))) }
}
