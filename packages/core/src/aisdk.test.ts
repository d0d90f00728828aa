/*
 * Drives the bridge with hooks that hand out fake SDK objects, so that no SDK package is needed.
 * The tests of the bridge follow a model through the SDK hooks, the language hooks and the two
 * caches, and check what is reused, what a failure leaves behind and when a plugin's hooks stop.
 * The tests under "options" skip the bridge: they call `prepareOptions` directly and send requests
 * through the `fetch` that it returns, with a fake one underneath.
 */
import { it } from "@effect/vitest"
import { Effect, type Scope } from "effect"
import { describe, expect, vi } from "vitest"
import { prepareOptions } from "./aisdk/options.ts"
import * as AISDK from "./aisdk.ts"
import * as LayerNode from "./effect/layer-node.ts"
import { fromPromise } from "./plugin/promise.ts"
import * as Plugin from "./plugin.ts"
import type { SDK } from "./provider/sdk/object.ts"
import { sdkModel } from "./testing/catalog-model.ts"
import { servicesAt } from "./testing/services.ts"

/**
 * The model it returns tells which SDK made it and for which id. It is a new object at each call,
 * so a `toBe` comparison shows whether the bridge reused one.
 */
const named = (name: string) => ({ languageModel: (id: string) => ({ name, id }) }) as unknown as SDK

/**
 * Provides the services for each test separately, so no cached model or registered hook carries
 * over. Hooks live in the test's scope unless a test disposes of them sooner.
 */
const test = (
  name: string,
  body: (bridge: AISDK.Interface) => Generator<Effect.Effect<any, any, Plugin.Service | Scope.Scope>, void, any>,
) =>
  it.effect(name, () =>
    AISDK.Service.use((bridge) => Effect.gen(() => body(bridge))).pipe(
      Effect.provide(servicesAt("/project", LayerNode.group([AISDK.node, Plugin.node]))),
    ),
  )

test("makes one model for each variant, and one SDK object for the same options", function* (bridge) {
  const made = vi.fn(() => named("sdk"))
  yield* bridge.hook.sdk((event) => {
    event.sdk = made()
  })
  const first = yield* bridge.language(sdkModel("p/m", "x"))
  expect(first).toEqual({ name: "sdk", id: "m" })
  // A missing variant counts as "default", so both requests have the key "p/m/default".
  expect(yield* bridge.language(sdkModel("p/m", "x", { variant: "default" }))).toBe(first)
  // The variant gives a new key for the language model, but the SDK is looked up by provider, api
  // and options. These are unchanged, so the hook is not called again.
  expect(yield* bridge.language(sdkModel("p/m", "x", { variant: "high" }))).not.toBe(first)
  expect(made).toHaveBeenCalledTimes(1)
  // The body ends up in the options and so in the SDK's key, which calls for a second SDK.
  yield* bridge.language(sdkModel("p/m", "x", { variant: "low", body: { apiKey: "other" } }))
  expect(made).toHaveBeenCalledTimes(2)
})

test("names the provider and the cause of every failure, and remembers none", function* (bridge) {
  const model = sdkModel("p/m", "x")
  // Flips the error into the result and flattens it to one string. A call that succeeds would fail
  // the test here.
  const failure = (asked = model) =>
    Effect.map(Effect.flip(bridge.language(asked)), ({ _tag, providerID, cause }) => `${_tag} ${providerID} ${cause}`)
  expect(yield* failure({ ...model, api: { id: model.id, type: "native", settings: {} } })).toBe(
    "AISDK.InitError p Error: Unsupported api native",
  )
  expect(yield* failure()).toContain("No AISDK provider plugin returned an SDK")
  // The callback throws instead of returning a failed effect. That is a defect, which the bridge
  // has to turn into an `InitError`.
  const throwing = yield* bridge.hook.sdk(() => JSON.parse("{"))
  expect(yield* failure()).toContain("SyntaxError")
  // Callbacks run in the order of registration, so this one would stop each later run before the
  // next hook was reached.
  yield* throwing.dispose
  yield* bridge.hook.sdk((event) => Object.assign(event, { sdk: named("sdk") }))
  // By the time this hook fails the SDK has been stored; the language model has not.
  const failing = yield* bridge.hook.language(() => Effect.fail("refused"))
  expect(yield* failure()).toBe("AISDK.InitError p refused")
  yield* failing.dispose
  // The same model failed three times above and works now, as only a success is stored. With no
  // language hook left, the model comes from the SDK itself.
  expect(yield* bridge.language(model)).toEqual({ name: "sdk", id: "m" })
})

