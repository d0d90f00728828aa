// Rewrites the messages of one model call into a list that the model's family and SDK package accept.
import type { Model } from "../record.ts"
import { unsupportedParts } from "./attachments.ts"
import { applyCaching } from "./caching.ts"
import type { CallOptions } from "./call-options.ts"
import { isApproval, type KeyedOptions, type Message, type Messages, mapParts } from "./message-list.ts"
import { normalizeMessages } from "./normalize.ts"
import { sdkKey } from "./sdk-key.ts"

const STORES_ITEMS = ["@ai-sdk/openai", "@ai-sdk/azure", "@ai-sdk/amazon-bedrock/mantle", "@ai-sdk/github-copilot"]

export const message = <M extends Message>(
  messages: ReadonlyArray<M>,
  model: Model,
  options: CallOptions,
): Array<M> => {
  const shaped = applyCaching(normalizeMessages(unsupportedParts(messages, model), model), model, options)
  // Each step turns messages of the caller's kind into others of that kind.
  return packageOptions(shaped, model, options) as Array<M>
}

const packageOptions = (messages: Messages, { providerID, api }: Model, { store }: CallOptions): Messages => {
  // This package gives the signatures of Gemini's calls under the provider's id, and takes them back under "google".
  const key = api.npm === "@ai-sdk/openai-compatible" ? "google" : sdkKey(api.npm)
  if (!key) return messages
  const renamed = key === providerID ? messages : mapProviderOptions(messages, (own) => rename(own, providerID, key))
  // What the provider doesn't store can't be referred to.
  return store === true || !STORES_ITEMS.includes(api.npm)
    ? renamed
    : mapProviderOptions(renamed, (own) => withoutItemId(own, key))
}

const mapProviderOptions = (messages: Messages, change: (options: KeyedOptions) => KeyedOptions): Messages => {
  const changed = <T extends Pick<Message, "providerOptions">>(target: T): T =>
    target.providerOptions ? { ...target, providerOptions: change(target.providerOptions) } : target
  return messages.map((message) => mapParts(changed(message), (part) => (isApproval(part) ? part : changed(part))))
}

const rename = (options: KeyedOptions, from: string, to: string): KeyedOptions => {
  if (!Object.hasOwn(options, from)) return options
  const { [from]: entry, ...others } = options
  return { ...others, [to]: entry }
}

const withoutItemId = (options: KeyedOptions, key: string): KeyedOptions => {
  if (options[key]?.itemId === undefined) return options
  const { itemId: _, ...entry } = options[key]
  return { ...options, [key]: entry }
}
