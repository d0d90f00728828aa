/*
 * Feeds hand-made input straight to the validators and readers of the settings, with no server or
 * files involved. Some faults must throw, and the cases check the text of the message, so a change
 * of wording breaks them. Others must vanish from the result without an error. Where an input has
 * several faults, the expected message also fixes the order of the checks.
 */
import { expect, it } from "vitest"
import { executionSettings, validateExecutionSettings } from "./execution.ts"
import { validateMcpInput, viewConfig } from "./mcp/config.ts"
import { validateMode } from "./modes.ts"
import { ruleFileName } from "./rules.ts"
import { serverName } from "./values.ts"

// The last address only begins like loopback, so a check by prefix would wrongly let it pass over
// plain HTTP.
it.each([
  [{ type: "local", command: [" ", "a"] }, "Проверьте параметры MCP-сервера"],
  [{ type: "remote", url: "ftp://a" }, "Укажите корректный HTTP(S) URL MCP-сервера"],
  [{ type: "remote", url: "https://me@a" }, "URL MCP-сервера не должен содержать имя пользователя или пароль"],
  [{ type: "remote", url: "http://127.0.0.1.example.com" }, "Удалённые MCP-серверы должны использовать HTTPS"],
])("refuses the MCP server %j", (config, message) => {
  expect(() => validateMcpInput(config)).toThrow(message)
})

it("leaves alone what somebody has written into an entry by hand", () => {
  const remote = { type: "remote", url: "http://me@10.0.0.1/" } as const
  const local = { type: "local", command: ["", "a"] } as const
  const shown = { ...remote, url: "http://10.0.0.1/", enabled: false }
  expect(validateMcpInput(shown, remote)).toEqual(shown)
  expect(validateMcpInput(local, { ...local, command: [...local.command] })).toEqual(local)
  expect(() => validateMcpInput({ ...shown, url: "http://10.0.0.2/" }, remote)).toThrow("должны использовать HTTPS")
})

it("drops what does not read, and shows no secret", () => {
  // A fractional timeout, a header that is a number and port 0 are all dropped, while `oauth`
  // stays as an empty object. `toStrictEqual` would also fail on a key left behind as undefined.
  const sent = { type: "remote", url: " http://[::1]:1 ", timeout: 1.5, headers: { a: 1 }, oauth: { callbackPort: 0 } }
  expect(validateMcpInput(sent)).toStrictEqual({ type: "remote", url: "http://[::1]:1", oauth: {} })
  expect(viewConfig({ type: "remote", url: "https://me:pw@a/b", headers: { b: "1", A: "2" }, oauth: false })).toEqual({
    type: "remote",
    url: "https://a/b",
    headerNames: ["A", "b"],
  })
})

it.each([
  [{ id: "a", permission: { bash: { "*": "ask" } }, steps: 0 }, "Правила агента содержат недопустимое действие"],
  [{ id: "a", steps: 2.5 }, "Лимит шагов должен быть положительным числом"],
])("refuses the mode %j", (mode, message) => {
  expect(() => validateMode(mode)).toThrow(message)
})

// The last name is one character over the limit of 80, and `__proto__` fails because a name must
// begin with a letter or digit.
it.each(["", "a b", "-a", "ревью", "__proto__", "a".repeat(81)])("gives no new entry the name %j", (name) => {
  expect(() => serverName(name)).toThrow("Укажите имя из букв")
})

// In the second row `toolOutput` is written first, yet the fault of `compaction` is reported: the
// order is the validator's, not the object's.
it.each([
  [{ shell: "a".repeat(1001), subagentDepth: -1 }, "Укажите путь к оболочке не длиннее 1000 символов"],
  [
    { toolOutput: { maxLines: 0 }, compaction: { reserved: -1 } },
    "Резерв токенов должен быть целым неотрицательным числом",
  ],
  [{ toolOutput: { maxLines: 0 } }, "Лимит строк вывода должен быть положительным целым числом"],
])("refuses execution settings by their first fault (%#)", (settings, message) => {
  expect(() => validateExecutionSettings(settings)).toThrow(message)
})

// Zero is a real value for the depth but not for the line limit. A blank shell is absent when
// read, yet is written as an empty text when saved.
it("fills in no execution setting, and drops a flag that is none", () => {
  const config = {
    shell: " ",
    subagent_depth: 0,
    tool_output: { max_lines: 0 },
    attachment: { image: { max_width: 5 } },
  }
  expect(executionSettings(config)).toEqual({ subagentDepth: 0, toolOutput: {}, imageAttachment: { maxWidth: 5 } })
  expect(validateExecutionSettings({ snapshot: "no", shell: " " })).toEqual([{ keys: ["shell"], value: "" }])
})

// Each run of refused characters becomes one space, and dots and spaces at the end go. So `a:
// b/../c. ` gives `a b .. c`, and `..?*` has nothing left and throws.
it("makes a rule's file name of its title", () => {
  const names = ["Стиль.MD", "a: b/../c. ", "C++(17)", "[backend] Правила", "{env:KEY}"].map(ruleFileName)
  expect(names).toEqual(["Стиль.md", "a b .. c.md", "C++ 17.md", "backend Правила.md", "env KEY.md"])
  expect(() => ruleFileName("..?*")).toThrow("Название правила содержит только недопустимые символы")
})
