// Requests that wait for the user's answer, in the order in which they were made. Whoever answers one claims it first,
// so that of two answers only one acts.
import { Deferred, Effect, type Scope } from "effect"

export interface Item<Value, A, E> {
  readonly id: string
  readonly value: Value
  readonly waiter: Deferred.Deferred<A, E>
}

export interface Pending<Value, A, E> {
  /** Adds a request, then announces it. One that could not be announced is not kept. */
  readonly open: (id: string, value: Value, announce: Effect.Effect<unknown>) => Effect.Effect<Item<Value, A, E>>
  /** Opens a request and waits for its answer. However the wait ends, the request is gone afterwards. */
  readonly ask: (id: string, value: Value, announce: Effect.Effect<unknown>) => Effect.Effect<A, E>
  readonly get: (id: string) => Item<Value, A, E> | undefined
  readonly list: () => ReadonlyArray<Item<Value, A, E>>
  /** Takes a request out. Answers false when it was taken out already. */
  readonly claim: (item: Item<Value, A, E>) => boolean
}

/** When the scope closes, all that wait, and all that ask later, fail with `ended`. */
export const make = Effect.fnUntraced(function* <Value, A, E>(
  subject: string,
  ended: () => E,
): Effect.fn.Return<Pending<Value, A, E>, never, Scope.Scope> {
  const items = new Map<string, Item<Value, A, E>>()
  let isOver = false
  yield* Effect.addFinalizer(() => {
    isOver = true
    const waiting = [...items.values()]
    items.clear()
    return Effect.forEach(waiting, ({ waiter }) => Deferred.fail(waiter, ended()), { discard: true })
  })

  const claim = (item: Item<Value, A, E>) => items.get(item.id) === item && items.delete(item.id)
  const drop = (item: Item<Value, A, E>) => Effect.sync(() => void claim(item))

  const open = Effect.fnUntraced(function* (id: string, value: Value, announce: Effect.Effect<unknown>) {
    if (items.has(id)) return yield* Effect.die(new Error(`Duplicate pending ${subject} ID: ${id}`))
    const item = { id, value, waiter: Deferred.makeUnsafe<A, E>() }
    if (isOver) return yield* Effect.as(Deferred.fail(item.waiter, ended()), item)
    items.set(id, item)
    yield* Effect.onError(announce, () => drop(item))
    return item
  }, Effect.uninterruptible)

  return {
    open,
    ask: (...request) => Effect.acquireUseRelease(open(...request), ({ waiter }) => Deferred.await(waiter), drop),
    get: (id) => items.get(id),
    list: () => [...items.values()],
    claim,
  }
})

/** Does what an answer takes, then hands it to a claimed request. Should that fail, the waiter fails too. */
export const settle = <A, E>(
  { waiter }: Item<unknown, A, E>,
  work: Effect.Effect<unknown>,
  answer: Effect.Effect<A, E>,
): Effect.Effect<void> =>
  work.pipe(
    Effect.onError((cause) => Deferred.failCause(waiter, cause)),
    Effect.andThen(Deferred.complete(waiter, answer)),
    Effect.asVoid,
  )
