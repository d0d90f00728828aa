// The options that a call of the Responses model may give under "copilot".
import { z } from "zod"

/**
 * Inclusive bound: the schema takes 20 and refuses 21. `getArgs` also sends this number when
 * `logprobs` is plain `true`.
 */
export const TOP_LOGPROBS_MAX = 20

/**
 * With `partial()` a caller may leave out any key. A key that isn't listed is dropped without an
 * error, as zod objects do by default, while a known key with a wrong value fails the parse.
 */
export const openaiResponsesProviderOptionsSchema = z
  .object({
    include: z.array(
      z.enum(["reasoning.encrypted_content", "file_search_call.results", "message.output_text.logprobs"]),
    ),
    instructions: z.string(),
    logprobs: z.union([z.boolean(), z.int().min(1).max(TOP_LOGPROBS_MAX)]),
    maxToolCalls: z.number(),
    metadata: z.unknown(),
    parallelToolCalls: z.boolean(),
    previousResponseId: z.string(),
    promptCacheKey: z.string(),
    reasoningEffort: z.string(),
    reasoningSummary: z.string(),
    safetyIdentifier: z.string(),
    serviceTier: z.enum(["auto", "flex", "priority"]),
    store: z.boolean(),
    strictJsonSchema: z.boolean(),
    textVerbosity: z.enum(["low", "medium", "high"]),
    user: z.string(),
  })
  .partial()

export type Options = z.infer<typeof openaiResponsesProviderOptionsSchema>
