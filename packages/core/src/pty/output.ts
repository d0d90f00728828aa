// What a terminal wrote: the newest part of it, and how much it was in all. Positions count the UTF-16 units since the
// terminal's start.

export const BUFFER_LIMIT = 2 * 1024 * 1024

// Joining small chunks keeps the list short; whole pieces are dropped from its front.
const pieceSize = 64 * 1024

const isLowSurrogate = (unit: number) => (unit & 0xfc00) === 0xdc00

export class Output {
  private readonly pieces: Array<string> = []
  private kept = 0
  private written = 0

  /** The position after the last unit. */
  get cursor() {
    return this.written
  }

  append(chunk: string) {
    const last = this.pieces.length - 1
    if (last >= 0 && this.pieces[last]!.length + chunk.length <= pieceSize) this.pieces[last] += chunk
    else this.pieces.push(chunk)
    this.kept += chunk.length
    this.written += chunk.length
    while (this.kept - this.pieces[0]!.length >= BUFFER_LIMIT) this.kept -= this.pieces.shift()!.length
  }

  /**
   * What was written from a position on, as far as it is still there. A client without a usable position gets all
   * that there is, one at -1 nothing.
   */
  since(position?: number) {
    if (position === -1) return ""
    const from = Number.isSafeInteger(position) ? Math.max(position!, 0) : 0
    const wanted = Math.min(this.written - from, this.kept, BUFFER_LIMIT)
    if (wanted <= 0) return ""
    const text = this.pieces.join("").slice(-wanted)
    // What is left of a character whose first half is gone.
    return isLowSurrogate(text.charCodeAt(0)) ? text.slice(1) : text
  }
}
