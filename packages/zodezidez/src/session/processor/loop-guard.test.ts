import { MessageID, PartID, type ToolPart } from "@zodezidez/schema/v1/session"
import { expect, it } from "vitest"
import { callsOf } from "./loop-guard.ts"

const search = (output: string, truncated: boolean): ToolPart => ({
  id: PartID.ascending(),
  messageID: MessageID.ascending(),
  sessionID: "ses_1" as ToolPart["sessionID"],
  type: "tool",
  callID: "call",
  tool: "glob",
  state: { status: "completed", input: {}, output, title: "", metadata: { truncated }, time: { start: 0, end: 0 } },
})

it("takes whatever a search shows of too many results for the same", () => {
  const [first, other] = callsOf([search("a", true), search("b", true)])
  expect(first).toEqual(other)
  const [whole, changed] = callsOf([search("a", false), search("b", false)])
  expect(whole).not.toEqual(changed)
})
