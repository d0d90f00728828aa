/*
 * Checks the headline, target and text of a sub-agent's card against combinations of the task's
 * own status, its child's status and the child's activity.
 */
import { expect, test } from "vitest"
import type { ToolStatus } from "../../../../bridge/records/chat.ts"
import type { PresentedSubtask } from "../../../chat-state/presented-message.ts"
import { toolBlock } from "../../../testing/records.ts"
import { bash, read, running } from "../../../testing/tool-calls.ts"
import { describeSubtask } from "./subtask-view.ts"

// The child's status outranks the block's: "retry" keeps a completed task running, "idle" ends a
// running one. An error of the block outranks both. While a call is current, its file name
// replaces the title as target, even when it is empty, as for "ls".
test.each<[ToolStatus, Partial<PresentedSubtask>, string, string]>([
  ["pending", {}, "Создал задачу", "Обзор"],
  ["pending", { status: "busy" }, "Выполняю задачу", "Обзор"],
  ["running", { activity: [read("src/a.ts", running), bash("ls")] }, "Читаю файл", "a.ts"],
  ["completed", { status: "retry", activity: [bash("ls")] }, "Выполняю команду", ""],
  ["running", { status: "idle", activity: [bash("ls")] }, "Завершил задачу", "Обзор"],
  ["error", { status: "busy", activity: [bash("ls")] }, "Задача завершилась с ошибкой", "Обзор"],
])("a %s task, case %#", (status, child, headline, target) => {
  const subtask = { sessionID: "child", background: false, ...child }
  expect(describeSubtask(toolBlock("t", "task", { title: "Обзор", status, subtask }))).toMatchObject({
    headline,
    target,
  })
})

test("a task that ended with the user's refusal says so to the user, not as the model reads it", () => {
  // Without words from the child, the card would fall back to this output, so the notice has to
  // come before it.
  const output = "The user rejected permission to use this specific tool call."
  expect(describeSubtask(toolBlock("t", "task", { status: "error", output })).text).toBe(
    "Вы не разрешили это действие.",
  )
})
