// Reads from a request's body what Copilot wants to be told in headers: whether it holds images, and whether the user or
// the agent started it. Only the user's requests count against the plan.
import { parseRecord } from "@zodezidez/core/util/parse-record"
import { SYNTHETIC_ATTACHMENT_PROMPT } from "../../util/attachment-prompt.ts"

/** A message, an input item or a part of either. */
type Item = {
  readonly role?: unknown
  readonly type?: unknown
  readonly text?: unknown
  readonly content?: unknown
} | null

const partsOf = (item: Item | undefined): ReadonlyArray<Item> => (Array.isArray(item?.content) ? item.content : [])

const holds = (type: string) => (item: Item) => partsOf(item).some((part) => part?.type === type)

const isFromUser = (message: Item | undefined) =>
  message?.role === "user" &&
  message.content !== SYNTHETIC_ATTACHMENT_PROMPT &&
  !partsOf(message).some(
    (part) => (part?.type === "text" || part?.type === "input_text") && part.text === SYNTHETIC_ATTACHMENT_PROMPT,
  )

export const classify = (url: string, body: unknown) => {
  const { messages, input } = (typeof body === "string" && parseRecord(body)) || {}
  if (Array.isArray(messages) && url.includes("completions")) {
    return { isVision: messages.some(holds("image_url")), isAgent: !isFromUser(messages.at(-1)) }
  }
  if (Array.isArray(input)) return { isVision: input.some(holds("input_image")), isAgent: !isFromUser(input.at(-1)) }
  if (!Array.isArray(messages)) return { isVision: false, isAgent: false }

  // In the Messages API the results of tools come in a message of the user.
  const results = messages.flatMap(partsOf).filter((part) => part?.type === "tool_result")
  const last = messages.at(-1)
  return {
    isVision: [...messages, ...results].some(holds("image")),
    isAgent: !(isFromUser(last) && partsOf(last).some((part) => part?.type !== "tool_result")),
  }
}
