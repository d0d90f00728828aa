/*
 * Checks when a store rebuilds and what it then holds, using a small store whose value is a list
 * of strings. Transforms push strings, and `built` gains a name whenever a rebuild reaches
 * `finalize`, so its length counts rebuilds. Registrations attach to the scope of the test unless
 * they are given one of their own.
 */
import { it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber, Scope } from "effect"
import { expect } from "vitest"
import * as State from "./state.ts"
import { recordLogs } from "./testing/services.ts"

/**
 * The draft is the value itself, so a push edits the list. Stores that share one `built` array
 * reveal the order of their rebuilds.
 */
const list = (name = "list", built: Array<string> = []) => {
  const store = State.create({
    initial: (): Array<string> => [],
    draft: (value) => value,
    finalize: () => Effect.sync(() => built.push(name)),
  })
  return { ...store, built, add: (text: string) => store.transform((draft) => draft.push(text)) }
}

it.effect("applies the live transforms in order, and forgets one with its scope", () =>
  Effect.gen(function* () {
    const store = list()
    const a = yield* store.add("a")
    yield* store.transform((draft) => Effect.sync(() => draft.push("b")))
    yield* Effect.scoped(
      Effect.andThen(
        store.add("c"),
        Effect.sync(() => expect(store.get()).toEqual(["a", "b", "c"])),
      ),
    )
    yield* Effect.all([a.dispose, a.dispose, store.add("a")])
    expect(store.get()).toEqual(["b", "a"])
    // Three registrations, the end of the inner scope, the first dispose and the last add make 3 +
    // 1 + 1 + 1 = 6. The second dispose finds its record gone and rebuilds nothing.
    expect(store.built).toHaveLength(6)
  }),
)

it.effect("rebuilds each store once at the end of the outermost batch, and none after a failure", () =>
  Effect.gen(function* () {
    const built: Array<string> = []
    const [first, second] = [list("first", built), list("second", built)]
    yield* State.batch(
      Effect.gen(function* () {
        // The inner batch joins the outer one, so nothing is built yet. The pending set keeps one
        // reload per store, in order of first touch: second, then first.
        yield* State.batch(Effect.all([second.add("a"), first.add("b"), second.add("c")]))
        expect(built).toEqual([])
      }),
    )
    yield* Effect.flip(State.batch(Effect.andThen(first.add("d"), Effect.fail("no"))))
    expect([built, first.get()]).toEqual([["second", "first"], ["b"]])
  }),
)

it.effect("takes the end of a scope into the batch in which it closes, not the one in which it was filled", () =>
  Effect.gen(function* () {
    const store = list()
    const scope = yield* Scope.make()
    yield* State.batch(Scope.provide(Effect.all([store.add("a"), store.add("b")]), scope))
    // Both finalizers run in this batch and share a rebuild: one for filling and one for closing
    // make 2.
    yield* State.batch(Scope.close(scope, Exit.void))
    expect([store.get(), store.built.length]).toEqual([[], 2])
  }),
)

it.effect("applies what work registers after the batch that started it has ended", () =>
  Effect.gen(function* () {
    const store = list()
    const later = yield* Deferred.make<void>()
    // The fork inherits the batch, which has ended before `later` is done. So `add` must rebuild
    // at once: nobody runs a reload that joins an ended batch.
    const work = yield* State.batch(Effect.forkScoped(Effect.andThen(Deferred.await(later), store.add("late"))))
    yield* Deferred.succeed(later, undefined)
    yield* Fiber.join(work)
    expect(store.get()).toEqual(["late"])
  }),
)

it.effect("keeps its value when a transform throws", () =>
  Effect.gen(function* () {
    const store = list()
    yield* store.add("a")
    const broken = store.transform((draft) => draft.push(JSON.parse("{")))
    expect(Exit.hasDies(yield* Effect.exit(broken))).toBe(true)
    expect(store.get()).toEqual(["a"])
  }),
)

it.effect(
  "lets readers wait for the first rebuild of their own registry only, and goes on after one that fails",
  () => {
    const { logs, layer } = recordLogs()
    return Effect.gen(function* () {
      const [broken, quick, slow] = [list(), list(), list()]
      const feed = yield* Deferred.make<void>()
      yield* State.fill(
        { broken, quick, slow },
        Effect.gen(function* () {
          yield* Effect.yieldNow
          yield* broken.transform(() => Effect.fail("no"))
          // This read must not wait, as the latch of `slow` opens only after this task. It gets
          // the initial empty list, hence the 0.
          yield* quick.add(`while filling: ${(yield* slow.read).length}`)
          // Holds up the rebuild of `slow`, the last in order, while `broken` and `quick` are
          // already readable.
          yield* slow.transform((draft) => Effect.map(Deferred.await(feed), () => draft.push("fed")))
        }),
      )
      const waiting = yield* Effect.forkChild(slow.read, { startImmediately: true })
      expect([yield* broken.read, yield* quick.read]).toEqual([[], ["while filling: 0"]])
      yield* Deferred.succeed(feed, undefined)
      expect(yield* Fiber.join(waiting)).toEqual(["fed"])
      expect(logs).toEqual([expect.stringContaining('"name":"broken"')])
    }).pipe(Effect.provide(layer))
  },
)
