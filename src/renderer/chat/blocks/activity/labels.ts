/** The words for one tool call: what is being done, and to what. */
import type { DiffCounts } from "../../../render/code/diff.ts"
import { type ActivityKind, isFileKind } from "./classify.ts"
import { firstText, hasFailed, type ParsedCall } from "./parsed-call.ts"
import { baseName } from "./paths.ts"
import { TOOL_FAILED } from "./vocabulary.ts"

/**
 * Holds no entry for running, searching and tool, for which toolCallLabel returns before it looks
 * here. A new kind needs either an entry or such an early return.
 */
const LABELS = {
  reading: { completed: "Прочитал", active: "Читаю", failed: "Не удалось прочитать" },
  editing: { completed: "Изменил", active: "Редактирую", failed: "Не удалось изменить" },
  checking: { completed: "Выполнил проверку", active: "Проверяю", failed: "Проверка не прошла" },
  fetching: { completed: "Получил страницу", active: "Получаю страницу", failed: "Не удалось получить страницу" },
  browser: { completed: "Открыл в браузере", active: "Открываю в браузере", failed: "Не удалось открыть браузер" },
  task: { completed: "Завершил задачу", active: "Выполняю задачу", failed: "Задача завершилась с ошибкой" },
  todo: { completed: "Обновил задачи", active: "Обновляю задачи", failed: TOOL_FAILED },
  question: { completed: "Уточнил вопрос", active: "Уточняю вопрос", failed: TOOL_FAILED },
  skill: { completed: "Подключил навык", active: "Подключаю навык", failed: TOOL_FAILED },
  planning: { completed: "Перешёл к плану", active: "Перехожу к плану", failed: TOOL_FAILED },
}

export function toolCallLabel(call: ParsedCall, kind: ActivityKind, diff: DiffCounts | undefined): string {
  const { status } = call.tool
  // Commands and searches keep one label in every status, so a failed grep still reads "Поиск по
  // паттерну".
  if (kind === "running") return "Выполнение команды"
  if (kind === "searching") return "Поиск по паттерну"
  if (kind === "tool") return status === "error" ? TOOL_FAILED : foreignToolLabel(call)
  // The count that follows brings the noun.
  if (kind === "question" && status !== "error" && questionCount(call)) {
    return status === "completed" ? "Уточнил" : "Уточняю"
  }
  // Unknown counts are undefined, not 0, and so do not pass for an edit without effect.
  const changedNothing = diff?.added === 0 && diff.removed === 0
  // Failure is asked before the status, since a browser call can be completed and still have
  // opened nothing.
  if (hasFailed(call.tool) || changedNothing) return LABELS[kind].failed
  return status === "completed" ? LABELS[kind].completed : LABELS[kind].active
}

/**
 * A title counts only if it says more than the tool's name. Without one, a call with a command
 * gets a general phrase, and any other its name with spaces: "mcp_viewer" becomes "mcp viewer".
 */
function foreignToolLabel({ tool, input }: ParsedCall): string {
  const title = tool.title.trim()
  if (title && title !== tool.name) return title
  return firstText(input, "command") ? "Выполняю команду" : tool.name.replaceAll("_", " ")
}

/**
 * File kinds are settled first, so foreign tools that were classed as reading or editing get a
 * file name too. The rest goes by the tool's exact name, which leaves other foreign tools without
 * a detail.
 */
export function toolCallDetail(call: ParsedCall, kind: ActivityKind, fileName: string): string {
  const { tool, input } = call
  if (isFileKind(kind)) return fileName || "файл"
  switch (tool.name) {
    case "grep":
    case "glob":
      // Either part may be missing: both give "«foo» в src", the pattern alone "«foo»".
      return joinPresent(" в ", quoted(firstText(input, "pattern")), firstText(input, "path"))
    case "websearch":
      return quoted(firstText(input, "query"))
    case "webfetch":
    case "open_browser":
      return firstText(input, "url")
    case "list":
      return firstText(input, "path") || "папку"
    case "task":
      return firstText(input, "description", "subagent_type") || "агента"
    case "question":
      return questionCount(call)
    case "skill":
      return firstText(input, "name")
    case "lsp":
      return joinPresent(" ", firstText(input, "operation"), baseName(firstText(input, "filePath", "path")))
    default:
      return ""
  }
}

/**
 * Empty text stays empty instead of becoming a pair of quotes, so that joinPresent can drop it
 * together with its separator.
 */
const quoted = (text: string) => text && `«${text}»`

const joinPresent = (separator: string, ...texts: string[]) => texts.filter(Boolean).join(separator)

/**
 * Empty when the input has no list of questions. toolCallLabel relies on that to choose the label
 * that carries its own noun, "Уточнил вопрос".
 */
function questionCount({ input }: ParsedCall): string {
  if (!Array.isArray(input?.questions)) return ""
  const count = input.questions.length
  if (count === 1) return "1 вопрос"
  return count >= 2 && count <= 4 ? `${count} вопроса` : `${count} вопросов`
}
