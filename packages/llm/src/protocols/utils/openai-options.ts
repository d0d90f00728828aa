// What both OpenAI protocols share: the readers of the provider options under "openai", and the way tokens are counted.
// A value of another type than expected counts as not given.
import { Predicate, Schema } from "effect"
import type { UsageFields } from "../../schema/events.ts"
import { ReasoningEfforts, TextVerbosity } from "../../schema/ids.ts"
import type { LLMRequest } from "../../schema/request.ts"
import { defined, invalidRequest, nonEmpty, subtractTokens, totalTokens } from "../shared.ts"

export const DEFAULT_BASE_URL = "https://api.openai.com/v1"

/**
 * The efforts that may be sent. "max" is a known effort, but supportedEffort refuses it.
 */
export const OpenAIReasoningEfforts = ReasoningEfforts.filter((effort) => effort !== "max")
export const OpenAIResponseIncludables = [
  "file_search_call.results",
  "web_search_call.results",
  "web_search_call.action.sources",
  "message.input_image.image_url",
  "computer_call_output.output.image_url",
  "code_interpreter_call.outputs",
  "reasoning.encrypted_content",
  "message.output_text.logprobs",
] as const
export const OpenAIServiceTiers = ["auto", "default", "flex", "priority"] as const

/**
 * The schemas and the checks below draw on the same lists, so a value added to one of the lists is
 * accepted by both.
 */
export const OpenAIReasoningEffort = Schema.Literals(OpenAIReasoningEfforts)
export const OpenAITextVerbosity = TextVerbosity
export const OpenAIResponseIncludable = Schema.Literals(OpenAIResponseIncludables)
export const OpenAIServiceTier = Schema.Literals(OpenAIServiceTiers)

/**
 * `includes` compares strictly, so a value of another type simply isn't found; the cast only
 * satisfies the compiler.
 */
const oneOf =
  <A>(values: ReadonlyArray<A>) =>
  (value: unknown): value is A =>
    values.includes(value as A)

/**
 * Makes a function that looks up one option anew for each request. A missing `providerOptions` or
 * `openai` gives undefined, which the check then turns down like any wrong value.
 */
const reader =
  <A>(key: string, accepts: (value: unknown) => value is A) =>
  (request: LLMRequest): A | undefined => {
    const value = request.providerOptions?.openai?.[key]
    return accepts(value) ? value : undefined
  }

export const store = reader("store", Predicate.isBoolean)
/**
 * Accepts the full list, "max" included. With the narrower list, "max" would read as not given,
 * and supportedEffort would let it pass silently instead of refusing it.
 */
export const reasoningEffort = reader("reasoningEffort", oneOf(ReasoningEfforts))
export const reasoningSummary = reader("reasoningSummary", oneOf(["auto"] as const))
export const promptCacheKey = reader("promptCacheKey", Predicate.isString)
export const textVerbosity = reader("textVerbosity", oneOf(TextVerbosity.literals))
export const serviceTier = reader("serviceTier", oneOf(OpenAIServiceTiers))
export const instructions = reader("instructions", Predicate.isString)
/**
 * Filters member by member: one unknown entry is dropped and the others stay. A missing option
 * reaches nonEmpty as an empty list, the same as one whose entries were all dropped.
 */
export const include = (request: LLMRequest) =>
  nonEmpty(reader<Array<unknown>>("include", Array.isArray)(request)?.filter(oneOf(OpenAIResponseIncludables)) ?? [])

export const isReasoningEffort = oneOf(OpenAIReasoningEfforts)

/**
 * Undefined covers both no effort and an unknown one, since the reader has already discarded the
 * latter. What is left to throw for is a known effort outside OpenAIReasoningEfforts.
 */
export const supportedEffort = (label: string, request: LLMRequest) => {
  const effort = reasoningEffort(request)
  if (effort === undefined || isReasoningEffort(effort)) return effort
  throw invalidRequest(`${label} does not support reasoning effort ${effort}`)
}

type Counts = Record<"input" | "output" | "cached" | "reasoning" | "total", number | null | undefined>

/**
 * The cached tokens are taken as a part of the input: they are subtracted from it for the
 * non-cached count and also reported on their own. The provider's record goes along whole as
 * metadata.
 */
export const usage = (record: object, counts: Counts): UsageFields => {
  // Many servers send null for what they don't count.
  const given = [counts.input, counts.output, counts.cached, counts.reasoning, counts.total]
  // `??` replaces null alone, so a count of 0 stays 0. The names must keep the order of the list
  // above.
  const [input, output, cached, reasoning, total] = given.map((count) => count ?? undefined)
  return defined({
    inputTokens: input,
    outputTokens: output,
    nonCachedInputTokens: subtractTokens(input, cached),
    cacheReadInputTokens: cached,
    reasoningTokens: reasoning,
    totalTokens: totalTokens(input, output, total),
    providerMetadata: { openai: record },
  })
}
