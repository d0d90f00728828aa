// What of a session's messages counts: the part of the history that the model gets to see, and where its work stands.
import { byCreation } from "@zodezidez/schema/order"
import type * as V1 from "@zodezidez/schema/v1/session"

type Message = V1.WithParts

export const compactionOf = ({ parts }: Message) => parts.find((part) => part.type === "compaction")

/** A message of the user, not a request to compact. */
export const isPrompt = (message: Message) => message.info.role === "user" && !compactionOf(message)

/** The summary that a compaction ended well with. */
export const isSummary = (info: V1.Info): info is V1.Assistant =>
  info.role === "assistant" && info.summary === true && Boolean(info.finish) && !info.error

/** Takes a session's messages newest first and says at which one the history begins that the model sees. */
export const historyStart = () => {
  const summarized = new Set<string>()
  let tail: string | undefined

  return (message: Message): boolean => {
    const { info } = message
    if (tail !== undefined) return info.id === tail
    if (info.role === "assistant") {
      if (isSummary(info)) summarized.add(info.parentID)
      return false
    }
    const compaction = summarized.has(info.id) ? compactionOf(message) : undefined
    if (!compaction) return false
    tail = compaction.tail_start_id
    return tail === undefined || tail === info.id
  }
}

/**
 * Puts the messages that a compaction kept behind its summary, which tells of everything before them. Other summaries of
 * that are left out: those of compactions before, and what earlier attempts at this one came to. Takes and gives the
 * messages oldest first.
 */
export const summaryFirst = (messages: ReadonlyArray<Message>): ReadonlyArray<Message> => {
  const summary = messages.findLast(({ info }) => isSummary(info))
  const requestID = summary?.info.role === "assistant" ? summary.info.parentID : undefined
  const start = messages.findIndex(({ info }) => info.id === requestID)
  const request = messages[start]
  if (!summary || !request) return messages
  const tail = messages.findIndex(({ info }) => info.id === (compactionOf(request)?.tail_start_id ?? requestID))
  if (tail < 0 || tail > start) return messages

  const isTalk = (message: Message) => isPrompt(message) || (message.info.role === "assistant" && !message.info.summary)
  const isLater = ({ info }: Message) => info.role === "user" || !info.summary || info.parentID !== requestID
  const kept = messages.slice(tail, start).filter(isTalk)
  return [request, summary, ...kept, ...messages.slice(start + 1).filter(isLater)]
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
