/** The short notice under a failed tool call. */
import type { ToolBlock } from "../../../../bridge/records/chat.ts"
import { parseCall } from "../activity/parsed-call.ts"

const MAX_LENGTH = 180

/** Empty when none of the calls failed. */
export function toolErrorNotice(tools: readonly ToolBlock[]): string {
  const failed = tools.find((tool) => tool.status === "error")
  if (!failed) return ""
  const output = failed.output.trim()
  if (parseCall(failed).metadata?.interrupted === true || output === "Tool execution aborted") {
    return "Выполнение инструмента было прервано. Результат действия мог сохраниться частично."
  }
  const notice = output.replace(/\s+/g, " ")
  if (notice.length <= MAX_LENGTH) return notice || "Инструмент завершился с ошибкой на сервере."
  // The cut must not leave half of a surrogate pair.
  return `${notice.slice(0, MAX_LENGTH - 1).replace(/[\uD800-\uDBFF]$/, "")}…`
}
