// How clients see what the file services find.
import { isUtf8 } from "node:buffer"
import { basename, relative, resolve } from "node:path"
import type { Entry, Match } from "@zodezidez/schema/filesystem"
import ignore from "ignore"
import type { FileContent, FileNode, TextMatch } from "../groups/file.ts"

export const textMatch = ({ entry, text, line, offset, submatches }: Match): TextMatch => ({
  path: { text: entry.path },
  lines: { text },
  line_number: line,
  absolute_offset: offset,
  submatches: submatches.map(({ text, start, end }) => ({ match: { text }, start, end })),
})

/** Text comes without the white space around it. */
export const fileContent = ({ content, mime }: { content: Uint8Array; mime: string }): FileContent => {
  const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength)
  return isUtf8(bytes) && !bytes.includes(0)
    ? { type: "text", content: bytes.toString().trim() }
    : { type: "binary", content: bytes.toString("base64"), encoding: "base64", mimeType: mime }
}

/** `rules` are the texts of ignore files in `root`. Case counts, as it does in searches. */
export const fileNodes = (directory: string, root: string, rules: ReadonlyArray<string>) => {
  const matcher = ignore({ ignorecase: false }).add(rules)
  return ({ path, type }: Entry): FileNode => {
    const absolute = resolve(directory, path)
    const seen = `${relative(root, absolute)}${type === "directory" ? "/" : ""}`
    return {
      name: basename(path),
      path,
      absolute,
      type,
      ignored: ignore.isPathValid(seen) && matcher.ignores(seen),
    }
  }
}
