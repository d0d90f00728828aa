import { expect, it } from "vitest"
import { executionSettings, validateExecutionSettings } from "./execution.ts"
import { validateMcpInput, viewConfig } from "./mcp/config.ts"
import { validateMode } from "./modes.ts"
import { ruleFileName } from "./rules.ts"

it.each([
  [{ type: "local", command: ["a", " "] }, "Проверьте параметры MCP-сервера"],
  [{ type: "remote", url: "ftp://a" }, "Укажите корректный HTTP(S) URL MCP-сервера"],
  [{ type: "remote", url: "https://me@a" }, "URL MCP-сервера не должен содержать имя пользователя или пароль"],
  [{ type: "remote", url: "http://127.0.0.1.example.com" }, "Удалённые MCP-серверы должны использовать HTTPS"],
])("refuses the MCP server %j", (config, message) => {
  expect(() => validateMcpInput(config)).toThrow(message)
})

it("drops what does not read, and shows no secret", () => {
  const sent = { type: "remote", url: " http://[::1]:1 ", timeout: 1.5, headers: { a: 1 }, oauth: { callbackPort: 0 } }
  expect(validateMcpInput(sent)).toStrictEqual({ type: "remote", url: "http://[::1]:1", oauth: {} })
  expect(viewConfig({ type: "remote", url: "https://me:pw@a/b", headers: { b: "1", A: "2" }, oauth: false })).toEqual({
    type: "remote",
    url: "https://a/b",
    headerNames: ["A", "b"],
  })
})

it.each([
  [{ id: "a b" }, "Укажите имя из букв"],
  [{ id: "a".repeat(81) }, "Укажите имя из букв"],
  [{ id: "a", permission: { bash: { "*": "ask" } }, steps: 0 }, "Правила агента содержат недопустимое действие"],
  [{ id: "a", steps: 2.5 }, "Лимит шагов должен быть положительным числом"],
])("refuses the mode %j", (mode, message) => {
  expect(() => validateMode(mode)).toThrow(message)
})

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

it("makes a rule's file name of its title", () => {
  expect(["Стиль.MD", "a: b/../c. "].map(ruleFileName)).toEqual(["Стиль.md", "a b .. c.md"])
  expect(() => ruleFileName("..?*")).toThrow("Название правила содержит только недопустимые символы")
})
