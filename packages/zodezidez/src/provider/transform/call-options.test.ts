/*
 * Checks the option records sent along with a model call, in three groups: the defaults of a
 * session's call, those of a small side call, and the keys under which the SDK package finds them.
 * The tables pair a model, built from an id and a few traits, with the exact record expected, so
 * an option too many fails as surely as a missing one. The session id is "ses" throughout, which
 * makes the cache key easy to spot.
 */
import { describe, expect, it } from "vitest"
import { model } from "../../testing/provider.ts"
import * as CallOptions from "./call-options.ts"

const openai = { providerID: "openai", npm: "@ai-sdk/openai" }
const azure = { providerID: "azure", npm: "@ai-sdk/azure" }
const include = ["reasoning.encrypted_content"]
/**
 * What a GPT-5 model gets on OpenAI's own package. The first two come from the package defaults
 * and the cache key, the rest from the GPT-5 rules.
 */
const gpt5 = { store: false, promptCacheKey: "ses", reasoningEffort: "medium", reasoningSummary: "auto", include }

describe("options", () => {
  // The codex model differs from plain gpt-5.1 by the missing verbosity, while the pro and chat
  // models keep nothing of the GPT-5 rules. On Azure with completion URLs, gpt-4o gets an effort
  // and gpt-5.5 does not. The model "k" has no telling name and is recognized as Kimi by its
  // address.
  it.each([
    { of: model("gpt-5.1", openai), expected: { ...gpt5, textVerbosity: "low" } },
    { of: model("gpt-5.1-codex", openai), expected: gpt5 },
    { of: model("gpt-5-pro", openai), expected: { store: false, promptCacheKey: "ses" } },
    { of: model("gpt-5-chat-latest", openai), expected: { store: false, promptCacheKey: "ses" } },
    {
      of: model("gpt-5.1", openai),
      given: { setCacheKey: false },
      expected: { ...gpt5, promptCacheKey: undefined, textVerbosity: "low" },
    },
    { of: model("m"), expected: {} },
    { of: model("m"), given: { setCacheKey: true }, expected: { promptCacheKey: "ses" } },
    { of: model("m", { npm: "@ai-sdk/cerebras" }), expected: { prompt_cache_key: "ses" } },
    {
      of: model("gpt-4o", azure),
      given: { useCompletionUrls: true },
      expected: { store: false, promptCacheKey: "ses", reasoningEffort: "medium" },
    },
    {
      of: model("gpt-5.5", azure),
      given: { useCompletionUrls: true },
      expected: { store: false, promptCacheKey: "ses" },
    },
    {
      of: model("gemini-3-pro", { npm: "@ai-sdk/google" }),
      expected: { thinkingConfig: { includeThoughts: true, thinkingLevel: "high" } },
    },
    {
      of: model("kimi-k2.5", { npm: "@ai-sdk/anthropic" }),
      expected: { toolStreaming: false, thinking: { type: "adaptive", display: "summarized" }, effort: "high" },
    },
    {
      of: model("k", { npm: "@ai-sdk/anthropic", url: "https://api.moonshot.ai/anthropic" }),
      expected: { toolStreaming: false, thinking: { type: "adaptive", display: "summarized" }, effort: "high" },
    },
    {
      of: model("glm-4.6", { providerID: "zai" }),
      expected: { thinking: { type: "enabled", clear_thinking: false } },
    },
    {
      of: model("anthropic/claude", { npm: "@ai-sdk/gateway" }),
      expected: { gateway: { caching: "auto" } },
    },
    {
      of: model("gpt-5", { providerID: "zodezidez", npm: "@ai-sdk/openai-compatible" }),
      expected: { ...gpt5, store: undefined },
    },
  ])("of $of.api.id on $of.api.npm with $given", ({ of, given, expected }) => {
    // toEqual treats a property that is undefined like one that is missing, so `promptCacheKey:
    // undefined` in an expected record means that no key may be sent.
    expect(CallOptions.options({ model: of, sessionID: "ses", providerOptions: given })).toEqual(expected)
  })
})

// With variants, the first one listed is taken: "minimal" here, not "high". The openrouter and
// venice rows give none, and so reach the switches that turn reasoning off.
it.each([
  {
    of: model("gpt-5", { ...openai, variants: { minimal: { reasoningEffort: "minimal" }, high: {} } }),
    expected: { store: false, reasoningEffort: "minimal" },
  },
  { of: model("google/gemini", { providerID: "openrouter" }), expected: { reasoning: { enabled: false } } },
  { of: model("m", { providerID: "venice" }), expected: { veniceParameters: { disableThinking: true } } },
  { of: model("m", { variants: { low: { effort: "low" } } }), expected: { effort: "low" } },
])("spends little on small calls of $of.api.id for $of.providerID", ({ of, expected }) => {
  expect(CallOptions.smallOptions(of)).toEqual(expected)
})

describe("providerOptions", () => {
  const gateway = { caching: "auto" }
  const viaGateway = (id: string) => model(id, { npm: "@ai-sdk/gateway" })
  // "my.host" is cut at its dot for the compatible package and kept whole for another. Through the
  // gateway, the part of the id before the slash gives the key; "nova" has no slash, so its
  // options join the gateway's own.
  it.each([
    { of: model("o3", openai), given: { a: 1 }, expected: { openai: { a: 1, forceReasoning: true } } },
    {
      of: model("gpt-4o", { ...azure, capabilities: { reasoning: false } }),
      given: { a: 1 },
      expected: { openai: { a: 1 }, azure: { a: 1 } },
    },
    { of: model("m", { providerID: "my.host" }), given: { a: 1 }, expected: { my: { a: 1 } } },
    { of: model("m", { providerID: "my.host", npm: "other" }), given: {}, expected: { "my.host": {} } },
    { of: viaGateway("anthropic/c"), given: { gateway, a: 1 }, expected: { gateway, anthropic: { a: 1 } } },
    { of: viaGateway("amazon/nova"), given: { a: 1 }, expected: { bedrock: { a: 1 } } },
    { of: viaGateway("nova"), given: { gateway, a: 1 }, expected: { gateway: { caching: "auto", a: 1 } } },
    { of: viaGateway("nova"), given: { gateway }, expected: { gateway } },
  ])("of $of.api.id on $of.api.npm", ({ of, given, expected }) => {
    // Equality also covers the keys: options under one key too many would fail.
    expect(CallOptions.providerOptions(of, given)).toEqual(expected)
  })
})
