// Shares out what a model's context has room for: among the calls of one step, or the files of one prompt.

export class Room {
  #left: number
  readonly #share: number

  /** Nobody gets more than a `share` of what is left, so that there is something for those who come later. */
  constructor(tokens: number, share: number) {
    this.#left = tokens
    this.#share = share
  }

  /** Gives the tokens that a text may have. */
  take(wanted: number) {
    const granted = Math.min(wanted, Math.floor(this.#left * this.#share))
    this.#left -= granted
    return granted
  }
}

/** A text with a notice in place of its middle. `starts` says where its tokens begin, and `tokens` how many stay. */
export const withoutMiddle = (text: string, starts: ReadonlyArray<number>, tokens: number, notice: string) => {
  const half = Math.floor(tokens / 2)
  const [head, tail] = [text.slice(0, starts[half]), half > 0 ? text.slice(starts.at(-half)) : ""]
  return [head, notice, tail].filter(Boolean).join("\n\n")
}
