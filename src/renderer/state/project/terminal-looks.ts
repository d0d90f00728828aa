// When to look at a project again because a terminal prints there. Nothing tells that a command has ended, but its shell
// then prints a prompt and falls silent. A program that prints for hours falls silent all the time, though: while the
// looks find nothing new they grow rarer, and they never end, since no files are watched outside local repositories.

const SILENCE_MS = 500
const RAREST_MS = 30_000

export class TerminalLooks {
  readonly #look: () => unknown
  #pause = SILENCE_MS
  #last = Number.NEGATIVE_INFINITY
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(look: () => unknown) {
    this.#look = look
  }

  /** A terminal of the project has printed something, or its shell has ended. */
  printed = () => {
    clearTimeout(this.#timer)
    const due = this.#last + this.#pause - performance.now()
    this.#timer = setTimeout(() => this.#lookNow(), Math.max(SILENCE_MS, due))
  }

  /** The user has begun a command, or something has changed, and more may. */
  quicken = () => {
    this.#pause = SILENCE_MS
  }

  #lookNow() {
    this.#last = performance.now()
    this.#pause = Math.min(this.#pause * 2, RAREST_MS)
    this.#look()
  }
}
