/*
 * Tests the sign-in service with invented plugins and the real credential service. `withMethods`
 * turns pairs of provider and methods into plugins, and `oauth` builds a method whose outcome the
 * test chooses. The tests follow the path of a sign-in: methods are listed, `authorize` starts one
 * and leaves it pending for the provider, and `callback` finishes it and stores a credential,
 * which is read back through `Auth`.
 */
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import type { AuthMethod, Authorization, OAuthResult } from "@zodezidez-ai/plugin"
import { Effect, Layer } from "effect"
import { describe, expect } from "vitest"
import * as Auth from "../auth/index.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as Plugin from "../plugin/index.ts"
import * as ProviderAuth from "./auth.ts"

/** Runs a task in a server whose plugins declare these methods, one plugin for each pair. */
const withMethods =
  (...declared: ReadonlyArray<readonly [provider: string, methods: ReadonlyArray<AuthMethod>]>) =>
  <A, E>(task: Effect.Effect<A, E, ProviderAuth.Service | Auth.Service>) => {
    const hooks = declared.map(([provider, methods]) => ({ auth: { provider, methods } }))
    // The leading `{}` is a plugin without sign-in methods, which has to be skipped.
    const plugins = Layer.mock(Plugin.Service, { list: () => Effect.succeed([{}, ...hooks]) })
    // `Layer.fresh` has the services built anew instead of shared, so no pending sign-in is left
    // from another test.
    return task.pipe(
      Effect.provideService(InstanceRef, { directory: "/project", worktree: "/", project: {} as any }),
      Effect.provide(
        Layer.fresh(LayerNode.compile(LayerNode.group([Auth.node, ProviderAuth.node]), [[Plugin.node, plugins]])),
      ),
    )
  }

const apiKey: AuthMethod = { type: "api", label: "Key" }
/**
 * `finish` receives the code and decides the result, so one helper serves successes, failures and
 * malformed answers.
 */
const oauth = (method: "auto" | "code", finish: (code?: string) => OAuthResult): AuthMethod => ({
  type: "oauth",
  label: method,
  authorize: async () => {
    const callback = async (code?: string) => finish(code)
    return { url: "http://sign-in", instructions: "Go", method, callback } as Authorization
  },
})

describe("methods", () => {
  const when = { key: "host", op: "eq", value: "own" } as const
  const text = { type: "text", key: "url", message: "Address", when } as const
  const select = { type: "select", key: "host", message: "Host", options: [{ label: "Own", value: "own" }] } as const

  it.effect("are those of the last plugin for a provider, without what only the plugin can use", () =>
    Effect.gen(function* () {
      // `toStrictEqual` also tells a missing key from one that is `undefined`, so the empty
      // placeholder and `validate` must be gone altogether. The second declaration for `a`
      // replaces the first, and `broken`, whose method has no label, is absent without harming the
      // others.
      expect(yield* ProviderAuth.use.methods()).toStrictEqual({
        a: [{ type: "api", label: "Key", prompts: [select, text] }],
        b: [{ type: "api", label: "Key" }],
      })
    }).pipe(
      withMethods(
        ["a", []],
        ["b", [apiKey]],
        ["broken", [{ type: "api" } as AuthMethod]],
        ["a", [{ ...apiKey, prompts: [select, { ...text, placeholder: "", validate: () => "no" }] }]],
      ),
    ),
  )
})

