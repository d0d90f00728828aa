// Lets tasks wait for the next time that something happens to a key. Take `next` before looking at what may change:
// then nothing that happens in between is missed.
import { Deferred, Effect } from "effect"

export class Signals<Key> {
  readonly #waiting = new Map<Key, Deferred.Deferred<void>>()

  next(key: Key): Effect.Effect<void> {
    const waiting = this.#waiting.get(key) ?? Deferred.makeUnsafe<void>()
    this.#waiting.set(key, waiting)
    return Deferred.await(waiting)
  }

  fire(key: Key) {
    const waiting = this.#waiting.get(key)
    this.#waiting.delete(key)
    if (waiting) Deferred.doneUnsafe(waiting, Effect.void)
  }
}
