/** A reactive value that mirrors itself as JSON under one key of the local storage and follows other windows. */

/** Turns the stored text (empty when the key is absent) into a valid value. Throwing counts as `undefined`. */
export type ParseStored<T> = (text: string) => T | undefined

export class PersistedValue<T> {
  readonly key: string
  readonly initial: T
  readonly parse: ParseStored<T>
  /** Observed deeply: a changed field is stored like a replaced value. */
  value: T
  #stop: (() => void) | undefined

  constructor(key: string, initial: T, parse: ParseStored<T> = JSON.parse) {
    this.key = key
    this.initial = initial
    this.parse = parse
    this.value = $state(this.read())
    this.#stop = $effect.root(() => {
      $effect(() => this.write(this.value))
      if (typeof window === "undefined") return
      window.addEventListener("storage", this.#follow)
      return () => window.removeEventListener("storage", this.#follow)
    })
  }

  reset(): void {
    this.value = this.initial
  }

  destroy(): void {
    this.#stop?.()
    this.#stop = undefined
  }

  read(): T {
    try {
      return this.#decode(window.localStorage.getItem(this.key) ?? "")
    } catch {
      // No storage here, or no access to it.
      return this.initial
    }
  }

  write(value: T): void {
    try {
      const text = JSON.stringify(value)
      // Skipping equal text ends the echo between windows.
      if (window.localStorage.getItem(this.key) !== text) window.localStorage.setItem(this.key, text)
    } catch {
      // A full or missing storage costs only the memory of this value after a restart; the page goes on.
    }
  }

  #decode(text: string): T {
    try {
      const value = this.parse(text)
      return value === undefined ? this.initial : value
    } catch {
      return this.initial
    }
  }

  #follow = (event: StorageEvent): void => {
    if (event.key !== this.key || event.storageArea !== window.localStorage) return
    const value = event.newValue === null ? this.initial : this.#decode(event.newValue)
    this.value = value
    // An unchanged primitive wakes no effect, yet a removed or invalid text must still be replaced.
    if (value === this.initial) this.write(value)
  }
}
