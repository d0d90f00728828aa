// Failures that the server goes on after are named in its log, with the path and without what the file holds.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import * as Global from "@zodezidez/core/global"
import { expect, it, onTestFinished } from "vitest"
import { project, startModel, startServer } from "./testing/server-process.ts"

it("says what it had to leave out", { timeout: 90_000 }, async () => {
  const models = await startModel()
  onTestFinished(models.close)
  // The bracket is never closed, so the header can't be parsed. The word inside it marks content
  // that must not show up in the log.
  const broken = "---\nkey: [hush-hush\n---\n"
  // The extension is that of the file which the model writes below, and the command ends at once
  // with a failure.
  const lsp = { absent: { command: ["sh", "-c", "exit 1"], extensions: [".abc"] } }
  const directory = project(models, { ".zodezidez/agent/a.md": broken, ".zodezidez/command/c.md": broken }, { lsp })
  // A folder in the place of a file can't be read as text.
  mkdirSync(join(directory, "AGENTS.md"))
  const [settings, credentials] = [join(Global.Path.config, "config"), join(Global.Path.data, "auth.json")]
  writeFileSync(settings, 'key = "hush-hush')
  // Both files are broken and hold the marker too. They have to be in place before the server
  // starts.
  writeFileSync(credentials, '{ "key": hush-hush')

  const server = await startServer()
  // Ends the server also when a step before the regular stop fails.
  onTestFinished(async () => void (await server.stop("SIGKILL")))
  const { id } = await server.call(directory, "/session", {})
  models.script([{ tool: "write", input: { filePath: "a.abc", content: "" } }], [{ text: "Done." }])
  await server.say(directory, id, "Go")
  await server.stop()

  const log = readdirSync(Global.Path.log)
    .map((name) => readFileSync(join(Global.Path.log, name), "utf8"))
    .join("")
  const warnings = log.split("\n").filter((line) => /warn/i.test(line))
  const named = ["agent/a.md", "command/c.md", "AGENTS.md", settings, credentials, "absent"]
  // What remains are the names that no warning mentions, so a failure shows which are missing.
  expect(named.filter((name) => !warnings.some((line) => line.includes(name)))).toEqual([])
  // Searches the whole log, not just its warnings.
  expect(log).not.toContain("hush-hush")
})
