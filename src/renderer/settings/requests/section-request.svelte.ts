// A kind of request that a section makes of the host, a load or a save: whether one runs, and why the last one failed.
// Only the newest of a living section may change the view. Create it while the section's component starts.
import { onDestroy } from "svelte"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { Latest } from "../../state/latest.ts"
import { settingsErrorText } from "./error-text.ts"

export interface RequestOptions {
  /** A failure raises no toast. */
  quiet?: boolean
  /** Every outcome counts, also after a newer request or the section's end. */
  keepLate?: boolean
  /** The load of the list that this request works on. A newer load drops the outcome. */
  within?: SectionRequest
}

export class SectionRequest {
  running = $state(false)
  /** The last request that ended was answered. */
  succeeded = $state(false)
  /** Stays until the next request starts. */
  error = $state("")
  readonly #latest = new Latest()
  readonly #options: RequestOptions

  constructor(options: RequestOptions = {}) {
    this.#options = options
    onDestroy(() => this.#latest.invalidate())
  }

  /** Never rejects: a failure becomes `error` and a toast. Answers whether `apply` ran. */
  async run<Answer>(ask: () => Promise<Answer>, fallback: string, apply?: (answer: Answer) => void) {
    const isCurrent = this.#options.keepLate ? () => true : this.#latest.begin()
    const isOnSameList = this.#options.within?.watch() ?? (() => true)
    this.running = true
    this.error = ""
    try {
      const answer = await ask()
      if (!isCurrent()) return false
      this.running = false
      if (!isOnSameList()) return false
      this.succeeded = true
      apply?.(answer)
      return true
    } catch (failure) {
      if (!isCurrent()) return false
      this.running = false
      if (!isOnSameList()) return false
      this.succeeded = false
      this.error = settingsErrorText(failure, fallback)
      if (!this.#options.quiet) toasts.error(this.error)
      return false
    }
  }

  /** A ticket that holds until the next `run`, `reset` or the section's end. */
  watch() {
    return this.#latest.watch()
  }

  /** Drops the answer that is on its way and forgets the last outcome. */
  reset() {
    this.#latest.invalidate()
    this.running = false
    this.succeeded = false
    this.error = ""
  }
}
