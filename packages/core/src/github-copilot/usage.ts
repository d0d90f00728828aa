// Token counts in the SDK's form.
import type { JSONObject, LanguageModelV3Usage } from "@ai-sdk/provider"

type Count = number | null | undefined

export interface Tokens {
  readonly input?: Count
  /** Those of the input that came from the cache. */
  readonly cached?: Count
  readonly output?: Count
  readonly reasoning?: Count
}

export const toUsage = ({ input, cached, output, reasoning }: Tokens, raw?: JSONObject): LanguageModelV3Usage => ({
  inputTokens: {
    total: input ?? undefined,
    noCache: typeof input === "number" && typeof cached === "number" ? input - cached : undefined,
    cacheRead: cached ?? undefined,
    cacheWrite: undefined,
  },
  outputTokens: { total: output ?? undefined, text: undefined, reasoning: reasoning ?? undefined },
  ...(raw && { raw }),
})
