// Reads the patch language in which a model changes several files at once. Whatever it doesn't know it passes over; only
// a text without the two outer markers is refused.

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

/** The texts of the lines with one of these signs in front. */
const withSign = (lines: ReadonlyArray<string>, ...signs: ReadonlyArray<string>) =>
  lines.filter((line) => signs.includes(line.charAt(0))).map((line) => line.slice(1))

const parseUpdateFileChunks = (lines: ReadonlyArray<string>, start: number) => {
  const chunks: Array<UpdateFileChunk> = []
  let at = start
  while (at < lines.length && !lines[at]!.startsWith("***")) {
    const line = lines[at++]!
    if (!line.startsWith("@@")) continue
    const context = line.slice(2).trim()
    const body = linesUntil(lines, at, "@@", "***")
    at += body.length
    const isEndOfFile = lines[at]?.trimEnd() === endOfFile
    if (isEndOfFile) at++
    chunks.push({
      old_lines: withSign(body, " ", "-"),
      new_lines: withSign(body, " ", "+"),
      ...(context && { change_context: context }),
      ...(isEndOfFile && { is_end_of_file: true }),
    })
  }
  return { chunks, end: at }
}

const parseHunks = (lines: ReadonlyArray<string>) => {
  const hunks: Array<Hunk> = []
  let at = 0
  while (at < lines.length) {
    const header = parsePatchHeader(lines[at++]!)
    if (!header) continue
    const { type, path } = header
    if (type === "delete") hunks.push({ type, path })
    else if (type === "add") {
      const body = linesUntil(lines, at, "***")
      at += body.length
      hunks.push({ type, path, contents: withSign(body, "+").join("\n") })
    } else {
      const isMove = lines[at]?.startsWith(moveHeader)
      const target = isMove && lines[at++]!.slice(moveHeader.length).trim()
      const { chunks, end } = parseUpdateFileChunks(lines, at)
      at = end
      hunks.push({ type, path, ...(target && { move_path: target }), chunks })
    }
  }
  return hunks
}

/** Throws when the text is no patch. A patch may turn out to hold nothing. */
export const parsePatch = (patchText: string): { readonly hunks: ReadonlyArray<Hunk> } => {
  const lines = stripHeredoc(patchText.trim()).split("\n")
  const begin = lines.findIndex((line) => line.trim() === beginMarker)
  const end = lines.findIndex((line) => line.trim() === endMarker)
  if (begin < 0 || end < begin) throw new Error("Invalid patch format: missing Begin/End markers")
  return { hunks: parseHunks(lines.slice(begin + 1, end)) }
}
