/*
 * Checks that `makeRuntime` builds nothing until the first call, that two runtimes over the same
 * layer object share one build, and that a failing effect rejects the promise.
 */
import { Context, Effect, Layer } from "effect"
import { expect, it } from "vitest"
import { makeRuntime } from "./runtime.ts"

class Counter extends Context.Service<Counter, { readonly number: Effect.Effect<number> }>()("test/Counter") {}

it("runtimes are built on first use and share what they have in common", async () => {
  let built = 0
  // The count rises when the layer is built, not when `number` is run.
  const layer = Layer.sync(Counter, () => ({ number: Effect.succeed(++built) }))
  const [first, second] = [makeRuntime(Counter, layer), makeRuntime(Counter, layer)]
  expect(built).toBe(0)
  expect(first.runSync((counter) => counter.number)).toBe(1)
  expect(await Promise.all([first, second].map((each) => each.runPromise((counter) => counter.number)))).toEqual([1, 1])
  await expect(second.runPromise(() => Effect.fail(new Error("broken")))).rejects.toThrow("broken")
})
