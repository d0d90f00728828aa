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
  return `Нужно разрешение ${PHRASES.get(permission) ?? `на действие «${revealHidden(permission)}»`}`
}

/**
 * What the action is about. A tool without a target asks for "*", which tells the user nothing. A command line is asked
 * about in two ways if it may hold more than one command, and they differ only in a blank.
 */
export function permissionTargets({ permission, patterns }: PermissionRequest): string[] {
  const isRepeated = (pattern: string) => pattern.startsWith(" ") && patterns.includes(pattern.slice(1))
  const targets = patterns.filter((pattern) => (permission === "bash" ? !isRepeated(pattern) : pattern !== "*"))
  return targets.map((pattern) => {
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
