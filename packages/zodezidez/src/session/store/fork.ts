// Copies a session's messages for another session, under identifiers of their own.
import type { SessionID } from "@zodezidez/schema/session-id"
import * as V1 from "@zodezidez/schema/v1/session"

/** Takes the messages oldest first, and keeps that order and what they say of each other. */
export const copyMessages = (messages: ReadonlyArray<V1.WithParts>, sessionID: SessionID): Array<V1.WithParts> => {
  const copies = new Map<V1.MessageID, V1.MessageID>()
  const copyOf = (id: V1.MessageID) => copies.get(id) ?? id
  return messages.map(({ info, parts }) => {
    const id = V1.MessageID.ascending()
    copies.set(info.id, id)
    const own = { id, sessionID }
    return {
      info: info.role === "assistant" ? { ...info, ...own, parentID: copyOf(info.parentID) } : { ...info, ...own },
      parts: parts.map((part) => {
        const copy = { ...part, id: V1.PartID.ascending(), messageID: id, sessionID }
        if (copy.type !== "compaction" || !copy.tail_start_id) return copy
        return { ...copy, tail_start_id: copyOf(copy.tail_start_id) }
      }),
    }
  })
}
