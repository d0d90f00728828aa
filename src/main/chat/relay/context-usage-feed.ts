// Tells the page how full the context window is whenever an assistant message reports its tokens. These events wait
// for the model's size, not for a flush.
import type { ModelRef } from "../../../bridge/records/chat.ts"
import type { ServerAddress } from "../../server/request.ts"
import { getContextSize } from "../client/messages.ts"
import { type ContextUsageSource, contextUsageSourceFromInfo } from "../model/context-usage.ts"
import type { Loose } from "../model/loose.ts"
import type { Subscription } from "./subscription.ts"

export function createContextUsageFeed({ workspace, directory, signal, send }: Subscription) {
  const sizes = new Map<string, Promise<number | undefined>>()
  const newest = new Map<string, ContextUsageSource>()

  /** Only a size is kept: after no answer or a failure, the next usage asks again. */
  const cachedContextSize = async (server: ServerAddress, model: ModelRef) => {
    const key = `${model.providerID}\0${model.modelID}`
    const lookup = sizes.get(key) ?? getContextSize(server, directory, model)
    sizes.set(key, lookup)
    let size: number | undefined
    try {
      size = await lookup
      return size
    } finally {
      if (!size) sizes.delete(key)
    }
  }

  return async (server: ServerAddress, sessionID: string, info: Loose) => {
    const source = contextUsageSourceFromInfo(info)
    if (!source) return
    newest.set(sessionID, source)
    try {
      const size = await cachedContextSize(server, source.model)
      if (size && newest.get(sessionID) === source)
        send({ type: "context-usage", workspace, sessionID, ...source, size })
    } catch {
      if (!signal.aborted) console.error("Не удалось обновить использование контекста")
    }
  }
}
