/*
 * Checks the way from typed or pasted text to the entry that is sent, and back from a stored entry
 * to the form. New servers go through `newServerOf`, by JSON or by manual fields. Edited ones go
 * through `draftOf` and `editedEntryOf`. `toStrictEqual` matters here, since it tells a key that
 * is absent from one that is undefined.
 */
import { describe, expect, it } from "vitest"
import {
  draftOf,
  editedEntryOf,
  emptyDraft,
  INVALID_TIMEOUT,
  type NewServerDraft,
  newServerOf,
} from "./server-draft.ts"

/**
 * A case names only the fields it is about. The name "manual" shows that the name came from the
 * field and not from the JSON.
 */
const serverOf = (fields: Partial<NewServerDraft>) => newServerOf({ ...emptyDraft(), name: "manual", ...fields })
const pasted = (entry: unknown, name = " a ") => JSON.stringify({ mcpServers: { [name]: entry } })

describe("pasted JSON", () => {
  // The first entry also shows what is dropped: its `type` and `timeout` don't reach the result.
  // In the second a blank command counts as none, so the url decides.
  it.each([
    [
      { type: "stdio", command: " npx ", args: [" -y", "x"], env: { A: "" }, cwd: " /p ", timeout: 5 },
      { type: "local", command: ["npx", "-y", "x"], environment: { A: "" }, cwd: "/p" },
    ],
    [
      { url: " https://a.test ", command: " ", headers: { A: "b" } },
      { type: "remote", url: "https://a.test", headers: { A: "b" } },
    ],
  ])("gives one server of %j, whatever the manual fields say", (entry, config) => {
    // The timeout "-1" would throw if the manual fields were read at all.
    const manual = { command: "other", enabled: false, timeout: "-1" }
    expect(serverOf({ ...manual, json: pasted(entry) })).toStrictEqual({ name: "a", config })
  })

  it.each([
    ["{", "Вставьте корректный JSON"],
    ["null", "Нужен JSON с объектом «mcpServers»"],
    ['{"mcpServers": []}', "Нужен JSON с объектом «mcpServers»"],
    ['{"mcpServers": {}}', "по одному"],
    ['{"mcpServers": {"a": {}, "b": {}}}', "по одному"],
    [pasted({ command: "a" }, " "), "неверный формат"],
    [pasted([]), "неверный формат"],
    [pasted({ command: "a", url: "b" }), "Укажите либо command, либо url"],
    [pasted({ command: ["a"] }), "укажите command или url"],
    [pasted({ command: "a", args: "b" }), "Поле «args»"],
    [pasted({ command: "a", args: [" "] }), "Поле «args»"],
    [pasted({ command: "a", env: { A: 1 } }), "Поле «env»"],
    [pasted({ url: "a", headers: { " ": "b" } }), "Поле «headers»"],
  ])("refuses %s", (json, message) => {
    // The message need only contain the given text. With a valid command beside it, falling back
    // to the manual fields would not throw, so the error must come from the JSON.
    expect(() => serverOf({ json, command: "valid" })).toThrow(message)
  })
})

describe("manual fields", () => {
  it.each<[Partial<NewServerDraft>, object]>([
    [
      { command: " npx \n\n-y", timeout: " 1.5e3 ", environment: '{"A": "b"}', url: "unused" },
      { type: "local", command: ["npx", "-y"], timeout: 1500, environment: { A: "b" }, enabled: true },
    ],
    [
      { type: "remote", url: " https://a.test ", enabled: false, headers: " " },
      { type: "remote", url: "https://a.test", enabled: false },
    ],
  ])("make an entry of %j", (fields, config) => {
    expect(serverOf(fields)).toStrictEqual({ name: "manual", config })
  })

  // These drafts have no command either, and get the timeout message because the timeout is
  // checked first. "0x10" is refused although `Number` would read it as 16.
  it.each<[Partial<NewServerDraft>, string]>([
    ...["0", "-1", "1.5", "0x10", "долго"].map((timeout): [object, string] => [{ timeout }, INVALID_TIMEOUT]),
    [{ command: " \n" }, "Укажите команду"],
    [{ type: "remote" }, "Укажите URL"],
    [{ command: "a", environment: "[]" }, "Переменные окружения: укажите JSON-объект"],
    [{ type: "remote", url: "a", headers: "null" }, "Заголовки: укажите JSON-объект"],
  ])("refuse %j", (fields, message) => {
    expect(() => serverOf(fields)).toThrow(message)
  })
})

// Each argument passes through the text field while its neighbour changes. The text "a\nb" with
// its own quotation marks and a written backslash is the hard one: left as it is, it would be read
// back as two lines without quotes, so it gets quoted once more.
it.each(["", " a ", "export A=1\nexec cat", '"a"', '"a\\nb"', "a\r\nb", "C:\\new", "\u2028"])(
  "keeps the argument %j beside one that is edited",
  (argument) => {
    const draft = draftOf({ type: "local", command: ["sh", argument, "old"] })
    const edited = { ...draft, command: draft.command.replace("old", "new") }
    expect(editedEntryOf(edited)).toStrictEqual({ type: "local", command: ["sh", argument, "new"] })
  },
)

it("sends an edited server back without its secrets, unless they are typed", () => {
  const shown = { type: "local" as const, command: ["a", "b c"], cwd: "/p", timeout: 9 }
  const draft = draftOf({ ...shown, enabled: true, environmentKeys: ["A"] })
  // `environmentKeys` holds names only, so the draft's environment is empty and the key stays out.
  // Typing "{}" below sends an empty map instead.
  expect(editedEntryOf(draft)).toStrictEqual(shown)
  const cleared = { ...draft, enabled: false, environment: "{}" }
  expect(editedEntryOf(cleared)).toStrictEqual({ ...shown, enabled: false, environment: {} })
})
