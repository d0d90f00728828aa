/*
 * Table tests for the lowerers that get finds by package name. The first table sends a provider's
 * options through provider and compares the resulting address, headers, body and settings; the
 * second sends model options through request and compares the body fields. The rows share no
 * state, so their order is free.
 */
import { expect, it } from "vitest"
import { get } from "./provider-options.ts"

/**
 * The key and the address are what most lowerers take out, while timeout stands for an option they
 * leave in settings.
 */
const keyed = { apiKey: "k", baseURL: "https://x", timeout: 5 }
const split = (headers: object) => ({ url: "https://x", headers, settings: { timeout: 5 } })

it.each([
  ["toString", keyed, { body: keyed }],
  ["@ai-sdk/openai", { apiKey: "", baseURL: "", timeout: 5 }, { settings: { timeout: 5 } }],
  ["@ai-sdk/openai", { ...keyed, project: "p" }, split({ Authorization: "Bearer k", "OpenAI-Project": "p" })],
  ["@ai-sdk/openai", { ...keyed, headers: { Authorization: "own", b: 2 } }, split({ Authorization: "own" })],
  ["@ai-sdk/anthropic", { ...keyed, authToken: "t" }, split({ "x-api-key": "k", Authorization: "Bearer t" })],
  ["@ai-sdk/google", keyed, split({ "x-goog-api-key": "k" })],
  ["@ai-sdk/azure", keyed, split({ "api-key": "k" })],
  ["@ai-sdk/amazon-bedrock", { ...keyed, body: { a: 1 } }, { body: { a: 1 }, settings: keyed }],
  ["@ai-sdk/groq", { ...keyed, headers: {} }, { url: "https://x", headers: {}, settings: { apiKey: "k", timeout: 5 } }],
])("splits the options of a provider on %s: %j", (name, options, expected) => {
  // A strict comparison also tells a missing key from one that holds undefined, so a lowerer that
  // returned headers: undefined would fail here.
  expect(get(name).provider(options)).toStrictEqual(expected)
})

// The rows include edge values: a thinkingBudget of 0 must survive, and empty Bedrock options
// still yield the wrapper object.
it.each([
  [
    "@ai-sdk/openai",
    { reasoningEffort: "high", reasoning: { summary: "auto" } },
    { reasoning: { summary: "auto", effort: "high" } },
  ],
  ["@ai-sdk/azure", { textVerbosity: "low", maxTokens: 10 }, { max_tokens: 10, text: { verbosity: "low" } }],
  [
    "@ai-sdk/anthropic",
    { effort: "high", thinking: { budgetTokens: 1024 }, metadata: { userId: "u" } },
    { thinking: { budget_tokens: 1024 }, metadata: { user_id: "u" }, output_config: { effort: "high" } },
  ],
  [
    "@ai-sdk/google",
    { thinkingConfig: { thinkingBudget: 0 }, topK: 1 },
    { topK: 1, generationConfig: { thinkingConfig: { thinkingBudget: 0 } } },
  ],
  ["@ai-sdk/amazon-bedrock", {}, { additionalModelRequestFields: {} }],
  ["@ai-sdk/openai-compatible", { reasoningEffort: "low", otherKey: 1 }, { otherKey: 1, reasoning_effort: "low" }],
])("makes a request body for %s of %j", (name, options, expected) => {
  expect(get(name).request(options)).toStrictEqual(expected)
})
