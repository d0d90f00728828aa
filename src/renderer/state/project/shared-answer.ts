// An answer of the host that several views show. It is asked for once for all of them, and again when it may be out of
// date, for as long as one of them reads it.
import { createSubscriber } from "svelte/reactivity"
import { coalesce } from "../coalesce.ts"
import { Latest } from "../latest.ts"

interface Outcome<Value> {
  readonly value?: Value
  readonly error?: unknown
}

export class SharedAnswer<Value> {
  #outcome: Outcome<Value> | undefined
  /** Only while somebody reads the answer. New readers never wait for a request that the last ones have left behind. */
  #load: (() => Promise<void>) | undefined
  #arrival: Promise<void> | undefined
  readonly #ask: () => Promise<Value>
  readonly #latest = new Latest()
  readonly #read: () => void
  readonly #changed: () => void

  /** `follow` is run by whoever reads the answer, and `changed` when another one has taken the place of the last. */
  constructor(ask: () => Promise<Value>, follow: () => void, changed: () => void = () => {}) {
    this.#ask = ask
    this.#changed = changed
    const subscribe = createSubscriber((tell) => {
      this.#load = coalesce(() => this.#loadNow(tell))
      this.#arrival = this.#load()
      return () => this.#forget()
    })
    this.#read = () => {
      follow()
      subscribe()
    }
  }

  /** Absent until the first answer, and after a failure. An equal answer is the very same object. */
  get value() {
    this.#read()
    return this.#outcome?.value
  }

  /** Why the last request has failed. */
  get error() {
    this.#read()
    return this.#outcome?.error
  }

  /** There is neither an answer nor a failure yet. */
  get isAwaited() {
    this.#read()
    return this.#outcome === undefined
  }

  /** Ends with the first answer or failure; absent when nobody waits for one. */
  get arrival() {
    return this.#outcome ? undefined : this.#arrival
  }

  /** Asks again, unless nobody reads the answer. Ends with one that was asked for after this call. */
  refresh = async () => {
    await this.#load?.()
  }

  async #loadNow(tell: () => void) {
    const isCurrent = this.#latest.begin()
    const outcome: Outcome<Value> = await this.#ask().then(
      (value) => ({ value }),
      (error: unknown) => ({ error }),
    )
    if (!isCurrent()) return
    const before = this.#outcome
    const isSame = JSON.stringify(before) === JSON.stringify(outcome)
    if (isSame && !outcome.error) return
    if (before && !isSame) this.#changed()
    this.#outcome = outcome
    tell()
  }

  /** What nobody follows grows old, and must not be shown to the next reader. */
  #forget() {
    this.#load = undefined
    this.#arrival = undefined
    this.#outcome = undefined
    this.#latest.invalidate()
  }
}
