/*
 * Checks how raw token counts of a model call become separate, non-negative counts and a cost in
 * which prices are per million tokens. The cases go from plain pricing through bad counts and
 * cache writes reported in metadata to tiered prices and a cost given by the provider. They share
 * one price table, which the tier cases extend.
 */
import type { UsageFields } from "@zodezidez/llm/schema/events"
import { expect, it } from "vitest"
import { getUsage } from "./usage.ts"

const prices = { input: 3, output: 15, cache: { read: 0.3, write: 3.75 } }

it("counts cached and reasoning tokens apart, and prices each kind", () => {
  const usage = { inputTokens: 1000, outputTokens: 500, reasoningTokens: 200, cacheReadInputTokens: 300 }
  const tokens = { input: 700, output: 300, reasoning: 200, cache: { read: 300, write: 0 } }
  // 700 × 3 + 300 × 15 + 300 × 0.3 + 200 × 15 = 9690, divided by a million. Reasoning is charged
  // at the output price.
  expect(getUsage({ model: { cost: prices }, usage })).toEqual({ cost: 0.00969, tokens })
  expect(getUsage({ model: {}, usage: { ...usage, totalTokens: 1500 } })).toEqual({
    cost: 0,
    tokens: { ...tokens, total: 1500 },
  })
})

it("takes senseless counts for none", () => {
  // Subtracting can go below zero, as in 10 - 8 - 8 = -6 or 10 - 20 = -10, and such results are
  // raised to 0.
  const cases: ReadonlyArray<readonly [UsageFields, input: number, output: number]> = [
    [{ inputTokens: 10, cacheReadInputTokens: 8, cacheWriteInputTokens: 8 }, 0, 0],
    [{ outputTokens: 10, reasoningTokens: 20 }, 0, 0],
    [{ inputTokens: Number.NaN, outputTokens: Number.POSITIVE_INFINITY, totalTokens: Number.NaN }, 0, 0],
    [{ inputTokens: 7, outputTokens: -1 }, 7, 0],
  ]
  for (const [usage, input, output] of cases) {
    const { cost, tokens } = getUsage({ model: { cost: prices }, usage })
    expect(tokens).toMatchObject({ input, output })
    expect(tokens).not.toHaveProperty("total")
    expect(cost).toBeGreaterThanOrEqual(0)
  }
})

it("finds what was written to the cache where the provider says it", () => {
  const cases = [
    { anthropic: { cacheCreationInputTokens: 40 } },
    { vertex: { cacheCreationInputTokens: "40" } },
    { bedrock: { usage: { cacheWriteInputTokens: 40 } } },
    { venice: { usage: { cacheCreationInputTokens: 40 } } },
  ]
  for (const metadata of cases) {
    const { cost, tokens } = getUsage({ model: { cost: prices }, usage: { inputTokens: 100 }, metadata })
    // 60 × 3 + 40 × 3.75 = 330 millionths. The count given as text is converted to a number first.
    expect([cost, tokens.input, tokens.cache.write]).toEqual([0.00033, 60, 40])
  }
})

it("prices a large context by its tier", () => {
  const at = (input: number) => ({ ...prices, input })
  const tier = (size: number, input: number) => ({ ...at(input), tier: { type: "context" as const, size } })
  // The larger tier comes first here, and the largest size below the context wins. Sizes are
  // exclusive: exactly 200,000 tokens still take the 128,000 tier, 200,000 × 6 = 1.2.
  const tiered = { ...prices, tiers: [tier(200_000, 9), tier(128_000, 6)], experimentalOver200K: at(12) }
  const cases = [
    [tiered, 100_000, 0.3],
    [tiered, 200_000, 1.2],
    [tiered, 250_000, 2.25],
    [{ ...prices, experimentalOver200K: at(12) }, 200_000, 0.6],
    [{ ...prices, experimentalOver200K: at(12) }, 250_000, 3],
  ] as const
  for (const [cost, inputTokens, expected] of cases) {
    const model = { cost: { ...cost, tiers: "tiers" in cost ? [...cost.tiers] : undefined } }
    expect(getUsage({ model, usage: { inputTokens } }).cost).toBe(expected)
  }
})

it("takes the price that the provider itself names", () => {
  const cost = (totalNanoAiu: unknown) =>
    getUsage({ model: { cost: prices }, usage: { inputTokens: 1000 }, metadata: { copilot: { totalNanoAiu } } }).cost
  // 5e9 / 1e11 = 0.05, and zero is a valid cost. A negative or textual value falls back to the
  // price table: 1000 × 3 / 1,000,000 = 0.003.
  expect([cost(5e9), cost(0), cost(-1), cost("5")]).toEqual([0.05, 0, 0.003, 0.003])
})
