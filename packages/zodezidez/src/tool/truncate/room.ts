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
