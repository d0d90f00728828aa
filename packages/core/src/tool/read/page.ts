// The pages in which a long file or a directory is read, and how the lines of a file fill one.
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { Entry } from "@zodezidez/schema/filesystem"
import { Schema } from "effect"
import * as Cut from "../../util/cut.ts"

export const MAX_READ_LINES = 2000
export const MAX_READ_BYTES = 50 * 1024
export const MAX_LINE_LENGTH = 2000
export const MAX_LINE_SUFFIX = `... (line truncated to ${MAX_LINE_LENGTH} chars)`

export const PageInput = Schema.Struct({
  offset: optional(
    PositiveInt.annotate({ description: "The 1-based directory entry or text line offset to start reading from" }),
  ),
  limit: optional(
    PositiveInt.check(Schema.isLessThanOrEqualTo(MAX_READ_LINES)).annotate({
      description: "The maximum number of directory entries or text lines to read",
    }),
  ),
})
export type PageInput = typeof PageInput.Type

/** `next` is the offset of the following page. */
const continuation = { truncated: Schema.Boolean, next: optional(PositiveInt) }

export const TextPage = Schema.Struct({
  type: Schema.Literal("text-page"),
  content: Schema.String,
  mime: Schema.String,
  offset: PositiveInt,
  ...continuation,
}).annotate({ identifier: "ReadTool.TextPage" })
export type TextPage = typeof TextPage.Type

export const ListPage = Schema.Struct({ entries: Schema.Array(Entry), ...continuation }).annotate({
  identifier: "ReadTool.ListPage",
})
export type ListPage = typeof ListPage.Type

export const bounds = ({ offset = 1, limit = MAX_READ_LINES }: PageInput) => ({
  offset,
  limit: Math.min(limit, MAX_READ_LINES),
})

export const continuedAt = (next: number | undefined) =>
  next === undefined ? { truncated: false } : { truncated: true, next }

/** Takes the text of a file from its beginning, and keeps no more of it than one page. */
export class Pager {
  readonly lines: Array<string> = []
  readonly offset: number
  /** The number of the first line that found no room. */
  next: number | undefined
  readonly #limit: number
  #number = 1
  #bytes = 0
  #unfinished = ""

  constructor(page: PageInput) {
    const { offset, limit } = bounds(page)
    this.offset = offset
    this.#limit = limit
  }

  /** To be asked when the file has more. Once the answer is no, the page is complete. */
  takesMore() {
    if (this.lines.length >= this.#limit || this.#bytes >= MAX_READ_BYTES) this.next ??= this.#number
    return this.next === undefined
  }

  /** Takes text with no line feed but at its end. */
  add(text: string) {
    const endsLine = text.endsWith("\n")
    // Enough to know that a line is too long, with or without a carriage return.
    this.#unfinished = (this.#unfinished + (endsLine ? text.slice(0, -1) : text)).slice(0, MAX_LINE_LENGTH + 2)
    if (endsLine) this.#finishLine()
  }

  /** The file has no more. */
  end() {
    if (this.#unfinished !== "") this.#finishLine()
  }

  #finishLine() {
    const whole = this.#unfinished.replace(/\r$/, "")
    this.#unfinished = ""
    const number = this.#number++
    if (number < this.offset) return
    const line = whole.length > MAX_LINE_LENGTH ? Cut.head(whole, MAX_LINE_LENGTH) + MAX_LINE_SUFFIX : whole
    this.#bytes += Buffer.byteLength(line) + (this.lines.length > 0 ? 1 : 0)
    if (this.#bytes > MAX_READ_BYTES) this.next = number
    else this.lines.push(line)
  }
}
