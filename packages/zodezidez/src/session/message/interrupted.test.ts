/*
 * Checks that `closeInterrupted` ends the open parts of an unfinished answer at the latest time
 * found in it, and returns other messages untouched. Times are small fixed numbers, so the
 * expected end can be worked out by hand.
 */
import { SessionID } from "@zodezidez/schema/session-id"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { expect, it } from "vitest"
import { assistantMessage, partOf, userMessage } from "../../testing/session.ts"
import { closeInterrupted } from "./interrupted.ts"

const user = userMessage(SessionID.make("ses_1"), { time: { created: 1 } })

it("closes what a lost server has left open, at the last sign of its work", () => {
  const info = assistantMessage(user, { time: { created: 2 } })
  const tool = (state: SessionV1.ToolState) => partOf(info, { type: "tool", tool: "bash", callID: "c", state })
  const done = {
    status: "completed" as const,
    input: {},
    output: "",
    title: "",
    metadata: {},
    time: { start: 3, end: 9 },
  }
  // One part for each way of closing: open reasoning gets an end, a completed call stays, and
  // running and pending calls turn into errors.
  const parts = [
    partOf(info, { type: "reasoning", text: "", time: { start: 3 } }),
    tool(done),
    tool({ status: "running", input: { a: 1 }, metadata: { output: "half" }, time: { start: 5 } }),
    tool({ status: "pending", input: {}, raw: "" }),
  ]
  const closed = closeInterrupted({ info, parts })
  const error = { status: "error", error: "Tool execution aborted" }
  // The end is the greatest of 2 (created), 3, 3, 9 and 5, so 9. The pending call has no time to
  // add and gets 9 as both start and end.
  expect(closed.info).toEqual({ ...info, time: { created: 2, completed: 9 } })
  expect(closed.parts).toMatchObject([
    { time: { start: 3, end: 9 } },
    { state: done },
    {
      state: { ...error, input: { a: 1 }, metadata: { output: "half", interrupted: true }, time: { start: 5, end: 9 } },
    },
    { state: { ...error, metadata: { interrupted: true }, time: { start: 9, end: 9 } } },
  ])
  // `toBe` asks for the same object, not an equal copy: a closed part is passed through.
  expect(closed.parts[1]).toBe(parts[1])
})

it("leaves everything else as it is", () => {
  const complete = assistantMessage(user, { time: { created: 2, completed: 3 } })
  // A user's message has no work to close, and an answer with a `completed` time has ended
  // already.
  for (const info of [user, complete]) {
    const message = { info, parts: [] }
    expect(closeInterrupted(message)).toBe(message)
  }
})
