// Marks up to which a provider may keep the prompt in its cache: the stable beginning and the newest messages.
import { mergeDeep } from "@zodezidez/core/util/merge"
import type { Model } from "../record.ts"
import type { CallOptions } from "./call-options.ts"
import { isApproval, type Message, type Messages } from "./message-list.ts"

const ephemeral = { type: "ephemeral" }

/** Each package reads its own key and ignores the others. */
const mark = {
  anthropic: { cacheControl: ephemeral },
  openrouter: { cacheControl: ephemeral },
  bedrock: { cachePoint: { type: "default" } },
  openaiCompatible: { cache_control: ephemeral },
  copilot: { copilot_cache_control: ephemeral },
  alibaba: { cacheControl: ephemeral },
}

/**
 * Marks at most four messages. With system messages s1, s2, s3 followed by u1, a1, u2, the marks
 * go to s1, s2, a1 and u2. The others are passed on as the same objects, in the same order.
 */
export const applyCaching = (messages: Messages, model: Model, options: CallOptions): Messages => {
  if (!takesMarks(model, options)) return messages
  const system = messages.filter(({ role }) => role === "system").slice(0, 2)
  const newest = messages.filter(({ role }) => role !== "system").slice(-2)
  // Membership goes by object identity, so two messages with equal text are still told apart.
  const marked = new Set([...system, ...newest])
  return messages.map((message) => (marked.has(message) ? withMark(message, model) : message))
}

const takesMarks = ({ id, providerID, api }: Model, options: CallOptions) => {
  const { npm } = api
  // The gateway, and these packages when asked to, place the marks themselves.
  if (npm === "@ai-sdk/gateway") return false
  const anthropic = npm === "@ai-sdk/anthropic"
  // Any value other than undefined counts as asking, even null or false.
  if ((anthropic || npm === "@ai-sdk/google-vertex/anthropic") && options.cacheControl !== undefined) return false
  return (
    anthropic ||
    npm === "@ai-sdk/alibaba" ||
    providerID === "anthropic" ||
    providerID === "google-vertex-anthropic" ||
    [api.id, id].some((name) => name.includes("anthropic") || name.includes("claude"))
  )
}

const withMark = (message: Message, { providerID, api }: Model): Message => {
  const { content } = message
  const last = typeof content === "string" ? undefined : content.at(-1)
  // For these providers the mark belongs on the message itself; for the rest it goes on the last
  // part of the content.
  const wholeMessage =
    providerID === "anthropic" || providerID.includes("bedrock") || api.npm === "@ai-sdk/amazon-bedrock"
  // Text content and an empty list have no last part to mark, and an approval is not marked, so in
  // these cases too the message carries the mark. Otherwise the content list is copied with its
  // last part replaced.
  return wholeMessage || typeof content === "string" || !last || isApproval(last)
    ? marked(message)
    : { ...message, content: [...content.slice(0, -1), marked(last)] }
}

/**
 * Options that the target already has are merged with the marks, not dropped. All the keys are set
 * at once, so nothing here depends on the package.
 */
const marked = <T extends Pick<Message, "providerOptions">>(target: T): T => ({
  ...target,
  providerOptions: mergeDeep(target.providerOptions ?? {}, mark),
})
