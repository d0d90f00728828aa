// Reads a whole answer of the Responses API, and those of its fields that a stream has too.
import type { LanguageModelV3Content, LanguageModelV3Source } from "@ai-sdk/provider"
import { toUsage } from "../usage.ts"
import { mapOpenAIResponseFinishReason } from "./map-openai-responses-finish-reason.ts"
import { toolCall, toolResult } from "./tool-items.ts"
import type { Annotation, Answer, Item, Logprobs } from "./wire.ts"

/** What the reading of an answer needs to know of its call. */
export interface Reading {
  readonly webSearchToolName: string
  /**
   * Without this, logprobs in an answer are dropped even if the service sent them.
   */
  readonly collectsLogprobs: boolean
  readonly generateId: () => string
}

/**
 * Turns each output item into parts in the order of the answer. The finish reason and the logprobs
 * need a look at all items first, since one call anywhere changes the reason.
 */
export const readAnswer = (answer: Answer, reading: Reading) => {
  const { id, output, usage } = answer
  const texts = output.flatMap((item) => (item.type === "message" ? item.content : []))
  // One entry per text that has logprobs, so they stay grouped: two such texts give a list of two
  // lists.
  const logprobs = reading.collectsLogprobs ? texts.flatMap((text) => (text.logprobs ? [text.logprobs] : [])) : []
  const hasFunctionCall = output.some((item) => item.type === "function_call")
  return {
    content: output.flatMap((item) => content(item, reading)),
    finishReason: finishReason(answer, hasFunctionCall),
    usage: toUsage(tokens(usage), usage),
    providerMetadata: resultMetadata(id, logprobs, answer.service_tier),
  }
}

const content = (item: Item, reading: Reading): Array<LanguageModelV3Content> => {
  if (item.type === "reasoning") {
    // Without a part the encrypted content would be lost for the next call.
    const texts = item.summary.length > 0 ? item.summary.map(({ text }) => text) : [""]
    // Each summary text becomes its own part under the same item id. The next prompt's conversion
    // uses that id to join them into one item again.
    return texts.map((text) => ({ type: "reasoning", text, ...reasoningTag(item.id, item.encrypted_content) }))
  }
  if (item.type === "message") {
    // Sources directly follow the text that cites them.
    return item.content.flatMap(({ text, annotations }) => [
      { type: "text" as const, text, ...itemTag(item.id) },
      ...annotations.flatMap((annotation) => source(annotation, reading) ?? []),
    ])
  }
  const { webSearchToolName } = reading
  // Either reader may give undefined for an item; where both give a part, the call comes before
  // its result.
  return [toolCall(item, webSearchToolName), toolResult(item, webSearchToolName)].filter((part) => part !== undefined)
}

/** The metadata by which the next prompt names an item. */
export const itemTag = (itemId: string) => ({ providerMetadata: { copilot: { itemId } } })

/**
 * A missing encrypted content is written as null, so the key is there in both cases.
 */
export const reasoningTag = (itemId: string, encrypted: string | null | undefined) => ({
  providerMetadata: { copilot: { itemId, reasoningEncryptedContent: encrypted ?? null } },
})

/**
 * Gives undefined for a missing citation or another kind, which callers must skip. A fresh id is
 * drawn for each source, so citing one address twice gives two sources with their own ids.
 */
export const source = (cited: Annotation | undefined, { generateId }: Reading): LanguageModelV3Source | undefined => {
  if (cited?.type === "url_citation") {
    return { type: "source", sourceType: "url", id: generateId(), url: cited.url, title: cited.title }
  }
  if (cited?.type !== "file_citation") return undefined
  return {
    type: "source",
    sourceType: "document",
    id: generateId(),
    mediaType: "text/plain",
    title: cited.quote ?? cited.filename ?? "Document",
    filename: cited.filename ?? cited.file_id,
  }
}

/**
 * A null reason becomes undefined in `raw`. For example, "max_output_tokens" gives "length" with
 * that text as `raw`, while no reason and no call gives "stop".
 */
export const finishReason = ({ incomplete_details }: Partial<Answer>, hasFunctionCall: boolean) => {
  const raw = incomplete_details?.reason ?? undefined
  return { unified: mapOpenAIResponseFinishReason({ finishReason: raw, hasFunctionCall }), raw }
}

/**
 * Missing usage leaves all four counts undefined and not zero, so unknown stays distinct from
 * none.
 */
export const tokens = (usage: Answer["usage"] | undefined) => ({
  input: usage?.input_tokens,
  cached: usage?.input_tokens_details?.cached_tokens,
  output: usage?.output_tokens,
  reasoning: usage?.output_tokens_details?.reasoning_tokens,
})

/**
 * Takes a partial answer and leaves absent fields out of the result. `created_at` is in seconds
 * and Date wants milliseconds: 2 becomes 2000.
 */
export const responseMetadata = ({ id, created_at, model }: Partial<Answer>) => ({
  ...(id !== undefined && { id }),
  ...(typeof created_at === "number" && { timestamp: new Date(created_at * 1000) }),
  ...(model !== undefined && { modelId: model }),
})

/**
 * Empty logprobs and a tier that isn't a string are left out, but `responseId` is present even
 * when null.
 */
export const resultMetadata = (responseId: string | null, logprobs: Array<Logprobs>, serviceTier: unknown) => ({
  copilot: {
    responseId,
    ...(logprobs.length > 0 && { logprobs }),
    ...(typeof serviceTier === "string" && { serviceTier }),
  },
})
