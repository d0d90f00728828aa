/** Reads the plan of the current turn out of the transcript: the newest list the agent wrote with its todo tool. */
import type { ToolBlock } from "../../../../bridge/records/chat.ts"
import type { PresentedMessage } from "../../../chat-state/presented-message.ts"

export interface TodoItem {
  content: string
  status: string
}

export interface TodoProgress {
  completed: number
  total: number
  current: string
  /** Of the current step among the items; -1 when all are completed. */
  currentIndex: number
  items: (TodoItem & { label: string })[]
}

export type TodoCall = Pick<ToolBlock, "status" | "input" | "output">

export function findLatestTodoCall(messages: readonly PresentedMessage[]): TodoCall | undefined {
  for (let index = messages.length - 1; index >= 0; index--) {
    const { blocks, role } = messages[index]!
    const call = blocks.findLast((block) => block.type === "tool" && block.name === "todowrite")
    if (call?.type === "tool") return call
    if (role === "user") break
  }
  return undefined
}

export const isTodoCallActive = ({ status }: TodoCall) => status === "pending" || status === "running"

function parseTodoList(text: string): unknown[] {
  try {
    const value = JSON.parse(text)
    const list = Array.isArray(value) ? value : value?.todos
    return Array.isArray(list) ? list : []
  } catch {
    // An error text, or an input that the agent is still writing.
    return []
  }
}

function isTodoItem(value: unknown): value is TodoItem {
  const item = value as Partial<TodoItem> | null | undefined
  return typeof item?.content === "string" && typeof item.status === "string"
}

function readTodoItems({ input, output }: TodoCall): TodoItem[] {
  const itemsOf = (text: string) => parseTodoList(text).filter(isTodoItem)
  const written = itemsOf(output)
  return written.length > 0 ? written : itemsOf(input)
}

const collapseWhitespace = (text: string) => text.replace(/\s+/g, " ").trim()

export function summarizeTodoProgress(call: TodoCall): TodoProgress | undefined {
  const items = readTodoItems(call).map((item) => ({ ...item, label: collapseWhitespace(item.content) }))
  if (items.length === 0) return undefined
  const started = items.findIndex(({ status }) => status === "in_progress")
  const currentIndex = started >= 0 ? started : items.findIndex(({ status }) => status !== "completed")
  return {
    completed: items.filter(({ status }) => status === "completed").length,
    total: items.length,
    current: items[currentIndex]?.label ?? "Все задачи завершены",
    currentIndex,
    items,
  }
}

/** Two summaries with one key are the same plan. */
export const todoProgressKey = ({ completed, total, current, items }: TodoProgress) =>
  `${completed}/${total}:${current}:${items.map(({ status, label }) => `${status}:${label}`).join("|")}`
