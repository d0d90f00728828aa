/*
 * Checks how the blocks of a message are filtered and folded, and whether a tool call can be found
 * again in the result. Blocks pass through the visibility filter first and the grouping second.
 * Expected values are partial objects, so a case names only the fields it is about.
 */
import { expect, test } from "vitest"
import type { PresentedBlock } from "../../chat-state/presented-message.ts"
import { reasoningBlock, taskBlock, textBlock } from "../../testing/records.ts"
import { bash, call, edit, failed, read, running } from "../../testing/tool-calls.ts"
import { blockCarriesToolCall, groupMessageBlocks, isVisibleBlock } from "./display-blocks.ts"

/**
 * `groupMessageBlocks` expects visible blocks: an empty text that got through would end a run and
 * split its summary.
 */
const fold = (blocks: PresentedBlock[]) => groupMessageBlocks(blocks.filter(isVisibleBlock))
const text = textBlock("t", "Текст")
const thought = reasoningBlock("r", "Мысль")
/**
 * Placed between two reads below, these must vanish without breaking the run, so the count there
 * is 2.
 */
const hidden = [call("todowrite"), { ...text, synthetic: true as const }, textBlock("z", "\u200B\uFEFF ")]

// A running call gives its file name even when a later one is finished. An edit of "A.md" after a
// failed one of "a.md" counts as the same file, now completed; a different file leaves the error
// standing.
test.each<[PresentedBlock[], object[]]>([
  [
    [text, read("a.md"), ...hidden, read("b.md"), text],
    [text, { type: "file-action-summary", kind: "reading", count: 2, currentFileName: "b.md" }, text],
  ],
  [[read("\u202Ea.md", running), read("b.md")], [{ status: "running", currentFileName: "⟨U+202E⟩a.md" }]],
  [[read("a.md"), edit("a.md", failed)], [{ type: "tool-action-summary", status: "error" }]],
  [[edit("a.md", failed), edit("A.md")], [{ status: "completed", count: 1 }]],
  [[edit("a.md", failed), edit("b.md")], [{ status: "error", count: 2 }]],
  [[bash("ls")], [{ type: "tool" }]],
  [[thought, bash("ls")], [{ type: "tool-action-summary", reasonings: [thought] }]],
  [
    [thought, reasoningBlock("s", "Ещё", true), text],
    [{ id: "reasoning-summary:r", running: true }, text],
  ],
  [[call("lsp")], [{ type: "check-action-summary" }]],
  [[call("lsp"), call("task")], [{ type: "tool-action-summary" }]],
  [
    [bash("ls"), call("question"), bash("ls"), taskBlock("k", "child")],
    [{ name: "bash" }, { name: "question" }, { name: "bash" }, { name: "task" }],
  ],
])("blocks %# fold", (blocks, expected) => {
  expect(fold(blocks)).toMatchObject(expected)
})

test("a call is found in the summary that holds it, and not when it is hidden", () => {
  const blocks = [text, bash("a"), bash("b", { callID: "shown" }), call("todowrite", {}, { callID: "hidden" })]
  // The text comes first and the two commands fold into one summary, hence two flags.
  expect(fold(blocks).map((block) => blockCarriesToolCall(block, "shown"))).toEqual([false, true])
  const isFound = (id?: string) => fold(blocks).some((block) => blockCarriesToolCall(block, id))
  expect(["shown", "hidden", undefined].map(isFound)).toEqual([true, false, false])
})
