// The agent server's chat request, in the form that every endpoint takes.
import { isPlainObject } from "@zodezidez/core/util/merge"

export type Message = Readonly<Record<string, any>>

export interface ChatRequest {
  readonly messages?: ReadonlyArray<Message> | undefined
  readonly [field: string]: any
}

/** The agent server adds these for some model names; they are no fields of chat completions. */
const FOREIGN_FIELDS = ["promptCacheKey", "include", "reasoningSummary"]

const textParts = (content: unknown) => (typeof content === "string" ? [{ type: "text", text: content }] : content)

/** Many chat templates refuse a second system message, and some drop it. */
const joinSystemMessages = (messages: ReadonlyArray<Message>): ReadonlyArray<Message> => {
  const count = messages.findIndex(({ role }) => role !== "system")
  if (count < 2) return messages
  const leading = messages.slice(0, count)
  const contents = leading.map(({ content }) => content)
  const content = contents.every((each) => typeof each === "string")
    ? contents.join("\n\n")
    : contents.flatMap(textParts)
  return [Object.assign({}, ...leading, { content }), ...messages.slice(count)]
}

/** Nothing unless it is a JSON object. */
export const toChatRequest = (body: unknown): ChatRequest | undefined => {
  if (!isPlainObject(body)) return undefined
  const fields = Object.fromEntries(Object.entries(body).filter(([field]) => !FOREIGN_FIELDS.includes(field)))
  return Array.isArray(fields.messages) ? { ...fields, messages: joinSystemMessages(fields.messages) } : fields
}
