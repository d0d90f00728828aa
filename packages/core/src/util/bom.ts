// The byte-order mark that some editors put in front of a text. The agent never sees it, and its files keep it.

import { Effect } from "effect"
import type * as FSUtil from "../fs-util.ts"

export interface Marked {
  readonly bom: boolean
  /** Without the mark. */
  readonly text: string
}

const mark = "\uFEFF"
const decoder = new TextDecoder("utf-8", { ignoreBOM: true })

export const split = (text: string): Marked =>
  text.startsWith(mark) ? { bom: true, text: text.slice(1) } : { bom: false, text }

export const join = (text: string, bom: boolean) => (bom ? mark : "") + split(text).text

/** What isn't valid UTF-8 becomes U+FFFD. */
export const decode = (bytes: Uint8Array) => split(decoder.decode(bytes))

export const readFile = (fs: Pick<FSUtil.Interface, "readFile">, path: string) => Effect.map(fs.readFile(path), decode)

/** Reads a text that another program has rewritten, after putting back or taking away its mark. */
export const syncFile = Effect.fnUntraced(function* (
  fs: Pick<FSUtil.Interface, "readFile" | "writeWithDirs">,
  path: string,
  bom: boolean,
) {
  const file = yield* readFile(fs, path)
  if (file.bom !== bom) yield* fs.writeWithDirs(path, join(file.text, bom))
  return file.text
})
