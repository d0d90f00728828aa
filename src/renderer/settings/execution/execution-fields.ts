// The rows of the execution form, in their groups.
import type { ExecutionDraft } from "./execution-draft.ts"

/**
 * Picks the keys of the draft whose value type fits Value. Each key maps to itself or to never,
 * and indexing with all keys turns that map into a union from which never drops out.
 */
type KeyOf<Value> = {
  [Key in keyof ExecutionDraft]: ExecutionDraft[Key] extends Value ? Key : never
}[keyof ExecutionDraft]

/**
 * Checking `kind` narrows the row, so a switch can only be bound to a boolean of the draft and the
 * other two only to text. A number row has a string key as well: the draft holds its value as
 * text, which can be empty or half typed, and `min` does not constrain that type.
 */
export type ExecutionField = { id: string; label: string; hint?: string } & (
  | { kind: "switch"; key: KeyOf<boolean> }
  | { kind: "path"; key: KeyOf<string>; placeholder: string }
  | { kind: "number"; key: KeyOf<string>; min: number }
)

/**
 * Groups and rows stand in the order of these arrays. The annotation checks each row's key against
 * its kind, so a switch on "maxLines" would not compile. The ids are written out and need not
 * follow the keys: "auto" has "execution-auto-compaction". Zero is within range for the nesting
 * depth and the kept turns, while the size limits start at 1.
 */
export const executionGroups: { title: string; fields: ExecutionField[] }[] = [
  {
    title: "Среда",
    fields: [
      {
        kind: "path",
        key: "shell",
        id: "execution-shell",
        label: "Оболочка",
        hint: "Необязательный путь к shell, в котором агент выполняет команды. Пустое поле использует системную оболочку.",
        placeholder: String.raw`Например, C:\\Program Files\\PowerShell\\7\\pwsh.exe`,
      },
    ],
  },
  {
    title: "Поведение агента",
    fields: [
      {
        kind: "switch",
        key: "snapshot",
        id: "execution-snapshot",
        label: "Снимки файлов",
        hint: "Сохранять изменения, чтобы отменять или возвращать действия агента.",
      },
      {
        kind: "switch",
        key: "auto",
        id: "execution-auto-compaction",
        label: "Автоматически сжимать контекст",
        hint: "Продолжать диалог, когда модель приближается к лимиту контекста.",
      },
      {
        kind: "switch",
        key: "prune",
        id: "execution-prune",
        label: "Очищать старый вывод инструментов",
        hint: "Уменьшать историю, удаляя старые результаты инструментов.",
      },
      {
        kind: "number",
        key: "subagentDepth",
        id: "execution-subagent-depth",
        min: 0,
        label: "Глубина вложенности субагентов",
        hint: "1 — только прямые субагенты; 2 и больше разрешают им делегировать задачи дальше. Вложенные задачи отображаются в чате.",
      },
      {
        kind: "number",
        key: "tailTurns",
        id: "execution-tail-turns",
        min: 0,
        label: "Последних диалогов сохранять полностью",
      },
    ],
  },
  {
    title: "Лимиты данных",
    fields: [
      { kind: "number", key: "maxLines", id: "execution-max-lines", min: 1, label: "Строк в выводе инструмента" },
      { kind: "number", key: "maxBytes", id: "execution-max-bytes", min: 1, label: "Байт в выводе инструмента" },
    ],
  },
  {
    title: "Изображения",
    fields: [
      {
        kind: "switch",
        key: "autoResize",
        id: "execution-auto-resize",
        label: "Уменьшать большие изображения",
        hint: "Менять размер вложений перед отправкой модели при превышении лимитов.",
      },
      { kind: "number", key: "maxWidth", id: "execution-max-width", min: 1, label: "Ширина, px" },
      { kind: "number", key: "maxHeight", id: "execution-max-height", min: 1, label: "Высота, px" },
      { kind: "number", key: "maxBase64Bytes", id: "execution-max-image-bytes", min: 1, label: "Размер, байт" },
    ],
  },
]
