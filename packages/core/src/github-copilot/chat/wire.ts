// What the chat endpoint sends: a whole answer, or the events of a stream. Only what is read is described.
import { z } from "zod"
import { openaiCompatibleErrorDataSchema } from "../openai-error.ts"

/**
 * Most fields may be null or left out, so that a sparse answer isn't refused for something that
 * can be done without.
 */
const text = z.string().nullish()
const count = z.number().nullish()

/** Loose, because a whole answer hands its usage on as it came. */
export const openaiCompatibleTokenUsageSchema = z.looseObject({
  prompt_tokens: count,
  completion_tokens: count,
  total_tokens: count,
  prompt_tokens_details: z.looseObject({ cached_tokens: count }).nullish(),
  completion_tokens_details: z
    .looseObject({ reasoning_tokens: count, accepted_prediction_tokens: count, rejected_prediction_tokens: count })
    .nullish(),
})

const envelope = { id: text, created: count, model: text, usage: openaiCompatibleTokenUsageSchema.nullish() }
const said = { role: z.literal("assistant").nullish(), content: text, reasoning_text: text, reasoning_opaque: text }

/**
 * In a whole answer a call must have its name and arguments; only the id may be lacking.
 */
const toolCall = z.object({ id: text, function: z.object({ name: z.string(), arguments: z.string() }) })
const choice = z.object({
  message: z.object({ ...said, tool_calls: z.array(toolCall).nullish() }),
  finish_reason: text,
})

/**
 * The tuple demands at least one choice and allows more, so the first can be read without a check.
 * A stream's chunk may have none.
 */
export const OpenAICompatibleChatResponseSchema = z.object({ ...envelope, choices: z.tuple([choice], choice) })

/**
 * The index is required because it ties the pieces of one call together. Id and name are optional
 * here, as later pieces may omit them; ToolCalls insists on both when a call begins.
 */
const toolCallDelta = z.object({ index: z.number(), id: text, function: z.object({ name: text, arguments: text }) })
const delta = z.object({ ...said, tool_calls: z.array(toolCallDelta).nullish() })

/**
 * The first shape that fits wins, and its unknown keys are dropped. An event without choices falls
 * through to the error shape, which is why a reader can tell the two apart by the key "error".
 */
export const chunkSchema = z.union([
  z.object({ ...envelope, choices: z.array(z.object({ delta: delta.nullish(), finish_reason: text })) }),
  openaiCompatibleErrorDataSchema,
])

export type TokenUsage = z.infer<typeof openaiCompatibleTokenUsageSchema>
export type Answer = z.infer<typeof OpenAICompatibleChatResponseSchema>
export type Chunk = z.infer<typeof chunkSchema>
export type Delta = z.infer<typeof delta>
export type ToolCallDelta = z.infer<typeof toolCallDelta>
