/*
 * Checks which text a user gets for an error. The first two tables pass hand-made objects to
 * formatApiError, for faults in files and for the choice among an error's fields. The last table
 * provokes failures in the real libraries and agent server modules instead, because formatApiError
 * knows them by their name or wording, and a reworded message would otherwise go unnoticed.
 */
import { DatabaseSync } from "node:sqlite"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import { jsonc } from "@zodezidez/agent-server/config/parse"
import { ProviderModelNotFoundError } from "@zodezidez/agent-server/provider/model-not-found"
import { adapterState, toLLMEvents } from "@zodezidez/agent-server/session/llm/ai-sdk"
import { SessionBusyError, SessionID } from "@zodezidez/agent-server/session/schema"
import * as Standstill from "@zodezidez/core/session/standstill"
import { StandstillError } from "@zodezidez/core/v1/session"
import { Effect } from "effect"
import { expect, it } from "vitest"
import { FAILURES, formatApiError, STANDSTILL } from "./api-error.ts"

const path = "/home/anna/.config/zodezidez/zodezidez.jsonc"
/**
 * Two kinds of issue: this one lists the rejected keys themselves, while `invalid` gives the path
 * to a value of the wrong kind.
 */
const unknown = (...keys: string[]) => ({ code: "unrecognized_keys", keys, path: [], message: "Unrecognized key" })
const invalid = (...path: string[]) => ({ path, message: "Expected object" })
const unreadable = `Файл настроек должен быть корректным JSONC-объектом: ${path}`
const settings = `Не удалось прочитать настройки ${path}: `

// An issue without a path concerns the whole file, so it reads like a syntax error. Two unknown
// keys need the plural wording, and the repeated fault of `provider.a` is told once. The first
// row's message quotes the file with a secret in it, which the expected text must not show.
it.each([
  ["ConfigJsonError", { message: '\n--- JSONC Input ---\n{ "key": "secret"' }, unreadable],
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

// Shows the order of choice: the message in `data`, the error's own message, then a plain value,
// so the number 404 becomes "404". With none of these, the English fallback remains.
it.each([
  [{ data: { message: "A" }, message: "B" }, "A"],
  [new Error("B"), "B"],
  [{ error: 404 }, "404"],
  [undefined, "Unknown server error"],
])("%j is shown as %s", (error, text) => {
  expect(formatApiError(error)).toBe(text)
})

/**
 * The model's name has a slash and a dot of its own. Only the part up to the first slash is cut
 * off, and the name ends at the sentence's last dot, so "zodezidez/org/m-1.5." gives "org/m-1.5".
 */
const missing = { providerID: "zodezidez", modelID: "org/m-1.5" }
const modelGone = "Модель «org/m-1.5» не найдена. Выберите другую."
const brokenOff = "Сервер моделей прервал ответ, не закончив его. Попросите модель продолжить."

/** Reads an answer whose connection breaks. */
const readBrokenAnswer = async () => {
  // The response begins as a successful event stream and breaks at the first read. The model is
  // handed this fetch, so no server is needed.
  const body = new ReadableStream({ pull: (controller) => controller.error(new Error("Cut")) })
  const fetch = async () => new Response(body, { headers: { "content-type": "text/event-stream" } })
  const model = createOpenAICompatible({ name: "local", baseURL: "http://localhost", fetch }).chatModel("m")
  const { stream } = await model.doStream({ prompt: [] })
  // The empty loop reads to the end, so a failure that appears only while reading rejects this
  // function too.
  for await (const _ of stream);
}

/**
 * SQLite's first page is taken by the schema and a table needs a page of its own, so a limit of
 * one page yields the full-disk error without filling a disk.
 */
const fillDatabase = () => new DatabaseSync(":memory:").exec("PRAGMA max_page_count = 1; CREATE TABLE a (b)")

// Each failure is the server's own: the host knows it by words that it doesn't share.
it.each<[what: string, fail: () => unknown, text: string]>([
  ["a model that is gone", () => Promise.reject(new ProviderModelNotFoundError(missing)), modelGone],
  [
    "one that resembles others",
    () => Promise.reject(new ProviderModelNotFoundError({ ...missing, suggestions: ["m-2", "m-3"] })),
    modelGone,
  ],
  ["a standstill", () => Promise.reject(new StandstillError({ message: Standstill.STANDSTILL })), STANDSTILL],
  ["failures in a row", () => Promise.reject(new StandstillError({ message: Standstill.FAILURES })), FAILURES],
  ["an answer that is cut off", readBrokenAnswer, brokenOff],
  [
    "one that ends without a word",
    () => Effect.runPromise(toLLMEvents(adapterState(), { type: "finish-step", finishReason: "other" } as never)),
    brokenOff,
  ],
  [
    "a chat that is at work",
    () => Promise.reject(new SessionBusyError({ sessionID: SessionID.make("ses_1") })),
    "Чат занят: агент ещё работает или сжимает контекст. Повторите, когда он закончит.",
  ],
  ["a full disk", fillDatabase, "На диске закончилось место. Освободите его и повторите."],
  ["settings with a fault", () => jsonc("{ // at line 9, column 1\n  a: 1\n}", path), `${unreadable}, строка 2`],
])("%s is told in the user's language", async (_, fail, text) => {
  // Promise.try turns a synchronous throw, such as fillDatabase's, into a rejection. A case that
  // doesn't fail yields a text that matches no expectation, so it can't pass by mistake.
  const failure = await Promise.try(fail).then(
    () => "It did not fail",
    (error) => error,
  )
  expect(formatApiError(failure)).toBe(text)
})
