/*
 * Checks the three catalogue rules with tables of cases: whether a provider can be reached, what
 * API a model ends up with, and which model counts as small. Two builders lay a row's changes over
 * an empty provider or model, so a row names only what its case depends on. The rules are called
 * directly, without services, and the time is passed in as a fixed number, so ages don't shift
 * with the clock.
 */
import * as Model from "@zodezidez/schema/model"
import * as Provider from "@zodezidez/schema/provider"
import { expect, it } from "vitest"
import { isAvailable, project, smallModel } from "./rules.ts"

/**
 * The changes replace whole top-level keys, which is why `withKey` also has to carry `headers`.
 */
const provider = (changes: object = {}) => ({ ...Provider.Info.empty(Provider.ID.make("p")), ...changes })
const model = (id: string, changes: object = {}) => ({
  ...Model.Info.empty(provider().id, Model.ID.make(id)),
  ...changes,
})
const withKey = { request: { headers: {}, body: { apiKey: "k" } } }

it.each([
  ["without any integration", {}, {}, true],
  ["whose own integration is not connected", {}, { p: [] }, false],
  ["whose own integration is connected", {}, { p: [{}] }, true],
  ["with a key", withKey, { p: [] }, true],
  ["with a key, but disabled", { ...withKey, disabled: true }, {}, false],
  ["that names a missing integration", { integrationID: "q" }, { p: [{}] }, false],
  ["that names a connected integration", { integrationID: "q" }, { p: [], q: [{}] }, true],
])("a provider %s", (_, changes, known, expected) => {
  // `isAvailable` reads nothing but the number of connections, so an empty object will do for one.
  const integrations = new Map(Object.entries(known).map(([id, connections]) => [id, { connections } as never]))
  expect(isAvailable(provider(changes), integrations)).toBe(expected)
})

/**
 * `b` is set on both sides, to show that the model's value wins, while `a` comes through from the
 * provider.
 */
const inherited = { type: "aisdk", package: "p", url: "https://p", settings: { a: 1, b: 1 } }
const sdk = { type: "aisdk", package: "m", settings: { b: 2 } }
it.each([
  [{ type: "native", settings: {} }, inherited],
  [
    { type: "native", url: "https://m", settings: {} },
    { type: "native", url: "https://m", settings: {} },
  ],
  [sdk, { ...sdk, url: "https://p", settings: { a: 1, b: 2 } }],
  [
    { ...sdk, url: "https://m" },
    { ...sdk, url: "https://m", settings: { a: 1, b: 2 } },
  ],
])("a model with the API %j inherits", (api, expected) => {
  // The id is set in each case, so that taking over the provider's whole API is seen to keep the
  // model's own id.
  expect(project(model("m", { api: { id: "x", ...api } }), provider({ api: inherited })).api).toEqual({
    id: "x",
    ...expected,
  })
})

const month = 30 * 86_400_000
/**
 * Far enough from zero that the oldest model, 50 months of age, still has a positive release time.
 */
const now = 100 * month

// In the first row a-nano scores 0.5 / 0.6 * 0.8 + 12 / 12 * 0.2 = 0.87 and b-mini 0.8 + 2 / 12 *
// 0.2 = 0.83, so the dearer but newer one wins. In the third the free and the 19 months old model
// drop out, and of two equals the first is kept.
it.each<[string, Record<string, [cost: number, age: number]>, string | undefined]>([
  ["p", { "a-nano": [0.5, 12], "b-mini": [0.6, 2] }, "b-mini"],
  ["p", { "gemini-pro": [0.1, 1], "gemini-flash": [5, 9] }, "gemini-flash"],
  ["p", { "free-mini": [0, 1], "old-mini": [1, 19], big: [9, 1], twin: [9, 1] }, "big"],
  ["zodezidez", { mini: [1, 1], "gpt-5-nano": [0, 50] }, "gpt-5-nano"],
  ["azure", { mini: [1, 1] }, undefined],
])("the small model of %s among %j", (providerID, given, expected) => {
  const capabilities = { tools: true, input: ["text"], output: ["text"] }
  const models = Object.entries(given).map(([id, [input, age]]) =>
    model(id, { capabilities, cost: [{ input, output: 0 }], time: { released: now - age * month } }),
  )
  expect(smallModel(providerID, new Map(models.map((each) => [each.id, each])), now)?.id).toBe(expected)
})
