/*
 * Checks the plain functions behind the transcript without mounting a component: messages are
 * folded into rows, waiting requests are given rows, and a prompt is split into what is shown and
 * what can be edited. Results are cached by object identity, so some tests pass the very same
 * message objects again while others replace one with a copy. Where a call is looked up inside a
 * merged answer, the rows must come from `mergeAssistantRuns` first, since it records the steps.
 */
import { describe, expect, test } from "vitest"
import {
  assistantMessage,
  compactionBlock,
  permissionRequest,
  questionRequest,
  reasoningBlock,
  taskBlock,
  textBlock,
  toolBlock,
  userMessage,
} from "../../../testing/records.ts"
import { writeFileContextBlocks } from "../../file-context/file-context.ts"
import { findSearchMatches } from "../search/matches.ts"
import {
  appendPendingInteractionRows,
  isRenderableRow,
  mergeAssistantRuns,
  positionOfCall,
  type Row,
  revertTargetMessageID,
} from "./rows.ts"
import { editorContentOf, userContentOf } from "./user-content.ts"

const ids = (rows: readonly Row[]) => rows.map(({ id }) => id)
const prompt = userMessage("u", "Привет")

describe("the answers of a turn", () => {
  const [a, b, c] = [assistantMessage("a", "Раз \n"), assistantMessage("b", ""), assistantMessage("c", " два")]

  test("are one row, which a prompt or a compaction ends", () => {
    // The empty answer adds no gap, and the white space around the joint gives way to one blank
    // line. One pending message is enough to make the whole row pending.
    const [, row] = mergeAssistantRuns([prompt, a, b, { ...c, pending: true }])
    expect(row).toMatchObject({
      id: "a",
      text: "Раз\n\nдва",
      pending: true,
      blocks: [a, b, c].flatMap((m) => m.blocks),
    })
    const compaction = assistantMessage("k", [compactionBlock("k1")])
    // The compaction keeps a row of its own, so b, which follows it, can't join a.
    expect(ids(mergeAssistantRuns([a, compaction, b, prompt, c]))).toEqual(["a", "k", "b", "u", "c"])
  })

  test("stay the same row until one of them changes", () => {
    const [row] = mergeAssistantRuns([a, b, prompt])
    // `toBe` compares identity: the run is again a and b, so the cached row is returned although
    // the list has grown. Replacing b with a copy makes a new row.
    expect(mergeAssistantRuns([a, b, prompt, c])[0]).toBe(row)
    expect(mergeAssistantRuns([a, { ...b, text: "Ещё" }])[0]?.text).toBe("Раз\n\nЕщё")
  })

  test("have no row while they show nothing", () => {
    expect([prompt, a, b, assistantMessage("t", [toolBlock("t1", "todowrite")])].filter(isRenderableRow)).toEqual([
      prompt,
      a,
    ])
  })

  test("can be reverted once they are finished", () => {
    const unsent = userMessage("v", "?", { source: "local", unsent: true })
    const chats = [[prompt, a, unsent, b], [prompt, { ...a, pending: true }], [prompt, a, userMessage("v", "?")], [a]]
    // In the first chat the unsent prompt is passed over in favour of u. The others have a pending
    // answer, a prompt at the end, and no prompt at all.
    expect(chats.map(revertTargetMessageID)).toEqual(["u", undefined, undefined, undefined])
  })
})

test("a waiting request gets a row unless a tool call or a sub-agent's card shows it", () => {
  // The grandchild's session is two levels down, so it is found only if the search goes into the
  // activity of sub-agents.
  const nested = taskBlock("task", "", {
    subtask: { sessionID: "child", background: false, activity: [taskBlock("inner", "grandchild")] },
  })
  const rows = [assistantMessage("a", [toolBlock("t", "bash", { callID: "call" }), nested])]
  const tool = { messageID: "a", callID: "call" }
  // "own" is shown by its call and "deep" by the nested card. "foreign" names the same call from
  // another session, where the ids mean nothing here, and "bare" names no call, so both need rows.
  const permissions = [
    permissionRequest("own", "main", { tool }),
    permissionRequest("deep", "grandchild"),
    permissionRequest("foreign", "other", { tool }),
    permissionRequest("bare", "main"),
  ]
  expect(ids(appendPendingInteractionRows(rows, "main", [questionRequest("q", "main")], permissions))).toEqual([
    "a",
    "pending-interaction:question:q",
    "pending-interaction:permission:foreign",
    "pending-interaction:permission:bare",
  ])
})

