/*
 * Checks which values the provider and model schemas accept, and what their `empty` builders fill
 * in. The table passed to `testRecords` pairs a schema with a value that holds its required fields
 * and, where there are any, a set of optional ones. `request` and `empty` are shared between
 * entries, so a change to either reaches several cases.
 */
import { Schema } from "effect"
import { expect, it } from "vitest"
import * as Model from "./model.ts"
import * as Provider from "./provider.ts"
import { testRecords } from "./testing.ts"

/**
 * The body mixes an array, a number, null and a nested object because `Provider.Request` takes any
 * JSON value under a body key, while headers take strings only.
 */
const request = { headers: { "x-team": "a" }, body: { nested: [1, null, { deep: true }] } }
const empty = Model.Info.empty(Provider.ID.openai, Model.ID.make("gpt"))

testRecords([
  [
    "an API behind an SDK package",
    Provider.Api,
    { type: "aisdk", package: "some-sdk" },
    { url: "https://example.test", settings: { region: "eu" } },
  ],
  ["a native API", Provider.Api, { type: "native", settings: {} }, { url: "https://example.test" }],
  [
    "a provider",
    Provider.Info,
    { id: "some", name: "Some", api: { type: "native", settings: {} }, request },
    { integrationID: "other", disabled: true },
  ],
  ["the empty provider", Provider.Info, Provider.Info.empty(Provider.ID.googleVertex)],
  ["a model reference", Model.Ref, { id: "m", providerID: "some" }, { variant: "high" }],
  [
    "a price",
    Model.Cost,
    { input: 1.25, output: 10, cache: { read: 0.1, write: 0 } },
    { tier: { type: "context", size: 200_000 } },
  ],
  [
    "a model",
    Model.Info,
    {
      ...empty,
      api: { id: "m-2026", type: "aisdk", package: "some-sdk" },
      request: { ...request, variant: "low" },
      variants: [{ id: "high", ...request }],
      limit: { context: 10, input: 8, output: 2 },
    },
    { family: "m" },
  ],
  ["the empty model", Model.Info, empty],
])

it("names the empty records after their ids", () => {
  expect(Provider.Info.empty(Provider.ID.openai)).toMatchObject({ id: "openai", name: "openai" })
  // `toMatchObject` compares only the listed keys. The one id "gpt" must turn up three times: as
  // the id, the name and the id within `api`.
  expect(empty).toMatchObject({ id: "gpt", providerID: "openai", name: "gpt", api: { id: "gpt", type: "native" } })
})

// Each input has a single fault, so the throw can come from nothing else: a Date is no JSON value,
// and the header value 3 is no string.
it("keeps a request's body to what JSON can say", () => {
  const decode = Schema.decodeUnknownSync(Provider.Request)
  expect(() => decode({ headers: {}, body: { at: new Date() } })).toThrow()
  expect(() => decode({ headers: { retries: 3 }, body: {} })).toThrow()
})
