// Lowers a conversation into the input items of the Responses API. What the server stored goes back as a reference;
// otherwise reasoning is replayed from its encrypted content.
import { Schema } from "effect"
import type { MediaPart, Message, ReasoningPart, TextPart, ToolResultPart } from "../../schema/messages.ts"
import type { LLMRequest } from "../../schema/request.ts"
import * as Shared from "../shared.ts"
import { IMAGE_MIMES, toolContentParts, validateMedia } from "../utils/media.ts"
import * as OpenAIOptions from "../utils/openai-options.ts"

/**
 * Names the protocol in the messages of refused requests, here and in the lowering of the
 * request's options and tool choice.
 */
export const LABEL = "OpenAI Responses"

const { Literal, Struct } = Schema
const text = Schema.String

const InputContent = Schema.Union([
  Struct({ type: Literal("input_text"), text }),
  Struct({ type: Literal("input_image"), image_url: text }),
])

/**
 * Messages are told apart by `role` and the other items by `type`. `lowerMessages` relies on this
 * when it looks for a user message to extend.
 */
export const InputItem = Schema.Union([
  Struct({ role: Literal("system"), content: text }),
  Struct({ role: Literal("user"), content: Schema.Array(InputContent) }),
  Struct({ role: Literal("assistant"), content: Schema.Array(Struct({ type: Literal("output_text"), text })) }),
  Struct({
    type: Literal("reasoning"),
    id: Schema.optional(text),
    summary: Schema.Array(Struct({ type: Literal("summary_text"), text })),
    encrypted_content: Shared.optionalNull(text),
  }),
  Struct({ type: Literal("item_reference"), id: text }),
  Struct({ type: Literal("function_call"), call_id: text, name: text, arguments: text }),
  Struct({
    type: Literal("function_call_output"),
    call_id: text,
    output: Schema.Union([text, Schema.Array(InputContent)]),
  }),
])
type InputItem = typeof InputItem.Type

/**
 * Kept mutable on purpose: the item is already in the list while later parts of the same reasoning
 * still add to it.
 */
interface Replay {
  readonly type: "reasoning"
  readonly summary: Array<{ type: "summary_text"; text: string }>
  encrypted_content?: string
}

const lowerContent = (part: TextPart | MediaPart): typeof InputContent.Type =>
  part.type === "text"
    ? { type: "input_text", text: part.text }
    : { type: "input_image", image_url: validateMedia(LABEL, part, IMAGE_MIMES).dataUrl }

/**
 * Content results keep their texts and images as separate parts; any other result becomes a single
 * string.
 */
const lowerToolResult = (part: ToolResultPart): InputItem => ({
  type: "function_call_output",
  call_id: part.id,
  output:
    part.result.type === "content"
      ? toolContentParts(part.result.value).map(lowerContent)
      : Shared.toolResultText(part),
})

const ASSISTANT_PARTS = ["text", "reasoning", "tool-call", "tool-result"] as const

/**
 * Walks the parts in order and builds items that keep that order. Neighbouring texts share a
 * message, and parts with the same item id share one reference or one replayed item.
 */
const lowerAssistantMessage = (message: Message, stored: boolean) => {
  const items: Array<InputItem> = []
  const referenced = new Set<string>()
  const replays = new Map<string, Replay>()
  let texts: Array<{ type: "output_text"; text: string }> | undefined

  // The item takes its place in the list at its first part. Parts "a" and "b" of item "r" give one
  // item with two summary texts, standing where "a" stood.
  const replay = (id: string, part: ReasoningPart) => {
    const item = replays.get(id) ?? { type: "reasoning", summary: [] }
    if (!replays.has(id)) items.push(item)
    replays.set(id, item)
    // A part with no text adds no summary entry, but its encrypted content below still counts.
    if (part.text) item.summary.push({ type: "summary_text", text: part.text })
    const encrypted: unknown = part.providerMetadata?.openai?.reasoningEncryptedContent
    // Only a string is taken, so a null on one part does not erase what another part supplied.
    // When several carry a string, the last wins.
    if (typeof encrypted === "string") item.encrypted_content = encrypted
  }

  const content = Shared.withoutLastThoughts(message.content)
  for (const part of Shared.supportedContent(LABEL, { ...message, content }, ASSISTANT_PARTS)) {
    if (part.type === "text") {
      // The array is pushed once and then filled in place by the texts that follow.
      if (!texts) {
        texts = []
        items.push({ role: "assistant", content: texts })
      }
      texts.push({ type: "output_text", text: part.text })
      continue
    }
    // Any part other than text ends the run, even one that produces no item.
    texts = undefined
    if (part.type === "tool-call") {
      // A hosted call is represented by its result, which carries on to the id check below.
      if (part.providerExecuted) continue
      items.push({ type: "function_call", call_id: part.id, name: part.name, arguments: Shared.encodeJson(part.input) })
      continue
    }
    if (part.type === "tool-result" && !part.providerExecuted) {
      // A result that the provider did not produce itself belongs in a tool message.
      throw Shared.unsupportedContent(LABEL, "assistant", ASSISTANT_PARTS)
    }
    const id: unknown = part.providerMetadata?.openai?.itemId
    // Without a usable id the part can be neither referenced nor replayed. `referenced` fills only
    // when the server stores, so replayed parts with a repeated id still get through.
    if (typeof id !== "string" || !id || referenced.has(id)) continue
    if (stored) {
      referenced.add(id)
      items.push({ type: "item_reference", id })
    } else if (part.type === "reasoning") replay(id, part)
  }
  return items
}

/**
 * Only reasoning items have a summary, so this picks out those for which no part brought encrypted
 * content.
 */
const isUnreplayable = (item: InputItem) => "summary" in item && item.encrypted_content === undefined

export const lowerMessages = (request: LLMRequest): ReadonlyArray<InputItem> => {
  // Only an explicit false switches to replaying; an unset option counts as stored. The reader of
  // the stream applies the same test, and the two must agree for the metadata it emits to be
  // enough here.
  const stored = OpenAIOptions.store(request) !== false
  const items: Array<InputItem> = []
  if (request.system.length > 0) items.push({ role: "system", content: Shared.joinText(request.system) })

  for (const message of request.messages) {
    switch (message.role) {
      case "system": {
        const update = lowerContent(Shared.wrappedSystemUpdate(LABEL, message))
        const last = items.at(-1)
        // A user message followed by an update becomes one item with the update as its last
        // content. The item is replaced, not changed, as its content is read-only.
        if (last && "role" in last && last.role === "user") {
          items[items.length - 1] = { role: "user", content: [...last.content, update] }
        } else items.push({ role: "user", content: [update] })
        break
      }
      case "user":
        items.push({
          role: "user",
          content: Shared.supportedContent(LABEL, message, ["text", "media"]).map(lowerContent),
        })
        break
      case "assistant":
        items.push(...lowerAssistantMessage(message, stored))
        break
      case "tool":
        items.push(...Shared.supportedContent(LABEL, message, ["tool-result"]).map(lowerToolResult))
    }
  }
  // This has to wait until a message's parts are all read, since the encrypted content may come
  // with a later part than the one that created the item.
  return items.filter((item) => !isUnreplayable(item))
}
