/*
 * Feeds odd answers of the account service through the parsers and compares the records that come
 * out. The tables try one kind of entry per row: missing, blank, mistyped or competing fields. The
 * last test takes a model list through parsing and on to its limits.
 */
import { expect, it } from "vitest"
import { modelLimitsOf, parseModels } from "./models.ts"
import { parseProfile } from "./profile.ts"

// A row lists just the fields it is about, since toMatchObject ignores the others. A balance given
// as text yields its number, so " 1500 токенов" becomes 1500, while -3 becomes 0.
it.each([
  [{}, { name: "", email: "", image: "", tokensBalance: 0, unlimitedUntil: "" }],
  [{ tokens_balance: " 1500 токенов" }, { tokensBalance: 1500 }],
  [{ tokens_balance: 12.5 }, { tokensBalance: 12.5 }],
  [{ tokens_balance: -3 }, { tokensBalance: 0 }],
  [{ tokens_balance: "много" }, { tokensBalance: 0 }],
  [{ image: "/me.png" }, { image: "https://site.example/me.png" }],
  [{ image: "http://site.example/me.png" }, { image: "" }],
  [{ image: " " }, { image: "" }],
])("profile of %j", (user, profile) => {
  expect(parseProfile({ user }, "https://site.example")).toMatchObject(profile)
})

it.each([
  [{ id: " m ", name: null, badge: " " }, {}],
  [{ provider_id: "other" }, { providerID: "other" }],
  [{ priceMultiplier: null, pricing: { multiplier: 2 } }, { multiplier: 2 }],
  [{ priceMultiplier: 0, pricing: { multiplier: 2 } }, { multiplier: 0 }],
  [{ reasoningEffort: "max", supportsReasoningEffort: ["low"] }, { supportsReasoningEffort: ["low"] }],
  [{ reasoningEffort: "low", supportsReasoningEffort: [] }, {}],
])("model of %j", (entry, fields) => {
  // toStrictEqual also fails on a key that is present but undefined, so a blank badge has to be
  // left out altogether.
  const model = { id: "m", providerID: "zodezidez", name: "m", ...fields }
  expect(parseModels({ data: [{ id: "m", ...entry }] })).toStrictEqual([model])
})

it("has limits only for models that name both, and no list with one bad entry", () => {
  const data = [
    { id: "a", contextWindow: 8, maxTokens: 2 },
    { id: "b", contextWindow: 8 },
  ]
  expect(modelLimitsOf(parseModels({ data }))).toEqual([{ id: "a", context: 8, output: 2 }])
  expect(() => parseModels({ data: [...data, { id: "c", contextWindow: 1.5 }] })).toThrow("некорректный список")
})
