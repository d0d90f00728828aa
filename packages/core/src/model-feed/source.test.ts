/*
 * Checks which address `makeSource` asks and what its `read` keeps of an answer, for a published
 * document and for the maker's gateway. No request is made; the answers are plain values.
 */
import { describe, expect, it } from "vitest"
import { makeSource } from "./source.ts"

const model = { id: "m", name: "M" }

it.each([
  ["http://feed", "http://feed/api.json"],
  ["http://gateway", "http://gateway/v1/models?client=cli"],
  ["http://gateway/", "http://gateway/v1/models?client=cli"],
])("asks %s at %s", (address, url) => {
  expect(makeSource(address, "http://gateway/", "cli").url).toBe(url)
})

it("takes what looks like a provider from a published document", () => {
  const provider = { id: "a", models: { m: model } }
  const { read } = makeSource("http://feed", undefined, "cli")
  expect(read({ a: provider, error: "busy", b: { id: "b" } })).toEqual({ a: provider })
  for (const answer of [null, [], "text", { error: { id: "x" } }]) expect(read(answer)).toEqual({})
})

describe("the gateway", () => {
  const { read } = makeSource("http://gateway", "http://gateway", "cli")

  it("serves its own provider only, under its own name and address", () => {
    const provider = { id: "x", name: "X", api: "http://other", env: [], npm: "@ai-sdk/openai", models: { m: model } }
    // `id`, `name` and `api` are overwritten, `env` is filled in because the provider lists none,
    // and `npm` stays as answered.
    expect(read({ zodezidez: provider, other: provider })).toEqual({
      zodezidez: {
        ...provider,
        id: "zodezidez",
        name: "Velto Provider",
        api: "http://gateway/v1",
        env: ["ZODEZIDEZ_API_KEY"],
      },
    })
  })

  // An entry without a text as `id`, here 1, is dropped; a missing name falls back to the id.
  it("may answer with a list of models", () => {
    const { zodezidez } = read({
      data: [{ id: "a", supportsReasoningEffort: ["low", "high"] }, { id: "b", name: "B" }, 1],
    })
    expect(zodezidez).toMatchObject({ name: "Velto Provider", api: "http://gateway/v1", npm: "@ai-sdk/openai" })
    expect(Object.entries(zodezidez!.models).map(([id, { name, reasoning }]) => [id, name, reasoning])).toEqual([
      ["a", "a", true],
      ["b", "B", false],
    ])
    // A provider without models counts as none, and the list that is tried next is absent there.
    for (const answer of [{ data: [] }, {}, { zodezidez: { id: "zodezidez", models: {} } }])
      expect(read(answer)).toEqual({})
  })
})
