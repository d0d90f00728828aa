import { afterEach, beforeEach, expect, test, vi } from "vitest"
import type { ToolBlock } from "../../../../bridge/records/chat.ts"
import { assistantMessage, toolBlock, userMessage } from "../../../testing/records.ts"
import { PlanProgressTracker } from "./plan-progress-tracker.svelte.ts"
import { summarizeTodoProgress } from "./todo-progress.ts"

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const items = (...statuses: string[]) => statuses.map((status, index) => ({ content: ` шаг\n  ${index}`, status }))
const list = (...statuses: string[]) => JSON.stringify(items(...statuses))
const turn = (call: Partial<ToolBlock>) => [
  userMessage("u", "Сделай"),
  assistantMessage("m", [toolBlock("t", "todowrite", call)]),
]
const WRITING = turn({ status: "running", input: '{"todos":[{"con' })
const WRITTEN = turn({ output: list("in_progress", "pending") })

// Output wins over input unless it yields no valid item, and a started step wins over an earlier
// pending one: in the 8/11 row, index 9 is current although index 8 is still open.
test.each([
  [list("completed", "pending", "in_progress"), "", "1/3 шаг 2"],
  [list("completed", "cancelled", "pending"), "", "1/3 шаг 1"],
  [list("completed"), list("pending", "pending"), "1/1 Все задачи завершены"],
  ["Ошибка", JSON.stringify({ todos: [null, { content: 1 }, ...items("pending")] }), "0/1 шаг 0"],
  [list(...Array(8).fill("completed"), "pending", "in_progress", "pending"), "", "8/11 шаг 9"],
  ["null", "{", undefined],
])("a call is summarised (%#)", (output, input, expected) => {
  const plan = summarizeTodoProgress({ status: "completed", input, output })
  expect(plan && `${plan.completed}/${plan.total} ${plan.current}`).toBe(expected)
})

function liveTurn() {
  const tracker = new PlanProgressTracker()
  // The first update of a scope marks it as restoring; a transcript without a call clears that
  // mark, so the next call gets a placeholder.
  tracker.update("a", [userMessage("u", "Сделай")], true)
  return { tracker, shown: () => (tracker.creating ? "placeholder" : tracker.progress?.current) }
}

test("a live plan follows its placeholder, outlasts the next empty call and leaves with its turn", () => {
  const { tracker, shown } = liveTurn()
  tracker.update("a", WRITING, true)
  vi.advanceTimersByTime(50)
  tracker.update("a", WRITTEN, true)
  // 50 + 229 = 279 ms, one short of the placeholder's 280.
  vi.advanceTimersByTime(229)
  expect(shown()).toBe("placeholder")
  vi.advanceTimersByTime(1)
  const plan = tracker.progress
  // A new array with equal content gives the same key, so the very same object must stay.
  tracker.update("a", [...WRITTEN], true)
  expect(tracker.progress).toBe(plan)
  tracker.update("a", WRITING, true)
  expect(shown()).toBe("шаг 0")
  tracker.update("a", [...WRITTEN, userMessage("v", "Дальше")], true)
  expect(shown()).toBeUndefined()
})

test.each([
  ["late items replace it at once", WRITTEN, true, "шаг 0"],
  ["a stop removes it", WRITING, false, undefined],
])("the placeholder waits: %s", (_name, messages, busy, expected) => {
  const { tracker, shown } = liveTurn()
  tracker.update("a", WRITING, true)
  // The timer has run out with nothing pending, so the placeholder stays until an update decides.
  vi.advanceTimersByTime(1000)
  expect(shown()).toBe("placeholder")
  tracker.update("a", messages, busy)
  expect(shown()).toBe(expected)
})

test("the plan of an opened chat is there at once", () => {
  const { tracker, shown } = liveTurn()
  // `opening` keeps the restoring mark despite the empty transcript, so the plan skips both
  // placeholder and entry animation.
  tracker.update("b", [], true, true)
  tracker.update("b", WRITTEN, true)
  expect([shown(), tracker.entryAnimated]).toEqual(["шаг 0", false])
})
