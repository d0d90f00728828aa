// Reads the patch language in which a model changes several files at once. It is strict: the first line that it does not
// know ends the reading with an error.
import type { Chunk } from "./derive.ts"

export type Hunk =
  | { readonly type: "add"; readonly path: string; readonly contents: string }
  | { readonly type: "delete"; readonly path: string }
  | {
      readonly type: "update"
      readonly path: string
      readonly movePath?: string
      readonly chunks: ReadonlyArray<Chunk>
    }

const headers = { add: "*** Add File:", delete: "*** Delete File:", update: "*** Update File:", move: "*** Move to:" }
const endOfFile = "*** End of File"

/** The lines between the markers. What stands around them, such as a here-document, does not count. */
const body = (text: string) => {
  const lines = text.split("\n")
  const isMarker = (marker: string) => (line: string) => line.trim() === marker
  const begin = lines.findIndex(isMarker("*** Begin Patch"))
  const end = lines.findIndex(isMarker("*** End Patch"))
  if (begin < 0 || end < begin) throw new Error("Invalid patch format: missing Begin/End markers")
  // The last one: a second patch, or a line of a file that reads like the marker, must not end the patch unnoticed.
  return lines.slice(begin + 1, lines.findLastIndex(isMarker("*** End Patch")))
}

/** With its indentation: a method may have the name of a function that comes later. */
export const contextOf = (opening: string) => opening.slice(opening.startsWith("@@ ") ? 3 : 2).trimEnd()

/** Throws when the text is no patch. */
export const parse = (text: string): ReadonlyArray<Hunk> => {
  const lines = body(text)
  let at = 0
  const isInHunk = () => at < lines.length && !lines[at]!.startsWith("***")

  /** Takes the next line if it is this header, and gives its path. */
  const header = (kind: keyof typeof headers) => {
    if (!lines[at]?.startsWith(headers[kind])) return undefined
    const path = lines[at++]!.slice(headers[kind].length).trim()
    if (!path) throw new Error(`Invalid ${kind} file path`)
    return path
  }

  const contents = () => {
    const added: Array<string> = []
    while (isInHunk()) {
      const line = lines[at++]!
      if (!line.startsWith("+")) throw new Error(`Invalid add file line: ${line}`)
      added.push(line.slice(1))
    }
    return added.join("\n")
  }

  const chunk = (): Chunk => {
    const opening = lines[at++]!
    if (!opening.startsWith("@@")) throw new Error(`Invalid update file line: ${opening}`)
    const changeContext = contextOf(opening)
    const [oldLines, newLines]: [Array<string>, Array<string>] = [[], []]
    while (isInHunk() && !lines[at]!.startsWith("@@")) {
      const line = lines[at++]!
      if (!/^[-+ ]/.test(line)) throw new Error(`Invalid update chunk line: ${line}`)
      if (line[0] !== "+") oldLines.push(line.slice(1))
      if (line[0] !== "-") newLines.push(line.slice(1))
    }
    const isLast = lines[at] === endOfFile
    if (isLast) at++
    return { oldLines, newLines, ...(changeContext && { changeContext }), ...(isLast && { endOfFile: true }) }
  }

  const update = (path: string): Hunk => {
    const movePath = header("move")
    const chunks: Array<Chunk> = []
    while (isInHunk()) chunks.push(chunk())
    if (chunks.length === 0) throw new Error(`Invalid update hunk for ${path}: expected at least one @@ chunk`)
    return { type: "update", path, ...(movePath && { movePath }), chunks }
  }

  const hunk = (): Hunk => {
    const added = header("add")
    if (added) return { type: "add", path: added, contents: contents() }
    const deleted = header("delete")
    if (deleted) return { type: "delete", path: deleted }
    const updated = header("update")
    if (updated) return update(updated)
    throw new Error(`Invalid patch line: ${lines[at]}`)
  }

  const hunks: Array<Hunk> = []
  while (at < lines.length) hunks.push(hunk())
  return hunks
}
