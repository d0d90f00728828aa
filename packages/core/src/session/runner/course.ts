// Follows a turn's steps through a session's messages, for the judge of whether they still get anywhere.
import type * as SessionMessage from "@zodezidez/schema/session-message"
import { DateTime } from "effect"
import { capped, MAX_RESULTS } from "../../tool/built-in/search-root.ts"
import { type Course, callOf, isStandstill, type Result } from "../standstill.ts"

type Tool = SessionMessage.AssistantTool

const toolsOf = ({ content }: SessionMessage.Assistant) => content.filter((item) => item.type === "tool")

/** The wait for a permission is part of it: whoever gives one each time sees the repetition. */
const secondsOf = ({ ran, completed }: Tool["time"]) =>
  ran && completed ? (DateTime.toEpochMillis(completed) - DateTime.toEpochMillis(ran)) / 1000 : 0

/** As the model reads it: the records behind a long list of results can be megabytes. */
const resultOf = ({ input, content, structured }: SessionMessage.ToolStateCompleted): Result => {
  const { value: results } = structured
  // Of too many results, a search gives others each time.
  if (Array.isArray(results) && results.length >= capped(Number(input.limit ?? MAX_RESULTS))) return { text: "" }
  if (content.length === 0) return { text: JSON.stringify(structured) }
  return {
    text: content.map((item) => (item.type === "text" ? item.text : "")).join("\n"),
    pictures: content.flatMap((item) => (item.type === "file" ? [item.uri] : [])),
  }
}

const toCall = ({ name, state, time }: Tool) => ({
  ...callOf(name, state.input, state.status === "completed" ? resultOf(state) : undefined),
  seconds: secondsOf(time),
})

/** The file of a write, or those of an edit or a patch. */
const writtenBy = ({ name, state }: Tool): ReadonlyArray<unknown> => {
  if (state.status !== "completed") return []
  const { resource, files } = state.structured
  if (name === "write") return [resource]
  return ["edit", "apply_patch"].includes(name) && Array.isArray(files) ? files.map((each) => each?.file) : []
}

/** What a step has changed. There may be no snapshots, which would tell what commands change. */
const filesOf = (message: SessionMessage.Assistant) =>
  [...(message.snapshot?.files ?? []), ...toolsOf(message).flatMap(writtenBy)].filter(
    (file) => typeof file === "string",
  )

/** Takes the messages that a model is given, oldest first. A turn goes on through compactions. */
export const follow = (course: Course, messages: ReadonlyArray<SessionMessage.Message>) => {
  const start = messages.findLastIndex(({ type }) => type === "user" || type === "synthetic" || type === "shell")
  course.begin(messages[start]?.id)
  for (const message of messages.slice(start + 1)) {
    if (course.has(message.id)) continue
    if (message.type === "compaction") course.add(message.id, [])
    if (message.type !== "assistant") continue
    // Whoever has the work go on after this means it.
    if (isStandstill(message.error?.message)) course.agree(message.id, "once")
    course.add(message.id, toolsOf(message).map(toCall), filesOf(message))
  }
}
