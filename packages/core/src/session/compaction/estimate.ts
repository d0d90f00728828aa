// How many tokens a request has, near enough.
import type { ContentPart } from "@zodezidez/llm/schema/messages"
import type { LLMRequest } from "@zodezidez/llm/schema/request"
import * as Token from "../../util/token.ts"

/** Providers count a picture by its size in pixels. Its base64 text would pass for a whole context window. */
const TOKENS_PER_MEDIA = 1500

export const estimate = ({ system, messages, tools }: Pick<LLMRequest, "system" | "messages" | "tools">) => {
  let media = 0
  const withoutMedia = <Item extends { readonly type: string }>(items: ReadonlyArray<Item>) => {
    const rest = items.filter(({ type }) => type !== "media" && type !== "file")
    media += items.length - rest.length
    return rest
  }
  const lighten = (part: ContentPart) =>
    part.type === "tool-result" && part.result.type === "content"
      ? { ...part, result: { ...part.result, value: withoutMedia(part.result.value) } }
      : part
  // Message by message, so that a long history is never held as one more text.
  let characters = JSON.stringify({ system, messages: [], tools }).length
  for (const [index, message] of messages.entries()) {
    const comma = Math.min(index, 1)
    characters += comma + JSON.stringify({ ...message, content: withoutMedia(message.content).map(lighten) }).length
  }
  return Math.round(characters / Token.CHARACTERS_PER_TOKEN) + media * TOKENS_PER_MEDIA
}