test("a call id that the model reuses is found in the asking message alone", () => {
  const step = (id: string) =>
    assistantMessage(id, [textBlock(`${id}-text`, "Шаг"), toolBlock(`${id}-call`, "bash", { callID: "call_0" })])
  const rows = mergeAssistantRuns([step("a"), userMessage("u", "Ещё"), step("b"), step("c"), step("d")])
  // The last row holds b, c and d as text, call, text, call, text, call. The call of c is at 3; a
  // search by call id alone would stop at 1, in b.
  expect(rows.map((row) => positionOfCall(row, { messageID: "c", callID: "call_0" }))).toEqual([-1, -1, 3])
})

describe("a prompt", () => {
  // The file's content looks like the comment line of an annotation, and must not be taken for
  // one.
  const context = { kind: "file", path: "a.ts", content: "// Комментарий: из файла", language: "ts" } as const
  const block = writeFileContextBlocks([context])

  test("shows its files as contexts, not as text", () => {
    expect(userContentOf(userMessage("u", `Смотри\n\n${block}`))).toMatchObject({
      text: "Смотри",
      blocks: [{ text: "Смотри" }],
      contexts: [context],
      comment: undefined,
    })
  })

  test("hides its annotation note, whose comment holds nothing of the files behind it", () => {
    const note = "Комментарий к элементу в браузере:\nURL: http://localhost\nКомментарий: Крупнее"
    // The file block comes after the note, so it belongs to the note's tail: it is cut off before
    // the comment is read and isn't listed among the contexts.
    expect(userContentOf(userMessage("u", `Поправь\n\n${note}\n\n${block}`))).toMatchObject({
      blocks: [{ text: "Поправь" }],
      contexts: [],
      comment: "Крупнее",
    })
  })

  test("goes into the editor with its documents and all attachments that it holds", () => {
    // With a web address instead of a data URL, as b.jpg has, the content isn't in the message and
    // the attachment is left out.
    const attached = (type: "image" | "file", mime: string, filename: string, url = `data:${mime};base64,AAAAAA==`) =>
      ({ id: filename, type, mime, filename, url }) as const
    const blocks = [
      attached("image", "image/jpeg", "a.jpg"),
      attached("image", "image/jpeg", "b.jpg", "https://a.test/b.jpg"),
      attached("file", "text/plain", "c.log"),
      { id: "d", type: "document", filename: "d.csv", path: ".zodezidez/documents/d.csv" } as const,
    ]
    // Eight base64 characters make 8 * 3 / 4 = 6 bytes, less 2 for the padding: 4.
    const sent = (name: string, mime: string) => ({ name, mime, dataUrl: `data:${mime};base64,AAAAAA==`, size: 4 })
    expect(editorContentOf(userMessage("u", blocks))).toEqual({
      prompt: "",
      attachments: [sent("a.jpg", "image/jpeg"), sent("c.log", "text/plain")],
      stagedDocuments: [{ name: "d.csv", path: ".zodezidez/documents/d.csv" }],
    })
  })
})

test("the search counts each row whose text holds the query, in any case, but no reasoning or tool output", () => {
  const steps = assistantMessage("s", [reasoningBlock("r", "ёлка"), toolBlock("t", "bash", { output: "ёлка" })])
  const rows = [userMessage("u", "Ёлка и ёлка"), steps, assistantMessage("a", "Под ЁЛКАМИ")]
  // The first row holds the word twice but counts once. The query is trimmed, so a blank one finds
  // nothing.
  expect(findSearchMatches(rows, " ёлКА ")).toEqual([
    { index: 0, messageID: "u" },
    { index: 2, messageID: "a" },
  ])
  expect(findSearchMatches(rows, " ")).toEqual([])
})
