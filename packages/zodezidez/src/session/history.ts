// What of a session's messages counts: the part of the history that the model gets to see, and where its work stands.
import { byCreation } from "@zodezidez/schema/order"
import type * as V1 from "@zodezidez/schema/v1/session"

type Message = V1.WithParts

const compactionOf = ({ parts }: Message) => parts.find((part) => part.type === "compaction")

/** Takes a session's messages newest first and says at which one the history begins that the model sees. */
export const historyStart = () => {
  const summarized = new Set<string>()
  let tail: string | undefined

  return (message: Message): boolean => {
    const { info } = message
    if (tail !== undefined) return info.id === tail
    if (info.role === "assistant") {
      if (info.summary && info.finish && !info.error) summarized.add(info.parentID)
      return false
    }
    const compaction = summarized.has(info.id) ? compactionOf(message) : undefined
    if (!compaction) return false
    tail = compaction.tail_start_id
    return tail === undefined || tail === info.id
  }
}

/**
 * Puts the messages that a compaction kept behind its summary, which tells of what was before them. Takes and gives
 * the messages oldest first.
 */
export const summaryFirst = (messages: ReadonlyArray<Message>): ReadonlyArray<Message> => {
  const request = messages.findLastIndex(
    (message) => message.info.role === "user" && compactionOf(message)?.tail_start_id !== undefined,
  )
  if (request < 0) return messages
  const { info } = messages[request]!
  const tailID = compactionOf(messages[request]!)?.tail_start_id
  const tail = messages.findIndex((message) => message.info.id === tailID)
  const summary = messages.findIndex(
    (message, index) =>
      index > request && message.info.role === "assistant" && message.info.summary && message.info.parentID === info.id,
  )
  if (tail < 0 || tail >= request || summary < 0) return messages
  return [...messages.slice(request, summary + 1), ...messages.slice(tail, request), ...messages.slice(summary + 1)]
}

/** The history that the model sees, oldest first, out of messages given newest first. */
export const filterCompacted = (newestFirst: Iterable<Message>): ReadonlyArray<Message> => {
  const isStart = historyStart()
  const kept: Array<Message> = []
  for (const message of newestFirst) {
    kept.push(message)
    if (isStart(message)) break
  }
  return summaryFirst(kept.reverse())
}

export interface Latest {
  readonly user: V1.User | undefined
  readonly assistant: V1.Assistant | undefined
  /** The newest answer whose last model call has ended. */
  readonly finished: V1.Assistant | undefined
  /** The subtasks and compactions that were asked for after it. */
  readonly tasks: ReadonlyArray<V1.SubtaskPart | V1.CompactionPart>
}

/** Takes messages in any order. */
export const latest = (messages: ReadonlyArray<Message>): Latest => {
  let [user, assistant, finished]: [V1.User?, V1.Assistant?, V1.Assistant?] = []
  const isAfter = (info: V1.Info, other: V1.Info | undefined) => !other || byCreation(info, other) > 0
  for (const { info } of messages) {
    if (info.role === "user") {
      if (isAfter(info, user)) user = info
      continue
    }
    if (isAfter(info, assistant)) assistant = info
    if (info.finish && isAfter(info, finished)) finished = info
  }
  const tasks = messages
    .filter(({ info }) => isAfter(info, finished))
    .flatMap(({ parts }) => parts.filter((part) => part.type === "subtask" || part.type === "compaction"))
  return { user, assistant, finished, tasks }
}
