// Exclusion by key inside this process: one task at a time for each key, others in parallel.
import { Effect, Semaphore } from "effect"

export interface KeyedMutex {
  readonly withLock: (key: string) => <A, E, R>(effect: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>
  /** How many keys are held or waited for. */
  readonly size: number
}

export const makeUnsafe = (): KeyedMutex => {
  const entries = new Map<string, { readonly semaphore: Semaphore.Semaphore; users: number }>()
  return {
    withLock: (key) => (effect) =>
      Effect.suspend(() => {
        const entry = entries.get(key) ?? { semaphore: Semaphore.makeUnsafe(1), users: 0 }
        entries.set(key, entry)
        entry.users++
        const leave = Effect.sync(() => {
          if (--entry.users === 0) entries.delete(key)
        })
        return Effect.ensuring(entry.semaphore.withPermit(effect), leave)
      }),
    get size() {
      return entries.size
    },
  }
}

export const make = Effect.sync(makeUnsafe)
