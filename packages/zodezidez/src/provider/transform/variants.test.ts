/*
 * Checks the variants in two steps: first which names a model offers and in what order, then which
 * call options stand behind a name. The first step runs over a table grouped by vendor, with a
 * group for families that depart from the rules of their SDK package. The second looks at high,
 * and at max where a row gives it, because the same effort takes a different shape in each SDK
 * package.
 */
import { describe, expect, it } from "vitest"
import { model } from "../../testing/provider.ts"
import type { Model } from "../record.ts"
import { variants } from "./variants.ts"

const anthropic = "@ai-sdk/anthropic"
const openRouter = "@openrouter/ai-sdk-provider"
const sap = "@jerome-benoit/sap-ai-provider"

/**
 * Pairs a model with the names it should offer, joined by spaces; an empty string stands for no
 * variants. The OpenAI rows carry release dates because these decide about none and xhigh. For
 * gpt-5 of 2025-08-07 both are too early, so minimal, low, medium and high remain. In
 * gpt-5-2025-08-07 the digits after the five are too many for a version, so it gets the same list.
 * The o5 row falls exactly on the first day of xhigh, which counts.
 */
const cases: Readonly<Record<string, ReadonlyArray<readonly [Model, string]>>> = {
  OpenAI: [
    ["gpt-5", "2025-08-07", "minimal low medium high"],
    ["gpt-5-2025-08-07", "2025-08-07", "minimal low medium high"],
    ["gpt-5.1", "2025-11-13", "none low medium high"],
    ["gpt-5.2", "2025-12-11", "none low medium high xhigh"],
    ["gpt-5.1-codex", "2025-11-13", "low medium high"],
    ["gpt-5.1-codex-max", "2025-11-19", "low medium high xhigh"],
    ["gpt-5.2-codex", "2026-01-14", "low medium high xhigh"],
    ["gpt-5.3-codex", "2026-02-05", "none low medium high xhigh"],
    ["gpt-5-pro", "2025-10-06", "high"],
    ["gpt-5.2-pro", "2025-12-11", "medium high xhigh"],
    ["gpt-5-chat-latest", "2025-08-07", ""],
    ["gpt-5.1-chat-latest", "2025-11-13", "medium"],
    ["o3", "2025-04-16", "low medium high"],
    ["o3-deep-research", "2025-06-26", "medium"],
    ["o5", "2025-12-04", "none low medium high xhigh"],
  ].map(([id, release_date, names]) => [model(id!, { npm: "@ai-sdk/openai", release_date: release_date! }), names!]),
  Anthropic: [
    [model("claude-opus-4-7", { npm: anthropic }), "low medium high xhigh max"],
    [model("claude-next", { npm: anthropic }), "low medium high xhigh max"],
    [model("claude-sonnet-4-6", { npm: anthropic }), "low medium high max"],
    [model("claude-opus-4-5", { npm: anthropic }), "low medium high"],
    [model("claude-sonnet-4-20250514", { npm: anthropic }), "high max"],
    [model("claude-opus-4.7", { npm: anthropic, providerID: "github-copilot" }), "medium"],
    [model("claude-opus-4.8", { npm: anthropic, providerID: "github-copilot" }), "low medium high"],
  ],
  Google: [
    [model("gemini-3-flash", { npm: "@ai-sdk/google" }), "minimal low medium high"],
    [model("gemini-3-pro-image", { npm: "@ai-sdk/google" }), "high"],
    [model("gemini-2.0-flash-thinking", { npm: "@ai-sdk/google" }), "low high"],
    [model("google/gemini-3-pro", { npm: "@ai-sdk/gateway" }), "low high"],
  ],
  "families with rules of their own": [
    [model("deepseek-r1"), ""],
    [model("deepseek-v4"), "low medium high max"],
    [model("glm-4.6"), ""],
    [model("glm-5.2"), "high max"],
    [model("glm-5.2", { npm: openRouter }), "high xhigh"],
    [model("glm-5.2", { npm: "@ai-sdk/groq" }), "none low medium high"],
    [model("kimi-k2.5"), ""],
    [model("kimi-k2.5", { npm: anthropic }), "low medium high xhigh max"],
    [model("minimax-m3"), "none thinking"],
    [model("minimax-m2"), ""],
    [model("grok-3-mini", { npm: "@ai-sdk/xai" }), "low high"],
    [model("mistral-medium-3.5", { npm: "@ai-sdk/mistral" }), "high"],
    [model("mistral-large", { npm: "@ai-sdk/mistral" }), ""],
    [model("gpt-5", { capabilities: { reasoning: false } }), ""],
    [model("m", { npm: "constructor" }), ""],
  ],
}

