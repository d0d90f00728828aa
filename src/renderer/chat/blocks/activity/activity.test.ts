/*
 * Follows tool blocks from their raw fields to the Russian words, line ranges, counts and file
 * paths shown for them. The first table checks the description of a single call, the second the
 * ordered list of files it touches, and the third the sentence that several calls are summed up
 * in. The expected texts are literal, so a change of wording or of the order in which sources are
 * asked shows up here.
 */
import { expect, test } from "vitest"
import { bash, call, edit, failed, read, running } from "../../../testing/tool-calls.ts"
import { toolFilePaths } from "./call-files.ts"
import { describeToolCall } from "./describe.ts"
import { combinedSummaryText, groupByActivityKind } from "./summary.ts"

/**
 * Two body lines look like file headers: "--- note" removes "-- note" and "+++ b.sql" adds "++
 * b.sql". With the hunk's counts of 2 old and 3 new lines they belong to the body, so the patch
 * adds 2, removes 1 and touches only db/a.sql.
 */
const PATCH = "--- a/db/a.sql\n+++ b/db/a.sql\n@@ -12,2 +12,3 @@\n same\n--- note\n+++ b.sql\n+new"

test.each([
  [
    call("grep", { pattern: "foo", path: "src" }, failed),
    { label: "Поиск по паттерну", detail: "«foo» в src", filePath: "" },
  ],
  [
    call("bash", { command: " cat a.ts ", cwd: "/p" }),
    { command: "cat a.ts", workdir: "/p", fileName: "", detail: "" },
  ],
  [call("bash", { command: "echo 👩‍💻 \u202Ea\u00A0b" }), { command: "echo 👩‍💻 ⟨U+202E⟩a⟨U+00A0⟩b" }],
  [call("mcp_viewer", { items: [{ path: "a/b.md" }] }), { kind: "reading", label: "Прочитал", fileName: "b.md" }],
  [call("mcp_viewer", { path: "10.0.0.1:80" }), { kind: "tool", label: "mcp viewer" }],
  [call("db_create_row", {}, running), { kind: "editing", label: "Редактирую", detail: "файл" }],
  [call("read", { path: "C:\\a\\b.ts", startLine: "5", endLine: 5 }), { fileName: "b.ts", range: "#5" }],
  [read("a.ts", { output: "0| x\n 3| y\n 9| z" }), { range: "#3-9" }],
  [edit("a.sql", { metadata: { diff: PATCH } }), { range: "#12-14", diff: { added: 2, removed: 1 } }],
  [edit("a.ts", { metadata: { filediff: { additions: 0, deletions: 0 } } }), { label: "Не удалось изменить" }],
  [call("edit", { oldString: "", newText: "a\nb" }), { diff: { added: 2, removed: 0 } }],
  [call("apply_patch", { patchText: "*** Add File: Makefile\n+x" }), { filePath: "Makefile" }],
  [call("open_browser", { url: "http://a" }, { browserTarget: { kind: "project" } }), { label: "Открыл в браузере" }],
  [call("open_browser", { url: "http://a" }), { label: "Не удалось открыть браузер", detail: "http://a" }],
  [call("question", { questions: [1, 2, 3] }), { label: "Уточнил", detail: "3 вопроса" }],
  [call("question", {}), { label: "Уточнил вопрос", detail: "" }],
  [
    call("lsp", { operation: "hover", filePath: "a/b.ts" }, failed),
    { label: "Проверка не прошла", detail: "hover b.ts" },
  ],
])("call %# is described", (tool, view) => {
  // Compares just the fields that a row names, so a row can pin one rule and leave the rest open.
  expect(describeToolCall(tool)).toMatchObject(view)
})

// Covers spelling and fallback: absolute paths return to the spelling asked for, "X\b.ts" and
// "x/B.ts" are one file, and a patch that leaves only /dev/null and a web address gives way to the
// path field.
test.each([
  [call("apply_patch", { patch: PATCH }), ["db/a.sql"]],
  [read("./b.txt", { metadata: { display: { path: "/home/anna/shop/b.txt" } } }), ["./b.txt"]],
  [edit("src/b.ts", { metadata: { diff: "Index: C:\\shop\\src\\b.ts" } }), ["src/b.ts"]],
  [call("apply_patch", { patch: "--- a/x.md\n+++ /dev/null\n+++ https://a.example/y.md", path: "x.md" }), ["x.md"]],
  [call("fs_update", { files: [{ path: "X\\b.ts" }, { path: "x/B.ts" }, { file: "c.ts" }] }), ["X\\b.ts", "c.ts"]],
  [call("fs_update", {}, { output: "saved src/a.ts" }), ["src/a.ts"]],
  [call("fs_update", {}, { output: `${"a".repeat(50_000)}/b.ts\nsrc/a.ts` }), ["src/a.ts"]],
])("the files of call %#", (tool, paths) => {
  expect(toolFilePaths(tool)).toEqual(paths)
})

// The order of the calls differs from that of the sentence on purpose: in the last row the failed
// edit comes first and is told last.
test.each([
  ["Прочитал 21 файл", Array.from({ length: 21 }, (_, index) => read(`${index}.ts`))],
  ["Прочитал файл", [read("src\\A.ts"), read("src/a.ts")]],
  ["3 команды завершились с ошибкой", [bash("a", failed), bash("b", failed), bash("c", failed)]],
  ["Прочитал файл и не удалось открыть браузер", [read("a.ts"), call("open_browser")]],
  ["Выполнил 2 команды и поиск", [bash("a"), call("grep"), bash("b")]],
  [
    "Прочитал файл, выполняю команду и не удалось отредактировать файл",
    [edit("a.ts", failed), bash("a", running), read("a.ts")],
  ],
])("%s", (text, tools) => {
  expect(combinedSummaryText(groupByActivityKind(tools))).toBe(text)
})
