// Tool-call ids in the spelling that a model family accepts. A call and its result keep the same id.
import * as Hash from "@zodezidez/core/util/hash"
import { type Messages, mapParts } from "./message-list.ts"

export const mapToolCallIds = (messages: Messages, rename: (id: string) => string): Messages =>
  messages.map((message) =>
    mapParts(message, (part) =>
      part.type === "tool-call" || part.type === "tool-result"
        ? { ...part, toolCallId: rename(part.toolCallId) }
        : part,
    ),
  )

/**
 * Exactly nine letters and digits. Where two ids of one list would become the same, the later one gets a digest of
 * itself. Histories grow at their end, so an id keeps its spelling from request to request.
 */
export const mistralToolCallIds = () => {
  const spellings = new Map<string, string>()
  const taken = new Set<string>()
  return (id: string) => {
    const known = spellings.get(id)
    if (known) return known
    let spelling = id
      .replace(/[^A-Za-z0-9]/g, "")
      .slice(0, 9)
      .padEnd(9, "0")
    for (let attempt = 1; taken.has(spelling); attempt++) spelling = Hash.fast(`${attempt} ${id}`).slice(0, 9)
    spellings.set(id, spelling)
    taken.add(spelling)
    return spelling
  }
}
