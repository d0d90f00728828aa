// What one model call used and cost.
import type { UsageFields } from "@zodezidez/llm/schema/events"
import type { ProviderMetadata } from "@zodezidez/schema/llm"
import type * as V1 from "@zodezidez/schema/v1/session"
import { BigDecimal } from "effect"
import type * as Provider from "../../provider/provider.ts"

type Cost = Provider.Model["cost"]

interface Input {
  readonly model: { readonly cost?: Cost }
  readonly usage: UsageFields
  readonly metadata?: ProviderMetadata | undefined
}

const clean = (count: unknown) => (typeof count === "number" && Number.isFinite(count) ? Math.max(0, count) : 0)

/** Providers tell in places of their own what they wrote to the cache. */
const cacheWrite = ({ usage, metadata }: Input) => {
  const { anthropic, vertex, bedrock, venice } = (metadata ?? {}) as Record<string, any>
  return (
    usage.cacheWriteInputTokens ??
    anthropic?.cacheCreationInputTokens ??
    vertex?.cacheCreationInputTokens ??
    bedrock?.usage?.cacheWriteInputTokens ??
    venice?.usage?.cacheCreationInputTokens ??
    0
  )
}

/** Large contexts may have prices of their own. */
const pricesFor = (cost: Cost, context: number): Pick<Cost, "input" | "output" | "cache"> => {
  const [tier] = (cost.tiers ?? [])
    .filter(({ tier }) => tier.type === "context" && tier.size < context)
    .sort((a, b) => b.tier.size - a.tier.size)
  return tier ?? (context > 200_000 ? cost.experimentalOver200K : undefined) ?? cost
}

/** The sum of amounts at their prices for a million each, without the errors of binary fractions. */
const total = (items: ReadonlyArray<readonly [amount: number, price: number | undefined]>) => {
  const terms = items.map(([amount, price]) =>
    BigDecimal.multiply(BigDecimal.fromNumberUnsafe(amount), BigDecimal.fromNumberUnsafe(clean(price))),
  )
  const { value, scale } = BigDecimal.sumAll(terms)
  return BigDecimal.toNumberUnsafe(BigDecimal.make(value, scale + 6))
}

export const getUsage = (input: Input): { readonly cost: number; readonly tokens: V1.Tokens } => {
  const { usage, metadata, model } = input
  const context = clean(usage.inputTokens)
  const reasoning = clean(usage.reasoningTokens)
  const cache = { write: clean(Number(cacheWrite(input))), read: clean(usage.cacheReadInputTokens) }
  const tokens = {
    // A total that is missing or NaN could not be stored.
    ...(Number.isFinite(usage.totalTokens) && { total: usage.totalTokens }),
    input: clean(context - cache.read - cache.write),
    output: clean(clean(usage.outputTokens) - reasoning),
    reasoning,
    cache,
  }

  const units = metadata?.copilot?.totalNanoAiu
  if (typeof units === "number" && Number.isFinite(units) && units >= 0) return { cost: units / 1e11, tokens }
  if (!model.cost) return { cost: 0, tokens }
  const prices = pricesFor(model.cost, context)
  const cost = total([
    [tokens.input, prices.input],
    [tokens.output, prices.output],
    [cache.read, prices.cache.read],
    [cache.write, prices.cache.write],
    [reasoning, prices.output],
  ])
  return { cost, tokens }
}
