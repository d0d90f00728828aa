import { expect, it } from "vitest"
import { FAILURES, formatApiError, STANDSTILL } from "./api-error.ts"

const path = "/home/anna/.config/zodezidez/zodezidez.jsonc"
const unknown = (...keys: string[]) => ({ code: "unrecognized_keys", keys, path: [], message: "Unrecognized key" })
const invalid = (...path: string[]) => ({ path, message: "Expected object" })
const unreadable = `Файл настроек должен быть корректным JSONC-объектом: ${path}`
const settings = `Не удалось прочитать настройки ${path}: `

it.each([
  ["ConfigJsonError", { message: '\n--- JSONC Input ---\n{ "key": "secret"' }, unreadable],
  [
    "ConfigJsonError",
    {
      message:
        "\n{ // at line 9, column 1\n--- Errors ---\nCommaExpected at line 3, column 1\n   Line 3: }\n--- End ---",
    },
    `${unreadable}, строка 3`,
  ],
  ["ConfigInvalidError", { issues: [invalid()] }, unreadable],
  ["ConfigInvalidError", { issues: [unknown("mcpServers")] }, `${settings}неизвестный ключ «mcpServers»`],
  ["ConfigInvalidError", { issues: [unknown("a", "b")] }, `${settings}неизвестные ключи «a», «b»`],
  [
    "ConfigInvalidError",
    { issues: [invalid("provider", "a"), invalid("provider", "a"), invalid("mcp")] },
    `${settings}недопустимое значение ключа «provider.a»; недопустимое значение ключа «mcp»`,
  ],
  ["ConfigInvalidError", { message: 'bad file reference: "{file:x}"' }, `${settings}bad file reference: "{file:x}"`],
  [
    "DatabaseFileError",
    { reason: "file is not a database", message: "The database can't be used" },
    `Не удалось прочитать базу данных ${path}: file is not a database`,
  ],
])("%s %j names the file and the fault", (name, data, text) => {
  expect(formatApiError({ name, data: { path, ...data } })).toBe(text)
})

it.each([
  [{ data: { message: "A" }, message: "B" }, "A"],
  [new Error("B"), "B"],
  [{ error: 404 }, "404"],
  [undefined, "Unknown server error"],
  [
    { message: "Model not found: zodezidez/org/m-1.5. Did you mean: m-2?" },
    "Модель «org/m-1.5» не найдена. Выберите другую.",
  ],
  [{ name: "StandstillError", data: { message: "Nothing new" } }, STANDSTILL],
  [{ name: "StandstillError", data: { message: "The last steps have all failed" } }, FAILURES],
  [
    { name: "APIError", data: { message: "Failed to process successful response" } },
    "Сервер моделей прервал ответ, не закончив его. Попросите модель продолжить.",
  ],
])("%j is shown as %s", (error, text) => {
  expect(formatApiError(error)).toBe(text)
})
