// Reads one file piece by piece: a picture or a short text whole, and of any other text no more than a page needs.
import { basename } from "node:path"
import { pathToFileURL } from "node:url"
import type { Content } from "@zodezidez/schema/filesystem"
import { Effect, Option, type PlatformError } from "effect"
import * as FSUtil from "../../fs-util.ts"
import {
  BinaryFileError,
  MalformedUtf8Error,
  MediaIngestLimitError,
  OffsetOutOfRangeError,
  PathKindError,
} from "./errors.ts"
import { imageType, isBinaryFormat, looksBinary } from "./kind.ts"
import { continuedAt, MAX_READ_BYTES, type PageInput, Pager, type TextPage } from "./page.ts"

/**
 * Counts raw bytes: 20 * 1024 * 1024 = 20,971,520. The base64 text made of them is a third longer.
 */
export const MAX_MEDIA_INGEST_BYTES = 20 * 1024 * 1024
const PIECE_BYTES = 64 * 1024

export type Failure =
  | BinaryFileError
  | MalformedUtf8Error
  | MediaIngestLimitError
  | OffsetOutOfRangeError
  | PathKindError
  | PlatformError.PlatformError

interface Source {
  readonly resource: string
  readonly size: number
  /**
   * Read ahead, to tell the kind of the file. The handle has moved past it, so a reader has to
   * begin here and go on with `more`.
   */
  readonly first: Uint8Array
  /** The next piece; an empty one at the end of the file. */
  readonly more: Effect.Effect<Uint8Array, PlatformError.PlatformError>
}

/** Decodes one piece after the other; without a piece, what is left. */
const strictDecoder = (resource: string) => {
  const decoder = new TextDecoder("utf-8", { fatal: true })
  // With a piece, a character cut at its end is held back for the next call. The call without one
  // fails if such a rest is still waiting.
  return (bytes?: Uint8Array) =>
    Effect.try({
      try: () => decoder.decode(bytes, { stream: bytes !== undefined }),
      catch: () => new MalformedUtf8Error({ resource }),
    })
}

/** Cuts after each line feed. */
const segments = function* (piece: Uint8Array) {
  for (let start = 0; start < piece.length; ) {
    // Without a line feed `indexOf` gives -1, and the 0 made of it falls through to the end. For
    // "a\nbc" the ends are 2 and 4.
    const end = piece.indexOf(0x0a, start) + 1 || piece.length
    yield piece.subarray(start, end)
    start = end
  }
}

const readImage = Effect.fnUntraced(function* ({ resource, size, first, more }: Source) {
  const pieces: Array<Uint8Array> = []
  let count = 0
  for (let piece = first; piece.length > 0; piece = yield* more) {
    count += piece.length
    // The file may be growing.
    if (Math.max(size, count) > MAX_MEDIA_INGEST_BYTES) {
      // A file that was too large at `stat` fails at its first piece, before any more is read.
      return yield* new MediaIngestLimitError({ resource, maximumBytes: MAX_MEDIA_INGEST_BYTES })
    }
    pieces.push(piece)
  }
  return Buffer.concat(pieces).toString("base64")
})

const readWhole = Effect.fnUntraced(function* ({ resource, first, more }: Source) {
  const decode = strictDecoder(resource)
  let text = ""
  for (let piece = first; piece.length > 0; piece = yield* more) {
    // The share of control characters is judged on the first piece alone; after it only a zero
    // byte counts.
    if (piece === first ? looksBinary(piece) : piece.includes(0)) return yield* new BinaryFileError({ resource })
    text += yield* decode(piece)
  }
  return text + (yield* decode())
})

const fill = Effect.fnUntraced(function* (pager: Pager, { resource, first, more }: Source) {
  const decode = strictDecoder(resource)
  for (let piece = first; piece.length > 0; piece = yield* more) {
    for (const segment of segments(piece)) {
      // Asked only when a segment is waiting, so `next` is not set for a file that ends just where
      // the page is full. What follows a full page is neither decoded nor checked.
      if (!pager.takesMore()) return
      if (looksBinary(segment)) return yield* new BinaryFileError({ resource })
      pager.add(yield* decode(segment))
    }
  }
  // Fails on a character cut off by the end of the file. Then `end` finishes a last line that has
  // no line feed.
  pager.add(yield* decode())
  pager.end()
})

export const readFile = Effect.fnUntraced(function* (
  fs: FSUtil.Interface,
  path: string,
  resource: string,
  page: PageInput,
) {
  const real = yield* fs.realPath(path)
  // Before it is opened: to open a pipe waits for its writer.
  const info = yield* fs.stat(real)
  if (info.type !== "File") return yield* new PathKindError({ resource, expected: "a file" })
  // `Effect.scoped` at the end closes the handle, so all reading must be done before this function
  // returns.
  const file = yield* fs.open(real)
  const more = Effect.map(
    Effect.suspend(() => file.readAlloc(PIECE_BYTES)),
    Option.getOrElse(() => new Uint8Array()),
  )
  const source = { resource, size: Number(info.size), first: yield* more, more }
  const named = { uri: pathToFileURL(real).href, name: basename(real) }

  // Comes before the check of names, so a PNG called "a.bin" is still shown as a picture.
  const image = imageType(source.first)
  if (image) return { ...named, content: yield* readImage(source), encoding: "base64", mime: image } satisfies Content
  if (isBinaryFormat(resource, source.first)) return yield* new BinaryFileError({ resource })
  const mime = FSUtil.mimeType(real)
  if (source.size <= MAX_READ_BYTES && page.offset === undefined && page.limit === undefined) {
    return { ...named, content: yield* readWhole(source), encoding: "utf8", mime } satisfies Content
  }

  const pager = new Pager(page)
  yield* fill(pager, source)
  const { lines, offset, next } = pager
  if (lines.length === 0 && offset !== 1) return yield* new OffsetOutOfRangeError({ offset })
  return { type: "text-page", content: lines.join("\n"), mime, offset, ...continuedAt(next) } satisfies TextPage
}, Effect.scoped)
