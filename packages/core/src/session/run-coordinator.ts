// Keeps to one drain at a time for each key, and decides when another follows. It knows nothing of sessions. Its state
// changes in synchronous steps only, so it needs no lock.
import { Deferred, Effect, Exit, Fiber, FiberSet, type Scope } from "effect"

export interface Coordinator<Key, E> {
  /** The keys whose drain runs, is about to, or is being stopped. */
  readonly active: Effect.Effect<ReadonlySet<Key>>
  /** Joins the running drain, or starts a forced one, and ends as that ends. A caller that gives up stops nothing. */
  readonly run: (key: Key) => Effect.Effect<void, E>
  /** Starts a drain, or has one more follow the running one. Never waits. */
  readonly wake: (key: Key) => Effect.Effect<void>
  /** Forgets earlier wakes, and waits until the drain has ended. */
  readonly interrupt: (key: Key) => Effect.Effect<void>
}

interface Entry<E> {
  /** The end of the entry's last drain. */
  readonly done: Deferred.Deferred<void, E>
  pendingWake: boolean
  stopping: boolean
  owner?: Fiber.Fiber<void, E>
}

/** Drains belong to the scope, and take nothing from the task that asks for them. */
export const make = Effect.fnUntraced(function* <Key, E>({
  drain,
}: {
  readonly drain: (key: Key, force: boolean) => Effect.Effect<void, E>
}): Effect.fn.Return<Coordinator<Key, E>, never, Scope.Scope> {
  const fork = yield* FiberSet.makeRuntime<never, void, E>()
  const entries = new Map<Key, Entry<E>>()

  const start = (key: Key, entry: Entry<E>, force: boolean) => {
    // The drain begins only after its owner is recorded.
    entry.owner = fork(Effect.flatMap(Effect.yieldNow, () => drain(key, force)))
    entry.owner.addObserver((exit) => settle(key, entry, exit))
  }

  const open = (key: Key, force: boolean) => {
    const entry: Entry<E> = { done: Deferred.makeUnsafe(), pendingWake: false, stopping: false }
    entries.set(key, entry)
    start(key, entry, force)
    return entry
  }

  const settle = (key: Key, entry: Entry<E>, exit: Exit.Exit<void, E>) => {
    if (entry.pendingWake && !entry.stopping && Exit.isSuccess(exit)) {
      entry.pendingWake = false
      return start(key, entry, false)
    }
    if (entry.pendingWake) open(key, false)
    else entries.delete(key)
    Deferred.doneUnsafe(entry.done, exit)
  }

  const run = (key: Key): Effect.Effect<void, E> =>
    Effect.suspend(() => {
      const { done, stopping } = entries.get(key) ?? open(key, true)
      return stopping ? Effect.andThen(Deferred.await(done), run(key)) : Deferred.await(done)
    })

  return {
    active: Effect.sync(() => new Set(entries.keys())),
    run,
    wake: (key) =>
      Effect.sync(() => {
        const entry = entries.get(key)
        if (entry) entry.pendingWake = true
        else open(key, false)
      }),
    interrupt: (key) =>
      Effect.suspend(() => {
        const entry = entries.get(key)
        if (!entry?.owner) return Effect.void
        entry.stopping = true
        entry.pendingWake = false
        return Fiber.interrupt(entry.owner)
      }),
  }
})