describe("authorize", () => {
  const asking: AuthMethod = {
    ...oauth("auto", () => ({ type: "failed" })),
    prompts: [{ type: "text", key: "url", message: "Address", validate: (text) => (text ? undefined : "Needed") }],
  }
  it.effect("checks the answers that are given", () =>
    Effect.gen(function* () {
      const authorize = (method: number, inputs?: Record<string, string>) =>
        ProviderAuth.use.authorize({ providerID: "a", method, ...(inputs && { inputs }) })
      // An empty answer is still a given answer, so it reaches the plugin's check.
      const error = yield* Effect.flip(authorize(1, { url: "" }))
      expect(error).toMatchObject({ _tag: "ProviderAuthValidationFailed", field: "url", message: "Needed" })
      // Without an answer for `url` there is nothing to check. The plugin's callback must not
      // appear in what is returned.
      expect(yield* authorize(1, {})).toEqual({ url: "http://sign-in", instructions: "Go", method: "auto" })
      // Method 0 only asks for a key, so there is no address to open.
      expect(yield* authorize(0)).toBeUndefined()
      expect(yield* Effect.flip(authorize(2))).toMatchObject({ _tag: "ProviderAuthMethodUnknown" })
      // Every plain object inherits a `constructor`, so a lookup in one would find something here.
      const inherited = ProviderAuth.use.authorize({ providerID: "constructor", method: 0 })
      expect(yield* Effect.flip(inherited)).toMatchObject({ _tag: "ProviderAuthMethodUnknown" })
    }).pipe(withMethods(["a", [apiKey, asking]])),
  )
})

describe("callback", () => {
  const tokens = { refresh: "r", access: "a", expires: 5, accountId: "me" }

  // Tokens win over a key when both are present. A success that brings neither, or a value the
  // credential schema rejects, fails and stores nothing.
  it.effect.each<{ result: OAuthResult; stored: unknown }>([
    {
      result: { type: "success", key: "k", metadata: { x: "y" } },
      stored: { type: "api", key: "k", metadata: { x: "y" } },
    },
    { result: { type: "success", provider: "a", ...tokens }, stored: { type: "oauth", ...tokens } },
    { result: { type: "success", key: "k", ...tokens } as OAuthResult, stored: { type: "oauth", ...tokens } },
    { result: { type: "failed" }, stored: undefined },
    { result: { type: "success" } as OAuthResult, stored: undefined },
    // Nobody could read it back.
    { result: { type: "success", ...tokens, expires: Number.NaN }, stored: undefined },
  ])("of $result stores $stored", ({ result, stored }) =>
    Effect.gen(function* () {
      // The cases share one provider id, so a credential from an earlier case could otherwise be
      // taken for this one's.
      yield* Auth.use.remove("a")
      yield* ProviderAuth.use.authorize({ providerID: "a", method: 0 })
      const callback = ProviderAuth.use.callback({ providerID: "a", method: 0 })
      if (stored) yield* callback
      else expect(yield* Effect.flip(callback)).toMatchObject({ _tag: "ProviderAuthOauthCallbackFailed" })
      // Checked after failures too, where the store has to remain empty.
      expect(yield* Auth.use.get("a")).toEqual(stored)
    }).pipe(withMethods(["a", [oauth("auto", () => result)]])),
  )

  it.effect("needs a sign-in that has begun, and its code", () =>
    Effect.gen(function* () {
      const callback = (code?: string) => ProviderAuth.use.callback({ providerID: "a", method: 0, code })
      // Nothing has been authorized yet, so even a good code is of no use.
      expect(yield* Effect.flip(callback("c"))).toMatchObject({ _tag: "ProviderAuthOauthMissing", providerID: "a" })
      yield* ProviderAuth.use.authorize({ providerID: "a", method: 0 })
      // Method 1 is an API key and starts no sign-in, so the one of method 0 stays pending.
      yield* ProviderAuth.use.authorize({ providerID: "a", method: 1 })
      // An empty code counts as none, and the sign-in survives the refusal: the next call
      // completes it.
      expect(yield* Effect.flip(callback(""))).toMatchObject({ _tag: "ProviderAuthOauthCodeMissing" })
      yield* callback("secret")
      // `finish` returns the code as the key, which proves that the code reached the plugin.
      expect(yield* Auth.use.get("a")).toEqual({ type: "api", key: "secret" })
    }).pipe(withMethods(["a", [oauth("code", (key = "") => ({ type: "success", key })), apiKey]])),
  )
})
