/*
 * Checks which messages are left for the model after a compaction, in which order, and what
 * `latest` makes of a shuffled list. The histories are written oldest first and reversed for
 * `filterCompacted`, which reads from the newest back and returns them oldest first again.
 * Expected results are given as names or as indexes into the input, so a change of order fails as
 * well as a missing message.
 */
import { SessionID } from "@zodezidez/schema/session-id"
import * as V1 from "@zodezidez/schema/v1/session"
import { expect, it } from "vitest"
import { assistantMessage, partOf, userMessage } from "../../testing/session.ts"
import { filterCompacted, latest } from "./history.ts"

const question = () => userMessage(SessionID.make("ses_1"))
/**
 * Answers count as finished by default. As the fields are spread last, `finish: undefined` makes
 * one that is still open.
 */
const answerTo = (parent: V1.User, fields: Partial<V1.Assistant> = {}) =>
  assistantMessage(parent, { finish: "stop", ...fields })
const withParts = (info: V1.Info, ...parts: ReadonlyArray<V1.Part>): V1.WithParts => ({ info, parts })
/**
 * `tail` is the first message that the compaction keeps word for word; without it, the summary
 * stands for everything before the request.
 */
const compaction = (request: V1.User, tail?: V1.MessageID) =>
  withParts(request, partOf(request, { type: "compaction", auto: true, tail_start_id: tail }))

it("shows the model a compaction's summary, the messages that it kept, and what followed", () => {
  const [old, kept, request, next] = [question(), question(), question(), question()]
  const failed = { name: "UnknownError" as const, data: { message: "" } }
  // Summaries are made anew for each case and aren't in this map, so the lookup below falls back
  // to "summary".
  const names = new Map(
    [old, kept, request, next].map(({ id }, index) => [id, ["old", "kept", "request", "next"][index]]),
  )
  // A tail equal to the request keeps nothing extra. A tail that doesn't exist is never reached,
  // so the whole history comes back in its old order. A summary with an error or without `finish`
  // doesn't count, and nothing is cut off either.
  const cases: ReadonlyArray<readonly [tail: V1.MessageID | undefined, summary: Partial<V1.Assistant>, seen: string]> =
    [
      [undefined, {}, "request summary next"],
      [kept.id, {}, "request summary kept next"],
      [request.id, {}, "request summary next"],
      [V1.MessageID.make("msg_gone"), {}, "old kept request summary next"],
      [undefined, { error: failed }, "old kept request summary next"],
      [undefined, { finish: undefined }, "old kept request summary next"],
    ]
  for (const [tail, fields, seen] of cases) {
    const summary = answerTo(request, { summary: true, ...fields })
    const history = [withParts(old), withParts(kept), compaction(request, tail), withParts(summary), withParts(next)]
    // `filterCompacted` needs the newest message first: it must meet a summary before the request
    // that the summary answers.
    const shown = filterCompacted(history.toReversed()).map(({ info }) => names.get(info.id) ?? "summary")
    expect(shown.join(" ")).toBe(seen)
  }
})

it("shows the model no other summary than the latest, and the newest prompt last", () => {
  const [kept, earlier, next, request, newest] = [question(), question(), question(), question(), question()]
  const stopped = { name: "MessageAbortedError" as const, data: { message: "Aborted" } }
  const messages = [
    withParts(kept),
    compaction(earlier),
    withParts(answerTo(earlier, { summary: true })),
    withParts(next),
    compaction(request, kept.id),
    withParts(answerTo(request, { summary: true, finish: undefined, error: stopped })),
    withParts(newest),
    withParts(answerTo(request, { summary: true })),
  ]
  // The request (4) and its good summary (7) lead, then the kept talk (0, 3), then the newest
  // prompt (6). The earlier compaction and its summary (1, 2) are no talk, and 5 is a failed
  // attempt at the same request.
  expect(filterCompacted(messages.toReversed())).toEqual([4, 7, 0, 3, 6].map((index) => messages[index]))
})

it("finds the newest messages and the tasks that nobody has done yet", () => {
  // Made by a client whose clock is ahead, or before identifiers began anew: the time decides.
  const first = { ...question(), id: V1.MessageID.make("msg_zzz") }
  const done = answerTo(first, { finish: "tool-calls" })
  const second = question()
  const open = answerTo(second, { finish: undefined })
  const task = { type: "subtask", prompt: "", description: "", agent: "general" } as const
  const asked = [partOf(second, task), partOf(second, { type: "compaction", auto: false })]
  // Deliberately not in order of time, since `latest` has to compare the messages and not rely on
  // their positions.
  const messages = [
    withParts(open),
    withParts(first, partOf(first, task)),
    withParts(done),
    withParts(second, partOf(second, { type: "text", text: "" }), ...asked),
  ]
  // The subtask of `first` is missing from the tasks because `done` came after it. The text part
  // of `second` is no task and is left out too.
  expect(latest(messages)).toEqual({ user: second, assistant: open, finished: done, tasks: asked })
  // With `first` alone there is no finished answer, so its subtask still counts as open.
  expect(latest(messages.slice(1, 2)).tasks).toHaveLength(1)
  expect(latest([])).toEqual({ user: undefined, assistant: undefined, finished: undefined, tasks: [] })
})
