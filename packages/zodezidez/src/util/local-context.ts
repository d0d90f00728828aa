// A value that follows ordinary asynchronous code: whatever a function starts, directly or through promises and
// timers, sees the value that the function was given.
import { AsyncLocalStorage } from "node:async_hooks"

export class NotFound extends Error {
  constructor(name: string) {
    super(`No context found for ${name}`)
    this.name = name
  }
}

export interface LocalContext<T> {
  /** The current value; throws `NotFound` where there is none. */
  readonly use: () => T
  readonly provide: <R>(value: T, run: () => R) => R
}

export const create = <T extends object>(name: string): LocalContext<T> => {
  const storage = new AsyncLocalStorage<T>()
  return {
    use: () => {
      const value = storage.getStore()
      if (value === undefined) throw new NotFound(name)
      return value
    },
    provide: (value, run) => storage.run(value, run),
  }
}
