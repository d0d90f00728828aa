// When to look at a project again because a terminal prints there. Nothing tells that a command has ended, but its shell
// then prints a prompt and falls silent. A program that prints for hours falls silent for moments all the time, though:
// while the looks find nothing new they grow rarer, and they never end, since no files are watched outside local
// repositories.

const SILENCE_MS = 500
const RAREST_MS = 30_000
/** After such a silence behind a prompt, a look is never put off: the command has probably ended. */
const LONG_SILENCE_MS = 2500

interface Last {
  readonly time: number
  readonly timer: ReturnType<typeof setTimeout>
}

export class TerminalLooks {
  readonly #look: () => unknown
  #pause = SILENCE_MS
  #last = Number.NEGATIVE_INFINITY
  /** What each terminal has printed last: one that prints on must not put off the look behind another. */
  readonly #printed = new Map<string, Last>()

  constructor(look: () => unknown) {
    this.#look = look
  }

  /** A terminal of the project has printed something, or its shell has ended. */
  printed = (terminal: string, text: string) => {
    const now = performance.now()
    const { time = now, timer } = this.#printed.get(terminal) ?? {}
    clearTimeout(timer)
    const due = this.#last + this.#pause - now
    // A prompt ends no line. Whatever does may go on in the rhythm that it has.
    const silence = text.endsWith("\n") ? Math.max(LONG_SILENCE_MS, 2 * (now - time)) : LONG_SILENCE_MS
    const wait = Math.min(Math.max(SILENCE_MS, due), silence)
    this.#printed.set(terminal, { time: now, timer: setTimeout(() => this.#lookNow(), wait) })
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
