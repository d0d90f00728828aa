// A set that forgets each key some time after it was added.

export class RecentKeys {
  readonly #deadlines = new Map<string, number>()
  readonly #lifetime: number

  constructor(lifetime: number) {
    this.#lifetime = lifetime
  }

  add(key: string) {
    for (const known of this.#deadlines.keys()) if (!this.has(known)) this.#deadlines.delete(known)
    this.#deadlines.set(key, performance.now() + this.#lifetime)
  }

  has(key: string) {
    return (this.#deadlines.get(key) ?? 0) > performance.now()
  }

  /** Answers whether the key was there, and forgets it. */
  take(key: string) {
    return this.has(key) && this.#deadlines.delete(key)
  }

  clear() {
    this.#deadlines.clear()
  }
}
