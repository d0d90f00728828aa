// Repairs of the message list, each for the model families that would refuse the list without it.
import { mergeDeep } from "@zodezidez/core/util/merge"
import { plainName } from "@zodezidez/llm/utils/plain-name"
import type { Model } from "../record.ts"
import { type Message, type Messages, mapParts, type Part } from "./message-list.ts"
import { mapToolCallIds, mistralToolCallIds } from "./tool-call-id.ts"

/** Their APIs refuse an answer that ends with its thoughts. */
const ENDS_WITH_WORDS = new Set([
  "@ai-sdk/anthropic",
  "@ai-sdk/google-vertex/anthropic",
  "@ai-sdk/amazon-bedrock",
  "@ai-sdk/amazon-bedrock/mantle",
  "@ai-sdk/openai",
  "@ai-sdk/azure",
])

const MISTRAL_FAMILY = ["mistral", "devstral", "codestral", "pixtral", "mixtral"]

export const normalizeMessages = (messages: Messages, model: Model): Messages => {
  const { id, npm } = model.api
  const lowerID = id.toLowerCase()
  let result: Messages = messages.map(repairTexts)
  if (npm === "@ai-sdk/anthropic") result = withoutEmptyParts(result, "anthropic")
  if (npm === "@ai-sdk/amazon-bedrock") result = withoutEmptyParts(result, "bedrock")
  result = result.filter((message) => !isBareThought(message))
  if (ENDS_WITH_WORDS.has(npm)) result = result.map(withoutLastThoughts)
  if (id.includes("claude")) result = mapToolCallIds(result, plainName)
  if (model.providerID === "mistral" || MISTRAL_FAMILY.some((name) => lowerID.includes(name))) {
    return answerTools(mapToolCallIds(result, mistralToolCallIds()))
  }
  if (lowerID.includes("deepseek")) result = result.map(withReasoning)
  const { interleaved } = model.capabilities
  if (typeof interleaved === "object" && interleaved.field && npm !== "@openrouter/ai-sdk-provider") {
    result = result.map((message) => reasoningAsField(message, interleaved.field))
  }
  return result
}

/** Half a character, left by a cut through a surrogate pair, becomes U+FFFD. */
export const sanitizeSurrogates = (text: string) => text.toWellFormed()

const repaired = (text: unknown) => (typeof text === "string" ? sanitizeSurrogates(text) : text)

const repairTexts = (message: Message): Message =>
  typeof message.content === "string"
    ? { ...message, content: sanitizeSurrogates(message.content) }
    : mapParts(message, (part) => {
        if (part.type === "text" || part.type === "reasoning") return { ...part, text: repaired(part.text) }
        return part.type === "tool-result" ? { ...part, output: sanitizeToolResultOutput(part.output) } : part
      })

const sanitizeToolResultOutput = (output: Part): Part => {
  const { type, value } = output
  if (type === "text" || type === "error-text") return { ...output, value: repaired(value) }
  if (type !== "content" || !Array.isArray(value)) return output
  const items = value.map((item) => (item.type === "text" ? { ...item, text: repaired(item.text) } : item))
  return { ...output, value: items }
}

/** Reasoning without text still counts when the provider signed or encrypted it: it wants that back. */
const withoutEmptyParts = (messages: Messages, key: string) =>
  messages.flatMap((message): Messages => {
    if (typeof message.content === "string") return message.content === "" ? [] : [message]
    const content = message.content.filter((part) => {
      if (part.type === "text") return part.text !== ""
      if (part.type !== "reasoning") return true
      const options = part.providerOptions?.[key]
      return part.text.trim() !== "" || options?.signature != null || options?.redactedData != null
    })
    return content.length > 0 ? [{ ...message, content }] : []
  })

/** What is left of an answer that was cut off or fell silent while the model thought. Most APIs refuse it ever after. */
const isBareThought = ({ role, content }: Message) =>
  role === "assistant" &&
  typeof content !== "string" &&
  content.every(({ type, text }) => type === "reasoning" || (type === "text" && text === ""))

const withoutLastThoughts = (message: Message): Message => {
  if (message.role !== "assistant" || typeof message.content === "string") return message
  const end = message.content.findLastIndex(({ type }) => type !== "reasoning") + 1
  return { ...message, content: message.content.slice(0, end) }
}

/** These models take a user message only after an answer to the tools. */
const answerTools = (messages: Messages) =>
  messages.flatMap(
    (message, index): Messages =>
      message.role === "tool" && messages[index + 1]?.role === "user"
        ? [message, { role: "assistant", content: [{ type: "text", text: "Done." }] }]
        : [message],
  )

const withReasoning = (message: Message): Message => {
  if (message.role !== "assistant") return message
  const { content } = message
  const parts = typeof content !== "string" ? content : content ? [{ type: "text", text: content }] : []
  if (parts.some(({ type }) => type === "reasoning")) return message
  return { ...message, content: [...parts, { type: "reasoning", text: "" }] }
}

/** Some providers take earlier reasoning only as a field of the message. */
const reasoningAsField = (message: Message, field: string): Message => {
  if (message.role !== "assistant" || typeof message.content === "string") return message
  const reasoning = message.content.filter(({ type }) => type === "reasoning").map(({ text }) => text)
  return {
    ...message,
    content: message.content.filter(({ type }) => type !== "reasoning"),
    providerOptions: mergeDeep(message.providerOptions ?? {}, { openaiCompatible: { [field]: reasoning.join("") } }),
  }
}
