/*
 * Checks what a stored tool call is reduced to before calls are compared for a loop. Each test
 * builds a completed part with a few fields overridden, passes it alone through `callsOf`, and
 * looks at the one entry that comes back.
 */
import { MessageID, PartID, type ToolPart, type ToolStateCompleted } from "@zodezidez/schema/v1/session"
import { expect, it } from "vitest"
import { callsOf } from "./loop-guard.ts"

const ids = { messageID: MessageID.ascending(), sessionID: "ses_1" as ToolPart["sessionID"] }

const callOf = (tool: string, state: Partial<ToolStateCompleted>) => {
  const time = { start: 0, end: 3000 }
  const part = { ...ids, id: PartID.ascending(), type: "tool", callID: "call", tool } as const
  const completed = { status: "completed", input: {}, output: "", title: "", metadata: {}, time, ...state } as const
  return callsOf([{ ...part, state: completed }])[0]
}

it("takes whatever a search shows of too many results for the same", () => {
  const search = (output: string, truncated: boolean) => callOf("glob", { output, metadata: { truncated } })
  // For a truncated glob `resultOf` drops the output, so "a" and "b" both become an empty text.
  expect(search("a", true)).toEqual(search("b", true))
  expect(search("a", false)).not.toEqual(search("b", false))
})

it("tells pictures apart", () => {
  const look = (data: string) => {
    const url = `data:image/png;base64,${data}`
    return callOf("screenshot", {
      attachments: [{ ...ids, id: PartID.ascending(), type: "file", mime: "image/png", url }],
    })
  }
  expect(look("AAAA")).toEqual(look("AAAA"))
  expect(look("AAAA")).not.toEqual(look("BBBB"))
})

it("counts the time for which any tool has run, but not a subagent's", () => {
  expect(callOf("browser_wait", {})?.seconds).toBe(3)
  // A `sessionId` in the metadata marks a subagent, whose 3000 ms count as 0 seconds.
  expect(callOf("task", { metadata: { sessionId: "ses_2" } })?.seconds).toBe(0)
})
