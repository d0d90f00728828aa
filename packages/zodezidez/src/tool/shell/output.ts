// Takes in what a command writes. It keeps the end in memory for the model, a smaller end to show while the command
// runs, and, once there is more than the model may read, everything in a file.
import * as FSUtil from "@zodezidez/core/fs-util"
import { lastBytes, tail } from "@zodezidez/core/util/cut"
import { Effect, type FileSystem } from "effect"
import { shorten } from "../truncate/shorten.ts"
import * as Truncate from "../truncate.ts"

export const MAX_METADATA_LENGTH = 30_000

const maximumFileSize = 100_000_000

/** The end of a text that is too long to show. */
export const previewOf = (text: string) =>
  text.length <= MAX_METADATA_LENGTH ? text : `...\n\n${tail(text, MAX_METADATA_LENGTH)}`

/** The last lines of a text that is too long; when there is room for no whole line, the end of the last one. */
export const tailOf = (text: string, limits: Truncate.Limits) => {
  const shortened = shorten(text, limits, "tail")
  if (!shortened) return undefined
  const { preview, unit } = shortened
  return unit === "bytes" && preview.trim() === "" ? lastBytes(text, limits.maxBytes) : preview
}

export interface Result {
  readonly text: string
  /** Holds the whole output when `text` is only its end. */
  readonly path?: string
  /** Whether even the file had no room for everything. */
  readonly incomplete: boolean
}

/** Says where the rest of an output is. */
export const headerOf = ({ path, incomplete }: Result) => {
  const saved = incomplete ? "Beginning of the output (the rest was too long to keep)" : "Full output"
  return path === undefined ? "" : `...output truncated...\n\n${saved} saved to: ${path}\n\n`
}

/** The file belongs to the current scope. */
export const make = Effect.fnUntraced(function* (limits: Truncate.Limits, fileSize = maximumFileSize) {
  const fs = yield* FSUtil.Service
  const truncate = yield* Truncate.Service
  const chunks: Array<string> = []
  let size = 0
  let preview = ""
  let saved: { readonly path: string; readonly file: FileSystem.File; size: number } | undefined
  let incomplete = false

  const save = Effect.fnUntraced(function* (chunk: string) {
    if (!saved) {
      const path = yield* truncate.write(chunks.join(""))
      saved = { path, file: yield* fs.open(path, { flag: "a" }), size }
      return
    }
    if (incomplete) return
    const bytes = Buffer.from(chunk)
    incomplete = saved.size + bytes.length > fileSize
    const notice = `\n\n...output beyond ${fileSize / 1_000_000} MB was not saved...\n`
    yield* saved.file.writeAll(incomplete ? Buffer.from(notice) : bytes)
    saved.size += bytes.length
  })

  return {
    preview: () => preview,
    add: Effect.fnUntraced(function* (chunk: string) {
      chunks.push(chunk)
      size += Buffer.byteLength(chunk)
      preview = previewOf(preview + chunk)
      if (saved || size > limits.maxBytes) yield* save(chunk)
      for (;;) {
        const rest = size - Buffer.byteLength(chunks[0]!)
        if (rest <= limits.maxBytes) return
        chunks.shift()
        size = rest
      }
    }),
    finish: Effect.fnUntraced(function* (): Effect.fn.Return<Result> {
      const text = chunks.join("")
      const tail = tailOf(text, limits)
      if (tail === undefined) return { text, incomplete }
      return { text: tail, path: saved?.path ?? (yield* truncate.write(text)), incomplete }
    }),
  }
})
