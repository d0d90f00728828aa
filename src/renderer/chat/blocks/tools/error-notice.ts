/** The short notice under a failed tool call, or one that was not allowed. */
import type { ToolBlock } from "../../../../bridge/records/chat.ts"
import { parseCall } from "../activity/parsed-call.ts"

const MAX_LENGTH = 180

/** How the server's answers to the model begin, and what they say to the user. */
const REFUSALS = [
  ["The user rejected permission", "Вы не разрешили это действие."],
  ["The user has specified a rule which prevents", "Действие запрещено правилами."],
  ["The user dismissed this question", "Вы не ответили на вопрос."],
] as const

/** Empty when the call was allowed. */
export function refusalNotice({ status, output }: ToolBlock): string {
  const refusal = status === "error" && REFUSALS.find(([opening]) => output.startsWith(opening))
  return refusal ? refusal[1] : ""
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
