/*
 * Checks that a model's name keeps its own slashes and is empty when the text has none.
 */
import { expect, it } from "vitest"
import * as Model from "./model.ts"

it.each([
  ["openai/gpt", "openai", "gpt"],
  ["openrouter/anthropic/claude", "openrouter", "anthropic/claude"],
  ["openai", "openai", ""],
])("%s names the model of a provider", (text, providerID, modelID) => {
  expect(Model.parse(text)).toEqual({ providerID, modelID })
})
