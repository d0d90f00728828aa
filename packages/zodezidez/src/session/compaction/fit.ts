// Makes a history fit the model that is to sum it up, once that model has refused it: the longest texts lose their middle,
// whether the user pasted them, the model wrote them into a file or a tool gave them.
import * as Token from "@zodezidez/core/util/token"
import { isRecord } from "@zodezidez/llm/utils/record"
import type { ModelMessage } from "ai"

/** Texts of fewer tokens stay whole. */
const SHORT = 500

/** A result finds its call by the one, and providers check what they have signed by the other. */
const FIXED = new Set(["toolCallId", "providerOptions"])

const shorten = (value: unknown, tokens: number): unknown => {
  if (typeof value === "string") {
    const starts = Token.starts(value)
    return starts.length > tokens ? Token.withoutMiddle(value, starts, tokens) : value
  }
  if (Array.isArray(value)) return value.map((item) => shorten(item, tokens))
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [key, FIXED.has(key) ? item : shorten(item, tokens)]),
  )
}

const sizeOf = (messages: ReadonlyArray<ModelMessage>) => Token.starts(JSON.stringify(messages)).length

/** Without the model's thoughts, which are signed as a whole. */
const withoutThoughts = (message: ModelMessage): ReadonlyArray<ModelMessage> => {
  if (message.role !== "assistant" || typeof message.content === "string") return [message]
  const content = message.content.filter(({ type }) => type !== "reasoning")
  return content.length > 0 ? [{ ...message, content }] : []
}

/** At most so many tokens, and no more than half of what was refused, as far as long texts are what fills it. */
export const fit = (messages: ReadonlyArray<ModelMessage>, tokens: number) => {
  const room = Math.min(tokens, sizeOf(messages) / 2)
  let fitting = messages.flatMap(withoutThoughts)
  for (let most = Math.floor(room / 2); most >= SHORT && sizeOf(fitting) > room; most = Math.floor(most / 2)) {
    fitting = shorten(fitting, most) as Array<ModelMessage>
  }
  return fitting
}
