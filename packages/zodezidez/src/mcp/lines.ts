// Puts the chunks of a stream together to lines of text. The platform's own reader also splits at characters that JSON
// texts may contain.
export class Lines {
  readonly #limit: number
  readonly #emit: (line: string) => void
  #pending: Array<Buffer> = []
  #size = 0

  /** `limit` is how many bytes may wait for the end of their line. */
  constructor(limit: number, emit: (line: string) => void) {
    this.#limit = limit
    this.#emit = emit
  }

  /** False when a line was too long and is lost. */
  add(chunk: Buffer): boolean {
    let start = 0
    for (let end = chunk.indexOf("\n"); end !== -1; end = chunk.indexOf("\n", start)) {
      const line = Buffer.concat([...this.#pending, chunk.subarray(start, end)]).toString()
      this.#pending = []
      this.#size = 0
      start = end + 1
      this.#emit(line)
    }
    this.#pending.push(chunk.subarray(start))
    this.#size += chunk.length - start
    if (this.#size <= this.#limit) return true
    this.#pending = []
    this.#size = 0
    return false
  }
}
