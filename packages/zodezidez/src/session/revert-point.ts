// Where a revert begins, what it undoes, and what is removed once it is final. All messages are given oldest first.
import type * as V1 from "@zodezidez/schema/v1/session"

type Messages = ReadonlyArray<V1.WithParts>

/** A whole message, or one of its parts, from which everything is undone. */
export interface Point {
  readonly messageID: V1.MessageID
  readonly partID?: V1.PartID | undefined
}

export interface Reverted {
  readonly point: Point
  /** The messages that are undone, wholly or in part. */
  readonly messages: Messages
  /** Those whose changes of files are undone. */
  readonly parts: ReadonlyArray<V1.Part>
}

/**
 * A message is undone in part only where an answer has something to say before that part; otherwise its whole turn is.
 * Nothing is found for an unknown message or part, or a message without parts.
 */
export const findReverted = (messages: Messages, { messageID, partID }: Point): Reverted | undefined => {
  const parts = messages.flatMap((message, index) => message.parts.map((part) => ({ part, index })))
  const target = parts.findIndex(({ part }) => (partID ? part.id === partID : part.messageID === messageID))
  if (target < 0) return undefined
  const { index } = parts[target]!
  const isPartial =
    partID !== undefined &&
    parts
      .slice(0, target)
      .some(({ part, index: own }) => own === index && (part.type === "text" || part.type === "tool"))
  const question = messages.findLastIndex(({ info }, position) => position <= index && info.role === "user")
  const start = isPartial || question < 0 ? index : question
  return {
    point: { messageID: messages[start]!.info.id, ...(isPartial && { partID }) },
    messages: messages.slice(start),
    parts: parts.slice(target + 1).map(({ part }) => part),
  }
}

/** Those of the parts that an earlier revert, which still stands, has not undone already. */
export const notYetUndone = (parts: ReadonlyArray<V1.Part>, standing: Point | undefined) => {
  if (!standing) return parts
  const { messageID, partID } = standing
  const end = parts.findIndex((part) => (partID ? part.id === partID : part.messageID === messageID))
  return parts.slice(0, Math.max(0, end))
}

export interface Removed {
  readonly messages: ReadonlyArray<V1.Info>
  readonly parts: ReadonlyArray<V1.Part>
}

export const findRemoved = (messages: Messages, { messageID, partID }: Point): Removed => {
  const target = messages.findIndex(({ info }) => info.id === messageID)
  // When the message itself is gone, only its identifier still tells which ones came later.
  const undone = target < 0 ? messages.filter(({ info }) => info.id > messageID) : messages.slice(target)
  if (target < 0 || !partID) return { messages: undone.map(({ info }) => info), parts: [] }
  const { parts } = messages[target]!
  const first = parts.findIndex((part) => part.id === partID)
  return { messages: undone.slice(1).map(({ info }) => info), parts: first < 0 ? [] : parts.slice(first) }
}
