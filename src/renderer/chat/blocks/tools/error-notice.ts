/** The short notice under a failed tool call, or one that was not allowed. */
import type { ToolBlock } from "../../../../bridge/records/chat.ts"
import { parseCall, stringOf } from "../activity/parsed-call.ts"

const MAX_LENGTH = 180

/** By the server's mark of a refused call. Those of older chats have none: there its answer to the model begins so. */
const REFUSALS = [
  [["permission", "correction"], "The user rejected permission", "Вы не разрешили это действие."],
  [["rule"], "The user has specified a rule which prevents", "Действие запрещено правилами."],
  [["question"], "The user dismissed this question", "Вы не ответили на вопрос."],
] as const

/** Empty when the call was allowed. */
export function refusalNotice(tool: ToolBlock): string {
  if (tool.status !== "error") return ""
  const mark = stringOf(parseCall(tool).metadata?.refusal)
  const refusal = REFUSALS.find(([marks, opening]) =>
    mark === undefined ? tool.output.startsWith(opening) : marks.some((each) => each === mark),
  )
  return refusal ? refusal[2] : ""
}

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
