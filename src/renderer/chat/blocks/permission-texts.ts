/** The sentences in which the user is asked for a permission. */
import type { PermissionRequest } from "../../../bridge/records/chat.ts"
import { revealHidden } from "../../render/reveal-hidden.ts"

/** What each permission, and each tool that has none of its own, is for. It follows "разрешение на" and "разрешит" alike. */
const ACTIONS = new Map([
  ["apply_patch", "изменение файлов"],
  ["bash", "выполнение команды"],
  ["edit", "изменение файлов"],
  ["external_directory", "доступ к внешней папке"],
  ["glob", "поиск файлов по маске"],
  ["grep", "поиск текста в файлах"],
  ["list", "просмотр списка файлов"],
  ["lsp", "доступ к языковому серверу"],
  ["doom_loop", "продолжение после повторяющихся действий"],
  ["open_browser", "открытие страницы в браузере"],
  ["question", "запрос уточнения"],
  ["read", "чтение файлов"],
  ["skill", "использование навыка"],
  ["task", "запуск подзадачи"],
  ["todowrite", "изменение списка задач"],
  ["webfetch", "получение данных из интернета"],
  ["websearch", "веб-поиск"],
  ["write", "изменение файлов"],
])

const actionOf = (permission: string) => ACTIONS.get(permission) ?? `действие «${revealHidden(permission)}»`

/** Paths are asked about as seen from the project's folder, which is itself an empty path then. */
const PATH_PERMISSIONS = ["read", "edit", "list"]

export function permissionHeading({ permission, metadata }: PermissionRequest): string {
  if (metadata.asCommand === true) return "Нужно разрешение на изменение файлов, которые задают команды и права"
  const place = permission === "bash" && typeof metadata.workdir === "string" ? metadata.workdir : ""
  return `Нужно разрешение на ${actionOf(permission)}${place && ` в папке «${revealHidden(place)}»`}`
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
    if (permission === "doom_loop") return actionOf(pattern)
    if (pattern === "" && PATH_PERMISSIONS.includes(permission)) return "."
    return pattern.trim() ? revealHidden(pattern) : `«${revealHidden(pattern)}»`
  })
}

/** What an answer of "always" would allow. Without anything to allow, there is no such answer. */
export function lastingPermissionText({ permission, always, metadata }: PermissionRequest): string {
  const until = "до перезапуска приложения"
  if (always.length === 1 && always[0] === "*") return `Вельто разрешит ${actionOf(permission)} ${until}.`
  // The last one is then the command as it is written on the card, for which there is no rule.
  const rules = metadata.asWritten === true ? always.slice(0, -1) : always
  const names = permission === "doom_loop" ? rules.map(actionOf) : rules
  const list = revealHidden(names.join(" • "))
  if (rules === always) return `Вельто разрешит эти правила ${until}: ${list}.`
  const same = `Вельто разрешит ${until} эту команду, если она повторится слово в слово`
  return rules.length > 0 ? `${same}, и эти правила: ${list}.` : `${same}.`
}
