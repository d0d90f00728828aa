// How much of the context window an assistant message reports as used, before the window's size is known.
import type { ContextUsage } from "../../../bridge/records/chat.ts"
import type { ServerMessage } from "./chat-message.ts"
import { amountOf, fieldsOf, type Loose, numberOf, textOf } from "./loose.ts"

export type ContextUsageSource = Omit<ContextUsage, "size">

/**
 * The cache counts are added to the input: input 100, read 40 and write 10 give 150 used. Missing
 * cache counts are 0, but a negative one rejects the whole report, as does a missing input. A
 * missing cost merely leaves `cost` out.
 */
export function contextUsageSourceFromInfo(info: Loose): ContextUsageSource | undefined {
  const [messageID, providerID, modelID] = [textOf(info.id), textOf(info.providerID), textOf(info.modelID)]
  const tokens = fieldsOf(info.tokens)
  const input = amountOf(tokens.input)
  if (info.role !== "assistant" || !messageID || !providerID || !modelID || input === undefined) return undefined
  const cache = fieldsOf(tokens.cache)
  const [read, write] = [numberOf(cache.read) ?? 0, numberOf(cache.write) ?? 0]
  const used = input + read + write
  if (read < 0 || write < 0 || used === 0) return undefined
  const amount = amountOf(info.cost)
  return {
    messageID,
    model: { providerID, modelID },
    input,
    cache: { read, write },
    used,
    ...(amount !== undefined && { cost: { amount, currency: "USD" } }),
  }
}

/**
 * A message without a usable report, such as one whose counts are all 0, is passed over for an
 * earlier one.
 */
export const latestContextUsageSource = (messages: readonly ServerMessage[]) =>
  messages.map(({ info }) => contextUsageSourceFromInfo(info)).findLast(Boolean)