test("a plugin's hooks are awaited, hand on their options and result only, and end with it", function* (bridge) {
  const plugins = yield* Plugin.Service
  const { effect } = fromPromise({
    id: "own",
    setup: async ({ aisdk }) => {
      await aisdk.sdk(async (event) => {
        // Yields to the event loop before the option is set. If the hook were not awaited, the
        // language hook would append "undefined" to the id.
        await new Promise(setImmediate)
        event.options.added = "!"
        // Must have no effect outside this callback: the next hook still names its SDK after the
        // package "x".
        Object.assign(event, { package: "changed" })
      })
      await aisdk.sdk((event) => {
        event.sdk = named(event.package)
      })
      await aisdk.language((event) => {
        event.language = event.sdk.languageModel(event.model.id + event.options.added)
      })
    },
  })
  yield* plugins.add(Plugin.ID.make("own"), effect)
  expect(yield* bridge.language(sdkModel("p/m", "x"))).toEqual({ name: "x", id: "m!" })
  yield* plugins.remove(Plugin.ID.make("own"))
  // Asks for another model, because "p/m" is cached and would be answered without any hook.
  expect(yield* Effect.flip(bridge.language(sdkModel("p/n", "x")))).toBeInstanceOf(AISDK.InitError)
})

describe("options", () => {
  it("come from the settings, then the body, then the address", () => {
    const settings = { a: 1, b: 1, baseURL: "http://settings" }
    // Each source overrides the one before: `b` is 1 in the settings and 2 in the body, so 2
    // remains, and the model's address replaces the `baseURL` of the settings. `chunkTimeout` goes
    // to the limits and is not handed on.
    const model = sdkModel("p/m", "x", { url: "http://api", settings, body: { b: 2, chunkTimeout: 5, timeout: 9 } })
    const fetch = expect.any(Function)
    expect(prepareOptions(model, "x")).toEqual({ name: "p", a: 1, b: 2, timeout: 9, baseURL: "http://api", fetch })
  })

  it("have the model's headers, under those of the body", () => {
    const model = sdkModel("p/m", "x", { headers: { a: "model", b: "model" }, body: { headers: { b: "body" } } })
    expect(prepareOptions(model, "x").headers).toEqual({ a: "model", b: "body" })
  })

  // An id is removed only for a package that uses the Responses API and a request that does not
  // store: the first row loses it, the second stores, and the third is for another package.
  it.each([
    ["@ai-sdk/openai", undefined, { type: "reasoning" }],
    ["@ai-sdk/azure", true, { id: "1", type: "reasoning" }],
    ["@ai-sdk/xai", false, { id: "1", type: "reasoning" }],
  ])("for %s with store %s send the item %j", async (name, store, item) => {
    // Answers with the request's own body, so the response shows what would have been sent.
    const echo = async (_: unknown, init: RequestInit) => new Response(init.body)
    const { fetch } = prepareOptions(sdkModel("p/m", name, { body: { fetch: echo } }), name)
    const body = JSON.stringify({ store, input: [{ id: "1", type: "reasoning" }, "text"] })
    expect((await (await fetch("http://api", { method: "POST", body })).json()).input).toEqual([item, "text"])
  })

  // Each row leaves one limit in force, so the message tells which of them ended the stream.
  it.each([
    [{ chunkTimeout: 5, timeout: false }, "SSE read timed out"],
    [{ chunkTimeout: 0, timeout: 5 }, "aborted due to timeout"],
  ])("with %j end a silent stream", async (limits, message) => {
    const silent = async (_: unknown, { signal }: RequestInit) => {
      // Sends nothing and never closes; it ends with an error once the signal aborts.
      const body = new ReadableStream({
        start: (stream) => signal?.addEventListener("abort", () => stream.error(signal.reason)),
      })
      return new Response(body, { headers: { "content-type": "text/event-stream" } })
    }
    const { fetch } = prepareOptions(sdkModel("p/m", "x", { body: { ...limits, fetch: silent } }), "x")
    // The response itself arrives at once. It is reading the body that has to fail.
    await expect((await fetch("http://api")).text()).rejects.toThrow(message)
  })
})
