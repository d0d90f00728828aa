/** What a sub-agent's card says and holds, read from the task's block and the activity of its child session. */
import type { ReasoningBlock } from "../../../../bridge/records/chat.ts"
import type { PresentedToolBlock } from "../../../chat-state/presented-message.ts"
import { describeToolCall } from "../activity/describe.ts"
import { isUnfinished } from "../activity/parsed-call.ts"
import { summaryLine } from "../activity/summary.ts"
import { joinTexts } from "../join-texts.ts"
import { refusalNotice } from "../tools/error-notice.ts"

export interface SubtaskView {
  headline: string
  target: string
  running: boolean
  calls: PresentedToolBlock[]
  nestedTasks: PresentedToolBlock[]
  thoughts: ReasoningBlock[]
  /** The sub-agent's own words, else the task's output. */
  text: string
}

export function describeSubtask(block: PresentedToolBlock): SubtaskView {
  const { status, activity = [] } = block.subtask ?? {}
  const tools = activity.filter((part) => part.type === "tool")
  const thoughts = activity.filter((part) => part.type === "reasoning")
  const childText = joinTexts(activity.filter((part) => part.type === "text"))
  // A child that was cut off may never report that it is idle.
  const running = block.status !== "error" && (status ? status !== "idle" : isUnfinished(block))
  const current = tools.findLast(isUnfinished) ?? tools.at(-1)
  const title = block.title.trim()
  const view = {
    running,
    thoughts,
    calls: tools.filter((tool) => !tool.subtask),
    nestedTasks: tools.filter((tool) => tool.subtask),
    text: childText || refusalNotice(block) || block.output,
    target: title.toLowerCase() === "task" ? "" : title,
  }

  if (block.status === "error") return { ...view, headline: "Задача завершилась с ошибкой" }
  if (!running) return { ...view, headline: "Завершил задачу" }
  if (current) {
    const { kind, fileName, detail } = describeToolCall(current)
    return { ...view, headline: summaryLine(kind, "active", [current]).text, target: fileName || detail }
  }
  const untouched = block.status === "pending" && !status && thoughts.length === 0 && !childText
  return { ...view, headline: untouched ? "Создал задачу" : "Выполняю задачу" }
}
