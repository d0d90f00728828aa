/*
 * Runs hand-written feed entries through the catalogue converters and compares the provider and
 * model records that come out. Two shared fixtures, a richly filled model and the provider that
 * holds it, serve several tests, which spread them into new objects instead of changing them. A
 * whole provider takes the path that adds models for request modes, a single entry the path that
 * fills in defaults, and a broken feed the path that collects failures. The last cases check how
 * fields of a request body become call options.
 */
import type * as ModelFeed from "@zodezidez/core/model-feed/record"
import { Schema } from "effect"
import { describe, expect, it } from "vitest"
import { model } from "../testing/provider.ts"
import * as Catalogue from "./catalogue.ts"
import * as Provider from "./record.ts"

const feedModel: ModelFeed.Model = {
  id: "gpt-5",
  name: "GPT-5",
  release_date: "2025-08-07",
  attachment: true,
  reasoning: true,
  temperature: false,
  tool_call: true,
  interleaved: "reasoning_content",
  modalities: { input: ["text", "image"], output: ["text"] },
  limit: { context: 400_000, output: 128_000 },
  cost: {
    input: 3,
    output: 15,
    cache_read: 0.3,
    tiers: [{ input: 6, output: 30, tier: { type: "context", size: 200_000 } }],
  },
  experimental: {
    modes: { fast: { cost: { input: 9, output: 45 }, provider: { body: { service_tier: "priority" } } } },
  },
}
const feed: ModelFeed.Provider = {
  id: "openai",
  name: "OpenAI",
  env: ["OPENAI_API_KEY"],
  npm: "@ai-sdk/openai",
  models: { "gpt-5": feedModel },
}

it("makes a model of each request mode", () => {
  const { models, ...provider } = Catalogue.fromModelFeedProvider(feed)
  expect(provider).toEqual({ id: "openai", source: "custom", name: "OpenAI", env: ["OPENAI_API_KEY"], options: {} })
  const { "gpt-5": base, "gpt-5-fast": fast } = models
  // The matches below look at listed fields only, so the schema is what vouches for the rest of
  // these records.
  expect(Object.values(models).every(Schema.is(Provider.Model))).toBe(true)
  expect(base).toMatchObject({
    api: { id: "gpt-5", url: "", npm: "@ai-sdk/openai" },
    capabilities: { input: { text: true, image: true, pdf: false }, interleaved: { field: "reasoning_content" } },
    cost: { input: 3, output: 15, cache: { read: 0.3, write: 0 } },
  })
  expect(Object.keys(base!.variants!)).toEqual(["minimal", "low", "medium", "high"])
  // The mode gives only input and output prices. `cost` fills its cache prices with 0 before the
  // merge, so the base's read price of 0.3 becomes 0, while the tiers stay because the mode names
  // none.
  expect(fast).toEqual({
    ...base,
    id: "gpt-5-fast",
    name: "GPT-5 Fast",
    options: { serviceTier: "priority" },
    cost: { ...base!.cost, input: 9, output: 45, cache: { read: 0, write: 0 } },
  })
})

it("fills in what a sparse entry leaves out", () => {
  const sparse = { id: "m", name: "M", limit: { context: 1, output: 1 } } as unknown as ModelFeed.Model
  const converted = Catalogue.fromModelFeedModel({ id: "p", name: "P", env: [], models: {} }, sparse)
  expect(Schema.is(Provider.Model)(converted)).toBe(true)
  expect(converted).toMatchObject({
    api: { npm: "@ai-sdk/openai-compatible" },
    capabilities: { toolcall: true, reasoning: false, input: { text: false } },
    cost: { input: 0, output: 0, cache: { read: 0, write: 0 } },
    status: "active",
    variants: {},
  })
  // `toMatchObject` lets extra keys pass. The key list shows that absent tiers leave no key
  // behind, not even one that holds undefined.
  expect(Object.keys(converted.cost)).toEqual(["input", "output", "cache"])
})

describe("variants", () => {
  // No declaration, or only a toggle, falls back to the variants derived from the model. An empty
  // list is an answer of its own and gives none, and a null effort gets the name "none".
  it.each([
    { declared: undefined, names: ["minimal", "low", "medium", "high"] },
    { declared: [], names: [] },
    { declared: [{ type: "toggle" as const }], names: ["minimal", "low", "medium", "high"] },
    { declared: [{ type: "effort" as const, values: [null, "high"] }], names: ["none", "high"] },
  ])("of a model that declares $declared", ({ declared, names }) => {
    const { variants } = Catalogue.fromModelFeedModel(feed, { ...feedModel, reasoning_options: declared })
    expect(Object.keys(variants!)).toEqual(names)
  })
})

it("reads what it can of a broken catalogue, and tells the rest", () => {
  // `gone` fails before its models can be listed, so it is reported without a model. `worse` has
  // no limit to read, and `worst` names a file where a package belongs. Its empty `experimental`
  // brings no modes, so it is reported once.
  const broken = {
    gone: null,
    openai: {
      ...feed,
      models: {
        bad: null,
        worse: { id: "worse" },
        worst: { ...feedModel, experimental: {}, provider: { npm: "file:///tmp/code.js" } },
        "gpt-5": feedModel,
      },
    },
  } as unknown as Record<string, ModelFeed.Provider>
  const { providers, unreadable } = Catalogue.convertCatalogue(broken)
  expect(Object.keys(providers)).toEqual(["openai"])
  expect(Object.keys(providers.openai!.models)).toEqual(["gpt-5", "gpt-5-fast"])
  expect(unreadable.map(({ provider, model }) => [provider, model])).toEqual([
    ["gone", undefined],
    ["openai", "bad"],
    ["openai", "worse"],
    ["openai", "worst"],
  ])
})

// A mode inside `reasoning` is flattened to `reasoningMode` for the OpenAI package alone;
// elsewhere the object stays whole. `max_tokens` becomes `maxTokens` for both.
it.each([
  ["@ai-sdk/openai", { maxTokens: 5, reasoningMode: "x" }],
  ["@ai-sdk/azure", { maxTokens: 5, reasoning: { mode: "x" } }],
])("names the fields of a request body for %s", (npm, options) => {
  expect(Catalogue.modeOptions(model("m", { npm }), { reasoning: { mode: "x" }, max_tokens: 5 })).toEqual(options)
})
