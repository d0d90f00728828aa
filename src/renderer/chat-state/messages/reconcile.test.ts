/*
 * Checks how the page's list and a history snapshot merge, both once a run is over and while its
 * prompt still waits. Most cases write the lists as short words, which `list` turns into messages
 * and `describeList` turns back, so that order and marks are compared as one string. The cases at
 * the end build messages by hand, because they look at content, row keys or block state.
 */
import { expect, test } from "vitest"
import { assistantMessage, compactionBlock, userMessage } from "../../testing/records.ts"
import type { PresentedMessage } from "../presented-message.ts"
import { keepLocalMessages, reconcileLocalMessages } from "./reconcile.ts"

/** "u1" is a prompt, "a1" an answer; "!" marks it local, "?" admitted, "~" pending. */
const list = (text: string) =>
  text.split(" ").map((word): PresentedMessage => {
    // Without the `g` flag only the first mark is removed, so a word can carry just one.
    const id = word.replace(/\W/, "")
    if (id === "bill")
      return { id, role: "assistant", text: "", source: "local", blocks: [{ id, type: "billing", message: "" }] }
    // Has to come before the prefix check below, or "unpaid" would end up as a prompt.
    if (id === "unpaid") return assistantMessage(id, [{ id, type: "billing", message: "" }], { failed: true })
    if (id.startsWith("a")) return assistantMessage(id, id, { pending: word.endsWith("~") })
    return userMessage(id, id, { source: word.endsWith("!") ? "local" : word.endsWith("?") ? "admitted" : undefined })
  })

/**
 * A source hides the pending mark; "~" shows only on a message without one.
 */
const describeList = (messages: PresentedMessage[]) =>
  messages
    .map(({ id, source, pending }) => id + (source === "local" ? "!" : source ? "?" : pending ? "~" : ""))
    .join(" ")

test.each([
  ["older pages stay in front", "u1 a1 u2 a2 u9? a9~", "u2 a2 u9 a9", "u1 a1 u2 a2 u9 a9"],
  ["a prompt that the history lacks goes last", "u1 a1 u9!", "u1 a1 u2 a2", "u1 a1 u2 a2 u9!"],
  ["a long turn keeps its prompt and early steps", "u1 a1 u9? a2~ a3~ a9~", "a3 a9", "u1 a1 u9 a2 a3 a9"],
  ["a long turn that the page did not see", "u1 a1 u9?", "a3 a4", "u1 a1 u9 a3 a4"],
  ["an unsent prompt keeps its place", "u1 a1 u2! u9? a9~", "u1 a1 u9 a9", "u1 a1 u2! u9 a9"],
  ["an answer that the server dropped goes", "u9? a9~", "u9", "u9"],
  ["the billing notice stays last", "u1 bill u9?", "u1 u9 a9", "u1 u9 a9 bill!"],
  ["the billing notice goes when the history tells of it", "u1 u9? a9~ bill", "u1 u9 unpaid", "u1 u9 unpaid"],
])("%s", (_name, local, snapshot, expected) => {
  // The same two ids go in for every row. Where the local list lacks "a9", no answer is looked
  // for. In the long turn, "a9" is shared and stands after "u9", which proves the prompt was
  // answered, so it loses its "?" and stays in place.
  expect(describeList(reconcileLocalMessages(list(local), list(snapshot), "a9", "u9"))).toBe(expected)
})

test.each([
  ["a prompt that could not be sent stays so when the history comes late", "u9!", "u1 a1", "u1 a1 u9!"],
  ["an accepted prompt stays before the steps of its long turn", "u9?", "a3 a4", "u9? a3 a4"],
])("%s", (_name, local, snapshot, expected) => {
  // Nothing is shared here, so the source decides: a local prompt goes behind the history, an
  // admitted one in front of it.
  const shown = keepLocalMessages(list(local), list(snapshot))
  expect(describeList(shown)).toBe(expected)
  const settled = describeList(reconcileLocalMessages(shown, list(snapshot), "", "u9"))
  // The first merge's result is fed to the second, which must keep the order. Only "?" goes,
  // because later steps show that the prompt arrived; "!" stays.
  expect(settled).toBe(expected.replace("?", ""))
})

// The echo matches only because it is blank. It gives the id, the local row gives text, blocks and
// key, and the source disappears.
test("a blank echo under another id shows the prompt's content in the prompt's row", () => {
  const prompt = userMessage("local", "Привет", { source: "admitted", renderKey: "row" })
  expect(reconcileLocalMessages([prompt], [userMessage("server", [])], "", "local")).toEqual([
    { id: "server", role: "user", text: "Привет", blocks: prompt.blocks, renderKey: "row" },
  ])
})

// "u1" is on the page already, so it is no candidate for the echo of "u2" despite the equal text.
test("an unsent prompt is not mistaken for an earlier one that says the same", () => {
  const history = [userMessage("u1", "Дальше"), assistantMessage("a1", "Готово")]
  const unsent = userMessage("u2", "Дальше", { source: "local", renderKey: "u2" })
  expect(reconcileLocalMessages([...history, unsent], history, "", "u2")).toEqual([...history, unsent])
})

// "a1" is in the snapshot itself, so "a2" must not inherit its row; otherwise both would have the
// key "a1".
test("no two rows get one key when the last step was never drawn", () => {
  const local = [userMessage("u", "?"), assistantMessage("a1", "Шаг", { renderKey: "a1" })]
  const merged = reconcileLocalMessages(local, [...list("u a1"), assistantMessage("a2", [])], "a1", "u")
  expect(merged.map(({ id, renderKey }) => renderKey ?? id)).toEqual(["u", "a1", "a2"])
})

test("a compaction that the page saw finish does not run again", () => {
  const done = compactionBlock("c", { status: "completed", summary: "Итог" })
  const [merged] = reconcileLocalMessages(
    [assistantMessage("m", [done])],
    [assistantMessage("m", [compactionBlock("c")])],
  )
  expect(merged?.blocks).toEqual([done])
})
