/*
 * Checks in one table which reasoning variants come out of a catalogue declaration for a given
 * package, model id and output limit. Each row becomes a declaration and a model, goes through
 * `reasoningVariants`, and is compared by deep equality. The rows keep `undefined`, where the
 * declaration settles nothing, apart from an empty object, where it leaves no choice.
 */
import type * as ModelFeed from "@zodezidez/core/model-feed/record"
import { expect, it } from "vitest"
import { model } from "../../testing/provider.ts"
import { reasoningVariants } from "./declared-variants.ts"

const anthropic = "@ai-sdk/anthropic"
const alibaba = "@ai-sdk/alibaba"
const budget = (budgetTokens: number) => ({ thinking: { type: "enabled", budgetTokens } })
const responses = (effort: string) => ({
  reasoningEffort: effort,
  reasoningSummary: "auto",
  include: ["reasoning.encrypted_content"],
})
/**
 * The null stands for an effort of its own: the OpenAI row expects it under the name "none".
 */
const efforts: ModelFeed.ReasoningOption = { type: "effort", values: [null, "low", "high"] }
const toggle: ModelFeed.ReasoningOption = { type: "toggle" }
const budgets: ModelFeed.ReasoningOption = { type: "budget_tokens" }
/**
 * Expected when the toggle counts but no budget fits: an output limit of 1 leaves a top budget of
 * 0, so the budget adds nothing.
 */
const toggled = { none: { enableThinking: false }, high: { enableThinking: true } }

// With a limit of 8192 the top budget is 8191 and the middle one floor(8192 / 2) = 4096. With a
// declared range of 20,000 to 30,000 the half would be 15,000, so the minimum lifts it to 20,000.
it.each<{
  npm: string
  id?: string
  output?: number
  declared: ReadonlyArray<ModelFeed.ReasoningOption> | undefined
  variants: unknown
}>([
  { npm: anthropic, declared: undefined, variants: undefined },
  { npm: anthropic, declared: [], variants: {} },
  {
    npm: "@ai-sdk/openai",
    declared: [toggle, efforts],
    variants: { none: responses("none"), low: responses("low"), high: responses("high") },
  },
  { npm: "@ai-sdk/cohere", declared: [efforts], variants: {} },
  { npm: "@ai-sdk/openai", declared: [toggle], variants: undefined },
  { npm: anthropic, declared: [budgets], variants: { high: budget(16_000), max: budget(31_999) } },
  { npm: anthropic, declared: [budgets], output: 8192, variants: { high: budget(4096), max: budget(8191) } },
  {
    npm: anthropic,
    declared: [{ ...budgets, min: 20_000, max: 30_000 }],
    variants: { high: budget(20_000), max: budget(30_000) },
  },
  { npm: anthropic, declared: [budgets], output: 0, variants: undefined },
  { npm: alibaba, declared: [toggle, budgets], output: 1, variants: toggled },
  {
    npm: alibaba,
    declared: [toggle, budgets],
    variants: {
      none: { enableThinking: false },
      high: { enableThinking: true, thinkingBudget: 16_000 },
      max: { enableThinking: true, thinkingBudget: 31_999 },
    },
  },
  {
    npm: "@ai-sdk/amazon-bedrock",
    id: "anthropic.claude-opus-4-5",
    output: 0,
    declared: [{ type: "effort", values: ["high"] }],
    variants: { high: { reasoningConfig: { type: "enabled", budgetTokens: 15_999, maxReasoningEffort: "high" } } },
  },
])("$id on $npm that declares $declared, with room for $output", ({ npm, id = "m", output = 64_000, ...row }) => {
  // The cast is enough because `reasoningVariants` reads no other field of the declaration.
  const declared = { reasoning_options: row.declared } as ModelFeed.Model
  expect(reasoningVariants(declared, model(id, { npm, output }))).toEqual(row.variants)
})
