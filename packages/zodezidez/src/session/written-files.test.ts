/*
 * Checks when writtenFiles keeps the patch of an edit and when it drops it, because a shell
 * command may have made what the edit found.
 */
import { SessionID } from "@zodezidez/schema/session-id"
import { MessageID, PartID, type ToolPart } from "@zodezidez/schema/v1/session"
import { expect, it } from "vitest"
import { writtenFiles } from "./written-files.ts"

const ids = { sessionID: SessionID.make("ses_1"), messageID: MessageID.make("msg_1") }
let count = 0

const call = (tool: string, start: number, end: number, metadata: Record<string, unknown> = {}): ToolPart => {
  const state = { status: "completed" as const, input: {}, output: "", title: "", metadata, time: { start, end } }
  return { ...ids, id: PartID.make(`prt_${count++}`), type: "tool", callID: "", tool, state }
}
const edit = (start: number, foundAt: number) =>
  call("edit", start, start + 500, { filediff: { file: "/a", patch: "@@ -1 +1 @@", foundAt } })

// The command runs from 1000 to 2000. A file last changed at 10 was there before it, so the patch
// stays; one changed at 1500 may be the command's work. In the third case an edit from 1100 to
// 1600 covers 1500 too and explains the change, so both patches stay.
it.each([
  ["a file from long ago", [call("bash", 1000, 2000), edit(3000, 10)], [true]],
  ["what a command has left", [call("bash", 1000, 2000), edit(3000, 1500)], [false]],
  [
    "what another edit has left beside a command",
    [call("bash", 1000, 2000), edit(1100, 10), edit(3000, 1500)],
    [true, true],
  ],
])("knows how an edit has changed %s, unless a command made that", async (_, parts, known) => {
  const [file] = await writtenFiles(parts, parts)
  expect(file?.changes.map(({ patch }) => patch !== undefined)).toEqual(known)
})
