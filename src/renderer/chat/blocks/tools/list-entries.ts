/** The lines of an opened summary: one for each call, or for each file of a call that read or changed files. */
import type { ToolBlock } from "../../../../bridge/records/chat.ts"
import { isFileKind } from "../activity/classify.ts"
import { describeToolCall, type ToolActivityView } from "../activity/describe.ts"
import { type ToolPayload, toolPayloads } from "./payloads.ts"

export type ListMode = "mixed-cards" | "payload-cards" | "tool-cards"

export interface ListEntry {
  key: string
  view: ToolActivityView
  payload?: ToolPayload
}

export function listEntries(tool: ToolBlock, mode: ListMode): ListEntry[] {
  const view = describeToolCall(tool)
  const payloads = isFileKind(view.kind) && mode !== "tool-cards" ? toolPayloads(tool) : []
  if (payloads.length === 0) return [{ key: "call", view }]
  return payloads.map((payload) => {
    // The output's title ("Ответ", "Ошибка") is no file name.
    const fileName = (payload.id !== "output" && payload.title) || view.fileName
    const filePath = payload.filePath || view.filePath
    return { key: payload.id, view: { ...view, fileName, filePath, diff: payload.diff ?? view.diff }, payload }
  })
}
