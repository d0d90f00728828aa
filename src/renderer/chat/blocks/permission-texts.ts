/** The sentences in which the user is asked for a permission. */
import type { PermissionRequest } from "../../../bridge/records/chat.ts"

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

export function permissionHeading({ permission }: PermissionRequest): string {
  return `Нужно разрешение ${PHRASES.get(permission) ?? `на действие «${permission}»`}`
}

/** What an answer of "always" would allow. */
export function lastingPermissionText({ permission, always }: PermissionRequest): string {
  if (always.length === 0) return "Вельто разрешит это действие до перезапуска приложения."
  if (always.length === 1 && always[0] === "*") return `Вельто разрешит «${permission}» до перезапуска приложения.`
  return `Вельто разрешит эти правила до перезапуска приложения: ${always.join(" • ")}.`
}