describe.each(Object.entries(cases))("%s", (_, rows) => {
  it.each(rows.map(([of, names]) => ({ of, names })))("$of.id on $of.api.npm offers: $names", ({ of, names }) => {
    // Joining the keys checks the order along with the names. The order matters because small side
    // calls take the first variant.
    expect(Object.keys(variants(of)).join(" ")).toBe(names)
  })
})

describe("what a variant sends", () => {
  // The spelling of the Anthropic package. Bedrock and SAP nest their settings differently, so
  // their rows spell them out.
  const budget = (budgetTokens: number) => ({ thinking: { type: "enabled", budgetTokens } })
  const thoughts = (thinkingBudget: number) => ({ thinkingConfig: { includeThoughts: true, thinkingBudget } })
  // Expected for Claude Opus 4.7 but not for 4.6, whose row has the adaptive type without display.
  const summarized = { type: "adaptive", display: "summarized" }

  // The rows with an output limit show how budgets shrink: with 8192 tokens, max gets 8191 and
  // high gets 4095, one less than half. With a limit of 0 the budgets stay large, at 31,999 and
  // 15,999.
  it.each([
    {
      of: model("o3", { npm: "@ai-sdk/openai" }),
      high: { reasoningEffort: "high", reasoningSummary: "auto", include: ["reasoning.encrypted_content"] },
    },
    { of: model("x", { npm: openRouter }), high: { reasoning: { effort: "high" } } },
    { of: model("claude-opus-4-7", { npm: anthropic }), high: { thinking: summarized, effort: "high" } },
    { of: model("claude-opus-4-6", { npm: anthropic }), high: { thinking: { type: "adaptive" }, effort: "high" } },
    { of: model("claude-sonnet-4-5", { npm: anthropic }), high: budget(16_000), max: budget(31_999) },
    { of: model("claude-sonnet-4-5", { npm: anthropic, output: 8192 }), high: budget(4095), max: budget(8191) },
    // No stated limit is not a limit of nothing.
    { of: model("claude-sonnet-4-5", { npm: anthropic, output: 0 }), high: budget(15_999), max: budget(31_999) },
    { of: model("claude-opus-4-5", { npm: anthropic, output: 0 }), high: { ...budget(15_999), effort: "high" } },
    { of: model("gemini-2.5-pro", { npm: "@ai-sdk/google" }), high: thoughts(16_000), max: thoughts(32_768) },
    { of: model("gemini-2.5-flash", { npm: "@ai-sdk/google" }), high: thoughts(16_000), max: thoughts(24_576) },
    {
      of: model("anthropic.claude-opus-4-7", { npm: "@ai-sdk/amazon-bedrock" }),
      high: { reasoningConfig: { ...summarized, maxReasoningEffort: "high" } },
    },
    {
      of: model("amazon.nova", { npm: "@ai-sdk/amazon-bedrock" }),
      high: { reasoningConfig: { type: "enabled", maxReasoningEffort: "high" } },
    },
    {
      of: model("anthropic--claude-4.7-opus", { npm: sap }),
      high: { modelParams: { thinking: summarized, output_config: { effort: "high" } } },
    },
    { of: model("o3", { npm: sap }), high: { modelParams: { reasoning_effort: "high" } } },
  ])("$of.id on $of.api.npm with room for $of.limit.output", ({ of, high, max }) => {
    const offered = variants(of)
    expect(offered.high).toEqual(high)
    // Rows without max leave it unchecked, even if the model offers it.
    if (max) expect(offered.max).toEqual(max)
  })
})
