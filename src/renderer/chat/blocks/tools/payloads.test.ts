/*
 * Checks what an opened tool call shows and how the notice of a failed call reads. The first table
 * pairs a call with the fields its payloads must have, from file previews and patches to plain
 * output and refusals. The second feeds a failed call's fields to toolErrorNotice.
 */
import { expect, test } from "vitest"
import { bash, call, edit, failed, read } from "../../../testing/tool-calls.ts"
import { toolErrorNotice } from "./error-notice.ts"
import { toolPayloads } from "./payloads.ts"

/**
 * The calls that use this carry no refusal mark, so the refusal is known from the opening words of
 * the output.
 */
const REJECTED = "The user rejected permission to use this specific tool call."
const update = (name: string) => `*** Update File: src/${name}\n@@\n-a\n+b\n+c\n`
/**
 * These headers open no section of their own, so two such diffs joined stay one payload, titled
 * with the number of files.
 */
const gitDiff = (name: string) => `diff --git a/${name} b/${name}\n--- a/${name}\n+++ b/${name}\n@@ -1 +1 @@\n-a\n+b\n`

test.each([
  [
    read("a.ts", { metadata: { display: { type: "file", text: `${"  x\n".repeat(80)}y`, lineStart: 120 } } }),
    [{ text: `${"  x\n".repeat(80)}… ещё 1 строк`, lineStart: 120, language: "typescript" }],
  ],
  [read("a.py", { output: "a.py\n<content>\n 7| a\n 8|   b\n</content>" }), [{ text: "a\n  b", language: "text" }]],
  [call("write", { filePath: "a.md", content: "# A" }), [{ text: "# A", height: "md", title: "a.md" }]],
  [
    call("apply_patch", { patchText: `*** Begin Patch\n${update("a.ts")}${update("b.css")}*** End Patch` }),
    [
      { id: "preview:0:a.ts", filePath: "src/a.ts", diff: { added: 2, removed: 1 } },
      { id: "preview:1:b.css", text: "@@\n-a\n+b\n+c", language: "diff", diffLanguage: "css" },
    ],
  ],
  [edit("a.ts", { metadata: { diff: gitDiff("a.ts") + gitDiff("b.ts") } }), [{ id: "preview", title: "2 файла" }]],
  [call("edit", { path: "a.ts", oldString: "a", newString: "b" }), [{ text: "--- было\na\n+++ стало\nb" }]],
  [call("grep", {}, { output: "[1]" }), [{ id: "output", title: "Совпадения", language: "json" }]],
  [bash("x", { ...failed, metadata: { output: "no" } }), [{ title: "Ошибка", text: "no" }]],
  [bash("true"), []],
  [bash("x", { ...failed, output: REJECTED }), [{ title: "Ошибка", text: "Вы не разрешили это действие." }]],
  [
    bash("x", { ...failed, output: "No", metadata: { refusal: "question" } }),
    [{ title: "Ошибка", text: "Вы не ответили на вопрос." }],
  ],
])("the payloads of call %#", (tool, payloads) => {
  // Only the fields named in a row are compared, but the number of payloads must match exactly.
  expect(toolPayloads(tool)).toMatchObject(payloads)
})

// The limit is 180 UTF-16 units with the ellipsis. An emoji takes two, so 179 units hold 89 whole
// ones and a half, which is dropped.
test.each([
  [{ output: " a\n\n b " }, "a b"],
  [{ output: "я".repeat(500) }, `${"я".repeat(179)}…`],
  [{ output: "😀".repeat(500) }, `${"😀".repeat(89)}…`],
  [{}, "Инструмент завершился с ошибкой на сервере."],
  [{ output: "x", metadata: { interrupted: true } }, expect.stringContaining("было прервано")],
])("the notice of failure %#", (fields, notice) => {
  // The completed call comes first to show that the notice is taken from the failed one.
  expect(toolErrorNotice([bash("ok"), bash("x", { ...failed, ...fields })])).toEqual(notice)
})
