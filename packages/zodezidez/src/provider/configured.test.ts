/*
 * Gives `configuredProvider` a user's settings together with a known provider, a catalogue entry
 * or neither, and checks which source wins. The record `gpt5` is shared and compared by identity,
 * while `openai` wraps it in a new provider at every call. The table at the end puts its settings
 * under a single model id, and passes the known provider only when that id is gpt-5.
 */
import { describe, expect, it } from "vitest"
import { model } from "../testing/provider.ts"
import { configuredProvider } from "./configured.ts"
import type { Info, Model } from "./record.ts"

const tiers = [{ input: 2, output: 2, cache: { read: 0, write: 0 }, tier: { type: "context" as const, size: 1000 } }]
/**
 * The tiers are here to show that a configured model doesn't take them over, the two variants to
 * show that it inherits those.
 */
const gpt5 = model("gpt-5", {
  providerID: "openai",
  npm: "@ai-sdk/openai",
  cost: { input: 1, output: 2, cache: { read: 3, write: 4 }, tiers },
  variants: { low: { effort: "low" }, high: { effort: "high" } },
})
const openai = (): Info => ({
  id: gpt5.providerID,
  name: "OpenAI",
  source: "custom",
  env: ["OPENAI_API_KEY"],
  options: { a: 1 },
  models: { "gpt-5": gpt5 },
})

it("lays the user's settings over a known provider", () => {
  const result = configuredProvider(
    "openai",
    { options: { b: 2 }, models: { mine: { id: "gpt-5" } } },
    openai(),
    undefined,
  )
  expect(result).toMatchObject({ name: "OpenAI", source: "config", env: ["OPENAI_API_KEY"], options: { a: 1, b: 2 } })
  // Identity, not equality: a known model that the settings don't name is passed on as the same
  // object.
  expect(result.models["gpt-5"]).toBe(gpt5)
  // The key `mine` differs from the id, so this is an alias: it takes limits and prices from gpt-5
  // and calls the API with that id, but goes by its own key as id and name.
  expect(result.models.mine).toMatchObject({ id: "mine", name: "mine", api: { id: "gpt-5" }, limit: gpt5.limit })
  expect(result.models.mine!.cost).toEqual({ input: 1, output: 2, cache: { read: 3, write: 4 } })
})

// A catalogue entry that names a file is passed over in favour of the default package. It doesn't
// throw here, as it does when the catalogue itself is converted.
it.each([
  ["@ai-sdk/groq", "@ai-sdk/groq"],
  ["file:///tmp/code.js", "@ai-sdk/openai-compatible"],
])("a new model of a provider whose catalogue entry names %s is served by %s", (npm, served) => {
  const feed = { id: "p", name: "P", env: [], npm, models: {} }
  expect(configuredProvider("p", { models: { own: {} } }, undefined, feed).models.own?.api.npm).toBe(served)
})

describe("a model", () => {
  it.each<{ id: string; settings: object; provider?: object; expected: object }>([
    {
      id: "own",
      settings: {},
      expected: {
        name: "own",
        status: "active",
        api: { id: "own", npm: "@ai-sdk/openai-compatible", url: "" },
        capabilities: { toolcall: true, reasoning: false, input: { text: true, image: false }, interleaved: false },
      },
    },
    { id: "deepseek-v4", settings: {}, expected: { capabilities: { interleaved: { field: "reasoning_content" } } } },
    {
      id: "own",
      settings: { interleaved: "thoughts", modalities: { input: ["image"] }, provider: { api: "http://model" } },
      provider: { api: "http://provider", npm: "some-sdk" },
      expected: {
        api: { url: "http://model", npm: "some-sdk" },
        capabilities: { interleaved: { field: "thoughts" }, input: { text: false, image: true } },
      },
    },
    {
      id: "gpt-5",
      settings: { variants: { low: { disabled: true }, high: { x: 1 } } },
      expected: { variants: { high: { effort: "high", x: 1 } } },
    },
  ])("$id with $settings", ({ id, settings, provider, expected }) => {
    const known = id === "gpt-5" ? openai() : undefined
    const result = configuredProvider("openai", { ...provider, models: { [id]: settings } }, known, undefined)
    const converted = result.models[id] as Model
    expect(converted).toMatchObject(expected)
    // `toMatchObject` would accept a leftover `low`, so only the strict comparison proves that the
    // disabled variant is gone.
    if ("variants" in expected) expect(converted.variants).toEqual(expected.variants)
  })
})
