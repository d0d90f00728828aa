// Follows a turn's steps through the stored messages, for the judge of whether they still get anywhere.
import type { Course } from "@zodezidez/core/session/standstill"
import { byCreation } from "@zodezidez/schema/order"
import type * as V1 from "@zodezidez/schema/v1/session"
import { isContinuation } from "../compaction/resume.ts"
import { isPrompt } from "../message/history.ts"
import { callsOf } from "../processor/loop-guard.ts"
import { changesOf } from "../written-files.ts"

/** What a step has changed. There may be no snapshots, which would tell what commands change. */
const filesOf = (parts: ReadonlyArray<V1.Part>) =>
  parts.flatMap((part) => (part.type === "patch" ? part.files : changesOf(part).map(({ file }) => file)))

/** Takes the history as the model sees it. A turn goes on through compactions, until somebody says something new. */
export const follow = (course: Course, history: ReadonlyArray<V1.WithParts>) => {
  const messages = history.toSorted((a, b) => byCreation(a.info, b.info))
  const start = messages.findLastIndex((message) => isPrompt(message) && !isContinuation(message))
  course.begin(messages[start]?.info.id)
  for (const { info, parts } of messages.slice(start + 1)) {
    if (info.role === "user" || info.time.completed === undefined || course.has(info.id)) continue
    // Whoever has the work go on after this means it.
    if (info.error?.name === "StandstillError") course.agree(info.id, "once")
    course.add(info.id, callsOf(parts), filesOf(parts))
  }
}
