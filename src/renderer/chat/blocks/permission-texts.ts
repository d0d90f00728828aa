/** The sentences in which the user is asked for a permission. */
import type { PermissionRequest } from "../../../bridge/records/chat.ts"
import { revealHidden } from "../../render/reveal-hidden.ts"

const PHRASES = new Map([
  ["bash", "на выполнение команды"],
  ["edit", "на изменение файлов"],
  ["external_directory", "на доступ к внешней папке"],
  ["glob", "на поиск файлов по маске"],
  ["grep", "на поиск текста в файлах"],
  ["list", "на просмотр списка файлов"],
  ["lsp", "на доступ к языковому серверу"],
  ["doom_loop", "на продолжение после повторяющихся действий"],
  ["question", "на запрос уточнения"],
  ["read", "на чтение файлов"],
  ["skill", "на использование навыка"],
  ["task", "на запуск подзадачи"],
  ["todowrite", "на изменение списка задач"],
  ["webfetch", "на получение данных из интернета"],
  ["websearch", "на веб-поиск"],
])

/** Paths are asked about as seen from the project's folder, which is itself an empty path then. */
const PATH_PERMISSIONS = ["read", "edit", "list"]

export function permissionHeading({ permission, metadata }: PermissionRequest): string {
  if (metadata.asCommand === true) return "Нужно разрешение на изменение файлов, которые задают команды и права"
  const place = permission === "bash" && typeof metadata.workdir === "string" ? metadata.workdir : ""
  const action = PHRASES.get(permission) ?? `на действие «${revealHidden(permission)}»`
  return `Нужно разрешение ${action}${place && ` в папке «${revealHidden(place)}»`}`
}

/** Whether a line holds more than these commands: what it does before, such as "cd", may decide what they do. */
function saysMore(line: string, commands: readonly string[]): boolean {
  const longestFirst = commands.toSorted((a, b) => b.length - a.length)
  const rest = longestFirst.reduce((text, command) => text.replace(command, ""), line)
  return /[^\s;&|(){}]/.test(rest)
}

/** Whether the card has room for all of a text, also a narrow one. */
const fitsCard = (text: string) => text.split("\n").reduce((rows, line) => rows + 1 + line.length / 40, 0) < 9

/**
 * What the action is about. A tool without a target asks for "*", which tells the user nothing. A command line is asked
 * about in two ways if it may hold more than one command, and they differ only in a blank.
 */
export function permissionTargets({ permission, patterns, metadata }: PermissionRequest): string[] {
  const isRepeated = (pattern: string) => pattern.startsWith(" ") && patterns.includes(pattern.slice(1))
  const targets = patterns.filter((pattern) => (permission === "bash" ? !isRepeated(pattern) : pattern !== "*"))
  const line = permission === "bash" && typeof metadata.command === "string" ? metadata.command : ""
  const commands = targets.filter((target) => target !== line)
  // Of a long line the commands come first, or they could be out of sight.
  const shown = saysMore(line, commands) ? [...(fitsCard(line) ? [] : commands), line] : targets
  return shown.map((pattern) => {
    if (pattern === "" && PATH_PERMISSIONS.includes(permission)) return "."
    return pattern.trim() ? revealHidden(pattern) : `«${revealHidden(pattern)}»`
  })
}

/** What an answer of "always" would allow. Without anything to allow, there is no such answer. */
export function lastingPermissionText({ permission, always }: PermissionRequest): string {
  if (always.length === 1 && always[0] === "*")
    return `Вельто разрешит «${revealHidden(permission)}» до перезапуска приложения.`
  return `Вельто разрешит эти правила до перезапуска приложения: ${revealHidden(always.join(" • "))}.`
}
