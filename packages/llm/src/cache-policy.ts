// Turns a request's `cache` setting into hints on its last tool, its last system part and chosen messages, for the
// routes whose providers cache only where they are told to.
import { Message } from "./schema/messages.ts"
import { CacheHint, type CachePolicyObject } from "./schema/options.ts"
import { LLMRequest, ToolDefinition } from "./schema/request.ts"

/**
 * Matched against the route's id, so these strings must equal the ids that the routes declare.
 */
const HINTED_ROUTES = ["anthropic-messages", "bedrock-converse"]
/**
 * Stands in when a request has no policy object: `undefined` and strings other than "none" lead
 * here.
 */
const AUTO: CachePolicyObject = { tools: true, system: true, messages: "latest-user-message" }

type Messages = ReadonlyArray<Message>

/** The same list, when there is no such item or it has a hint of its own. */
const mark = <Item extends { readonly cache?: CacheHint | undefined }>(
  items: ReadonlyArray<Item>,
  index: number,
  marked: (item: Item) => Item,
) => {
  const item = items[index]
  return !item || item.cache ? items : items.with(index, marked(item))
}

/**
 * Hints the last text part, or the last part if there is no text: [text, image] gets it at index
 * 0. An index that misses, such as -1 from a search without a match, and an empty message both
 * give back the same list.
 */
export const markMessageAt = (messages: Messages, index: number, cache: CacheHint): Messages => {
  const message = messages[index]
  if (!message) return messages
  const text = message.content.findLastIndex((part) => part.type === "text")
  const content = mark(message.content, text >= 0 ? text : message.content.length - 1, (part) => ({ ...part, cache }))
  return content === message.content ? messages : messages.with(index, new Message({ ...message, content }))
}

export const markMessages = (messages: Messages, strategy: CachePolicyObject["messages"], hint: CacheHint) => {
  if (!strategy) return messages
  if (typeof strategy === "object") {
    // With three messages, a tail of 2.9 gives 3 - 2 = 1, so messages 1 and 2 are marked; a tail
    // of 9 gives -6 and takes in all three.
    const from = messages.length - Math.floor(strategy.tail)
    return messages.reduce(
      (marked, _, index) => (index >= from ? markMessageAt(marked, index, hint) : marked),
      messages,
    )
  }
  const role = strategy === "latest-assistant" ? "assistant" : "user"
  const index = messages.findLastIndex((message) => message.role === role)
  return markMessageAt(messages, index, hint)
}

export const applyCachePolicy = (request: LLMRequest): LLMRequest => {
  if (!HINTED_ROUTES.includes(request.model.route.id) || request.cache === "none") return request
  const policy = typeof request.cache === "object" ? request.cache : AUTO
  const cache = new CacheHint({ type: "ephemeral", ttlSeconds: policy.ttlSeconds })
  const tools = policy.tools
    ? mark(request.tools, request.tools.length - 1, (tool) => new ToolDefinition({ ...tool, cache }))
    : request.tools
  const system = policy.system
    ? mark(request.system, request.system.length - 1, (part) => ({ ...part, cache }))
    : request.system
  const messages = markMessages(request.messages, policy.messages, cache)
  // Comparing by identity works because the helpers return their input list when they change
  // nothing. A helper that copied regardless would make a second pass build a new request.
  const unchanged = tools === request.tools && system === request.system && messages === request.messages
  return unchanged ? request : LLMRequest.update(request, { tools, system, messages })
}
