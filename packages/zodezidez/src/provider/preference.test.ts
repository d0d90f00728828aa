import { expect, it } from "vitest"
import { model } from "../testing/provider.ts"
import * as Preference from "./preference.ts"

it.each([
  [
    ["x", "a-latest", "gpt-5", "gemini-3-pro-preview"],
    ["gemini-3-pro-preview", "gpt-5", "a-latest", "x"],
  ],
  [
    ["gpt-5", "claude-sonnet-4-5", "gpt-5-mini", "claude-sonnet-4"],
    ["claude-sonnet-4-5", "claude-sonnet-4", "gpt-5-mini", "gpt-5"],
  ],
])("prefers among %j", (ids, order) => {
  expect(Preference.sort(ids.map((id) => ({ id }))).map(({ id }) => id)).toEqual(order)
})

it("names a default model for each provider that has models", () => {
  const providers = { openai: { models: { "gpt-4": model("gpt-4"), "gpt-5": model("gpt-5") } }, empty: { models: {} } }
  expect(Preference.defaultModelIDs(providers)).toEqual({ openai: "gpt-5" })
})
