// Follows a turn's steps through a session's messages, for the judge of whether they still get anywhere.
import type * as SessionMessage from "@zodezidez/schema/session-message"
import { type Course, callOf, STANDSTILL } from "../standstill.ts"

const callsOf = ({ content }: SessionMessage.Assistant) =>
  content.flatMap((item) => {
    if (item.type !== "tool") return []
    const { name, state } = item
    const hasWorked = state.status === "completed"
    return [callOf(name, state.input, hasWorked ? JSON.stringify([state.content, state.structured]) : undefined)]
  })

/** Takes the messages that a model is given, oldest first. A turn goes on through compactions. */
export const follow = (course: Course, messages: ReadonlyArray<SessionMessage.Message>) => {
  const start = messages.findLastIndex(({ type }) => type === "user" || type === "synthetic" || type === "shell")
  course.begin(messages[start]?.id)
  for (const message of messages.slice(start + 1)) {
    if (course.has(message.id)) continue
    if (message.type === "compaction") course.add(message.id, [])
    if (message.type !== "assistant") continue
    // Whoever has the work go on after this means it.
    if (message.error?.message === STANDSTILL) course.agree(message.id, "once")
    course.add(message.id, callsOf(message))
  }
}
