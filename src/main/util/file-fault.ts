// What the user is told when one of his files can't be read or written: a sentence that names the file and the fault.
// The agent server's own text for it may quote the whole file, or name none.
import { isPlainObject } from "@zodezidez/core/util/merge"

const placeIn = (path: string, line?: number) => (line ? `${path}, строка ${line}` : path)

/** The host also reads settings itself, and one fault must not have two texts. */
export const unreadableSettings = (path: string, line?: number) =>
  `Файл настроек должен быть корректным JSONC-объектом: ${placeIn(path, line)}`

export const uneditableSettings = (path: string, line?: number) =>
  `Не удалось изменить некорректный JSONC-файл настроек: ${placeIn(path, line)}`

export const unwritableFile = (path: string) =>
  `Не удалось записать файл ${path}. Проверьте права доступа и свободное место на диске.`

export const otherEncoding = (path: string) =>
  `Файл ${path} сохранён не в кодировке UTF-8. Пересохраните его в UTF-8, чтобы изменить.`

const quoted = (keys: readonly unknown[]) => keys.map((key) => `«${key}»`).join(", ")

/** Nothing for a fault that lies in no single setting. */
function invalidSetting(issue: unknown) {
  const { keys, path } = isPlainObject(issue) ? issue : {}
  if (Array.isArray(keys) && keys.length > 0) {
    return `${keys.length > 1 ? "неизвестные ключи" : "неизвестный ключ"} ${quoted(keys)}`
  }
  return Array.isArray(path) && path.length > 0 ? `недопустимое значение ключа ${quoted([path.join(".")])}` : undefined
}

function invalidSettings({ path, issues, message }: Record<string, unknown>) {
  const invalid = Array.isArray(issues) ? issues.flatMap((issue) => invalidSetting(issue) ?? []) : []
  const faults = invalid.length > 0 ? [...new Set(invalid)].join("; ") : message
  return faults ? `Не удалось прочитать настройки ${path}: ${faults}` : unreadableSettings(String(path))
}

/** The agent server quotes the whole file first, then names the place of each fault. */
function invalidText({ path, message }: Record<string, unknown>) {
  const faults = String(message).split("--- Errors ---").at(-1)!
  return unreadableSettings(String(path), Number(/ at line (\d+),/.exec(faults)?.[1] ?? 0))
}

const descriptions: Record<string, (data: Record<string, unknown>) => string> = {
  ConfigJsonError: invalidText,
  ConfigInvalidError: invalidSettings,
  DatabaseFileError: ({ path, reason }) => `Не удалось прочитать базу данных ${path}: ${reason}`,
  FileUpdateError: ({ path }) => unwritableFile(String(path)),
}

/** Nothing for any other error. */
export const describeFileFault = (name: unknown, data: unknown): string | undefined =>
  typeof name === "string" && Object.hasOwn(descriptions, name) && isPlainObject(data)
    ? descriptions[name]!(data)
    : undefined
