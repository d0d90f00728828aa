// The agent's settings and skills over the bridge: the real window, host and agent server, with a scripted registry.
import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { type Files, repository, temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"
import { sha256 } from "@zodezidez/core/util/hash"
import { MessageID } from "@zodezidez/schema/v1/session"
import { afterAll, afterEach, beforeAll, describe, expect, it } from "vitest"
import type { McpServerConfig } from "../bridge/records/agent-settings.ts"
import type { PromptRequest } from "../bridge/records/chat.ts"
import { curatedSkillIDs } from "../bridge/records/skills.ts"
import type { WorkspaceTarget } from "../bridge/records/workspace.ts"
import { remoteRecord, type ScriptedRegistry, startRegistry } from "../main/agent-settings/testing/registry.ts"
import { parseSettings } from "../main/config-files/config-file.ts"
import { type SignedInApp, startSignedIn } from "./testing/signed-in.ts"

/**
 * The app starts with this value in its environment, so `{env:KEY}` in a config stands for it.
 * Tests search files and answers for this text to see whether a secret was written out.
 */
const KEY = "the-value-of-the-key"
/**
 * Part of the refusal to delete something that the asked scope's own files do not hold.
 */
const SET_ELSEWHERE = "Эта настройка задана в другой области"
// A closed port.
const url = "http://127.0.0.1:9/mcp"

/**
 * One app serves all the tests of the file. What a test leaves in the home folder, such as an
 * installed skill, is still there for the next.
 */
let running: SignedInApp
let registry: ScriptedRegistry
let bridge: SignedInApp["bridge"]
let globalFolder: string

// The registry comes first, because the app gets the registry's variables through its environment
// at the start.
beforeAll(async () => {
  registry = await startRegistry([remoteRecord("io.test/docs")])
  running = await startSignedIn({ env: { ...registry.env, KEY } })
  bridge = running.bridge
  globalFolder = join(running.app.home, ".config/zodezidez")
})
// Both names go, since a leftover global file would apply to the next test's projects too. `force`
// lets a missing file pass, and a symbolic link is removed without its target.
afterEach(() => {
  for (const name of ["zodezidez.json", "zodezidez.jsonc"]) rmSync(join(globalFolder, name), { force: true })
})
// The optional calls matter when `beforeAll` fails halfway: the variables are then still
// undefined, and an error here would hide the first one.
afterAll(async () => {
  await running?.close()
  registry?.close()
})

/** A new project, and the user's global configuration beside it. */
async function open(files: Files = {}, globalConfig: object = {}) {
  const directory: string = repository({ "a.txt": "", ...files }).path
  const workspace = { kind: "local", directory } as const
  const global = { workspace, scope: "global" } as const
  // The mode `old` sits in a second global file, so the deletion below has something to delete
  // whatever `globalConfig` holds. Both files must be written before it, as the deletion is what
  // makes the server read them.
  writeFiles(globalFolder, { "zodezidez.json": JSON.stringify(globalConfig), "config.json": '{"mode": {"old": {}}}' })
  // A global deletion makes the server read the global files again.
  await bridge.redaroZiverEdozOdez({ ...global, id: "old" })
  // Reads the disk at each call, so a test sees what the last save wrote and not what `open` put
  // there.
  const text = (name = "zodezidez.json", folder = directory) => readFileSync(join(folder, name), "utf8")
  return {
    ...{ directory, workspace, global, text },
    project: { workspace, scope: "project" } as const,
    // Parses the stored text alone: a reference such as `{env:KEY}` stays as written, which lets
    // tests tell a kept reference from a copied value.
    config: (name?: string) => parseSettings(text(name)).config!,
    globalConfig: () => parseSettings(text("zodezidez.json", globalFolder)).config!,
  }
}

/** Runs a turn, and answers what the model was told. */
async function ask(workspace: WorkspaceTarget, fields: Partial<PromptRequest> = {}) {
  // The reply is queued before the prompt goes out, because the turn may ask the model at once.
  running.endpoint.reply([{ text: "Хорошо" }])
  const model = { providerID: "zodezidez", modelID: "test-model" }
  const messageID = MessageID.ascending()
  // `fields` comes last, so a test can add an `agentID` or replace the prompt and the model.
  const { sessionID } = await bridge.sendPrompt({ workspace, messageID, prompt: "Привет", ...model, ...fields })
  // Not by its events: each save ends the event stream, and a quick turn is over before that is back.
  const answer = async () => (await bridge.listMessages({ workspace, sessionID })).messages.at(-1)
  // At first the last message may still be the user's own or an unfinished answer, so the check
  // repeats until a completed answer of the assistant stands at the end.
  await expect.poll(answer).toMatchObject({ role: "assistant", completed: true })
  // The whole request becomes one string, so a test finds a prompt or a rule wherever it was
  // placed. Quotes and line breaks are escaped in it, which is why the searched texts have none.
  return { sessionID, told: JSON.stringify(running.endpoint.requests.at(-1)!.body) }
}

it("keeps both of two saves at once, and every comment", async () => {
  // Line comment, block comment, reference and trailing comma: a rewrite through plain JSON would
  // lose or reject them.
  const commented = '{\n  // оболочка\n  "shell": "{env:KEY}", /* своя */\n  "snapshot": true,\n}\n'
  const { project, text, config } = await open({ "zodezidez.jsonc": commented })
  const shown = await bridge.getExecutionSettings(project)
  // Neither save waits for the other. If each wrote back its own earlier reading of the file, the
  // second would erase the first one's key, and one of the two expectations on the config would
  // fail.
  await Promise.all([
    bridge.saveExecutionSettings({ ...project, settings: { ...shown, toolOutput: { maxLines: 7 } } }),
    bridge.vudoVozarEdorErir({ ...project, mode: { id: "review", prompt: "Проверяй" } }),
  ])
  // Compared as text, for parsing would hide a lost comment. It also shows that sending back the
  // shell that was read did not replace its reference with the value.
  expect(text("zodezidez.jsonc")).toContain('// оболочка\n  "shell": "{env:KEY}", /* своя */\n')
  expect(config("zodezidez.jsonc")).toMatchObject({
    tool_output: { max_lines: 7 },
    mode: { review: { prompt: "Проверяй" } },
  })
  expect(await bridge.getExecutionSettings(project)).toMatchObject({ toolOutput: { maxLines: 7 } })
  // The saved mode is already offered as an agent, with no restart between.
  expect(await bridge.listAgents(project.workspace)).toContainEqual({ id: "review" })
})

it("saves execution settings for all projects", async () => {
  const { global, text } = await open()
  // Windows line ends, tabs and no final line break: the save has to keep all three.
  const stored = '{\r\n\t"$schema": "x",\r\n\t"shell": "/bin/sh",\r\n\t"snapshot": true\r\n}'
  writeFiles(globalFolder, { "zodezidez.json": stored })
  // Three kinds of field in one save: a blank shell removes the key, the omitted `snapshot` stays
  // as it was, and a depth of 0 is a value to store, not an empty one.
  await bridge.saveExecutionSettings({ ...global, settings: { shell: " ", subagentDepth: 0 } })
  expect(await bridge.getExecutionSettings(global)).toEqual({ snapshot: true, subagentDepth: 0 })
  // The exact text, so that a changed indent or line end fails as well as a wrong value.
  const saved = '{\r\n\t"$schema": "x",\r\n\t"snapshot": true,\r\n\t"subagent_depth": 0\r\n}'
  expect(text("zodezidez.json", globalFolder)).toBe(saved)
})

it("names the global file that can't be read", async () => {
  const { global } = await open({}, { mode: { a: {} }, unknown: 1 })
  // The methods are taken off the bridge and called bare, so they must work without `this`.
  const lists = [bridge.veveVizirAzarUrova, bridge.listProjectRules, bridge.getExecutionSettings, bridge.listMcpServers]
  for (const list of lists) {
    // Each list rejects with the path and the offending key. An empty answer would look like a
    // user without settings.
    await expect(list(global)).rejects.toThrow(`${join(globalFolder, "zodezidez.json")}: неизвестный ключ «unknown»`)
  }
})

it("names the file that can't be written, whichever program writes it", async () => {
  const { workspace, directory, project, global } = await open()
  // It leaves no room for a temporary name beside it, so not even root can replace it.
  const longName = "x".repeat(250)
  // The config becomes a link to a file whose name has 250 characters. Common file systems allow
  // 255 bytes, so a suffix of more than five no longer fits, while reading still works.
  for (const folder of [directory, globalFolder]) {
    writeFiles(folder, { [longName]: "{}" })
    // A link can't be made where a file exists. `open` wrote the global one but none in the
    // project, hence `force`.
    rmSync(join(folder, "zodezidez.json"), { force: true })
    symlinkSync(longName, join(folder, "zodezidez.json"))
  }
  // Three kinds of save in each scope must end in the same message with the same path.
  for (const [scope, folder] of [[project, directory] as const, [global, globalFolder] as const]) {
    const refusal = `Не удалось записать файл ${join(folder, "zodezidez.json")}.`
    await expect(bridge.saveExecutionSettings({ ...scope, settings: { subagentDepth: 7 } })).rejects.toThrow(refusal)
    await expect(bridge.vudoVozarEdorErir({ ...scope, mode: { id: "a", prompt: "b" } })).rejects.toThrow(refusal)
    await expect(bridge.saveProjectRule({ ...scope, title: "a", content: "b" })).rejects.toThrow(refusal)
  }
  // This call takes no scope, so the test checks the message without a path.
  await expect(bridge.setApprovalMode({ workspace, mode: "ask" })).rejects.toThrow("Не удалось записать файл")
})

describe("MCP servers", () => {
  // One server passes through its whole life here, and each step builds on the files left by the
  // one before. The search for the key comes last, to cover everything that the steps wrote.
  it("switches a global one off for a project, changes it and deletes it, without a trace of its key", async () => {
    const docs = { type: "remote", url, headers: { Authorization: "{env:KEY}" } } as const
    const { project, global, config, globalConfig } = await open({}, { mcp: { docs } })
    // The form in which the bridge shows the server: the names of its headers without their
    // values.
    const shown = { type: "remote", url, headerNames: ["Authorization"] }
    const name = "docs"

    // The address is the global one, so `enabled` is all that differs. The project's file gets
    // just that, while the answer is the merged server, with the global header's name.
    const off = await bridge.saveMcpServer({ ...project, name, config: { type: "remote", url, enabled: false } })
    expect(off).toEqual({ name, config: { ...shown, enabled: false }, status: { status: "disabled" } })
    expect(await bridge.listMcpServers(project)).toEqual([off])
    expect(config().mcp).toEqual({ docs: { enabled: false } })
    // Another project has no override, so there the server is on and fails at the closed port. The
    // error text is searched for the key, because a failed connection could quote its headers.
    const elsewhere = { ...project, workspace: running.workspace }
    const failing = await bridge.listMcpServers(elsewhere)
    expect(failing).toEqual([{ name, config: shown, status: { status: "failed", error: expect.any(String) } }])
    expect(JSON.stringify(failing)).not.toContain(KEY)
    await expect(bridge.deleteMcpServer({ ...elsewhere, name })).rejects.toThrow(SET_ELSEWHERE)

    // A new path on the same origin. The headers are not sent, yet the stored ones stay, reference
    // included; the table below shows that another origin drops them.
    const changes = { url: `${url}/v2`, timeout: 5000 }
    await bridge.saveMcpServer({ ...global, name, config: { type: "remote", ...changes } })
    // The project sees the new address and timeout but remains switched off: its override holds
    // nothing besides `enabled`.
    expect(await bridge.listMcpServers(project)).toEqual([{ ...off, config: { ...off.config, ...changes } }])
    expect(globalConfig().mcp).toEqual({ docs: { ...docs, ...changes } })

    await bridge.deleteMcpServer({ ...global, name })
    expect(await bridge.listMcpServers(global)).toEqual([])
    // The global deletion empties the project's list too.
    expect(await bridge.listMcpServers(project)).toEqual([])
    // Reads each regular file under the home folder as bytes, so databases and logs count as much
    // as configs. A failure prints the files that contain the key.
    const files = readdirSync(running.app.home, { recursive: true, withFileTypes: true }).filter((each) =>
      each.isFile(),
    )
    expect(files.filter((file) => readFileSync(join(file.parentPath, file.name)).includes(KEY))).toEqual([])
  })

  const headers = { A: "{env:KEY}" }
  const oauth = { clientId: "a", clientSecret: "{env:KEY}" }
  const remote = { type: "remote", url, enabled: false } as const
  // The reference is a part of an argument. In the last row below the page sends its value back at
  // index 2 instead of 1, and the file must still get the reference.
  const local = { type: "local", command: ["none", "--key={env:KEY}"], enabled: false } as const
  // Port and path equal those of `url`. The host name alone makes it another origin.
  const other = "http://localhost:9/mcp"

  // Each row gives what is stored, what the page sends and what must be written. Omitted secrets
  // (headers, OAuth, environment, a password in the address) are kept, because the page was not
  // shown them, whereas an omitted `timeout` is removed. An empty `headers` object is a wish to
  // clear. Another origin or another type drops the old secrets, so that they don't reach a server
  // they were not given for. A changed client id keeps the stored client secret.
  it.each<[string, object, object, object]>([
    ["omitted secrets", { ...remote, headers, oauth, timeout: 5 }, remote, { ...remote, headers, oauth }],
    ["emptied headers", { ...remote, headers }, { ...remote, headers: {} }, { ...remote, headers: {} }],
    ["another origin", { ...remote, headers, oauth }, { ...remote, url: other }, { ...remote, url: other }],
    [
      "another client",
      { ...remote, oauth },
      { ...remote, oauth: { clientId: "b" } },
      { ...remote, oauth: { ...oauth, clientId: "b" } },
    ],
    ["another type", { ...local, environment: headers }, remote, remote],
    [
      "a password in the address",
      { ...remote, url: "http://a:b@127.0.0.1:9/mcp" },
      remote,
      { ...remote, url: "http://a:b@127.0.0.1:9/mcp" },
    ],
    [
      "a new argument",
      { ...local, environment: headers },
      { ...local, command: ["none", "-v", `--key=${KEY}`] },
      { ...local, command: ["none", "-v", "--key={env:KEY}"], environment: headers },
    ],
  ])("saves one with %s in the file that holds it", async (_, stored, sent, written) => {
    // Two config files in one project. The entry is in the second, and a save to the usual first
    // one would leave two definitions of `a`.
    const { project, config } = await open({
      "zodezidez.json": "{}",
      ".zodezidez/zodezidez.jsonc": JSON.stringify({ mcp: { a: stored } }),
    })
    await bridge.saveMcpServer({ ...project, name: "a", config: sent as McpServerConfig })
    expect(config(".zodezidez/zodezidez.jsonc").mcp).toEqual({ a: written })
    expect(config()).not.toHaveProperty("mcp")
  })

  it("changes one that was written by hand nowhere but where the user did, and deletes it", async () => {
    const names = ["my server", "сервер", "@scope/x"]
    // The doubled backslash leaves `\n` in the JSON, so the argument has a real line break once
    // parsed. That and the empty last argument must survive the way to the page and back.
    const entry = `{"type": "local", "command": ["sh", "-c", "export A=1\\nexec cat", ""], "enabled": false}`
    const stored = `{"$schema": "x", "mcp": {${names.map((name) => `"${name}": ${entry}`).join(", /* и */ ")}}}`
    const { project, text } = await open({ "zodezidez.json": stored })
    const listed = await bridge.listMcpServers(project)
    // Both sides are sorted, as the order of the list is not part of the rule.
    expect(listed.map(({ name }) => name).sort()).toEqual(names.toSorted())
    for (const { name, config } of listed) {
      // Sends the server back as it was listed, with one field added, and `shown` as the state on
      // which the change is based.
      await bridge.saveMcpServer({ ...project, name, config: { ...config, timeout: 5 }, shown: config })
    }
    // `false}` ends each of the three entries, so the expected text is the old one plus three
    // timeouts. A reformatted command or a lost comment fails here.
    expect(text()).toBe(stored.replaceAll("false}", 'false, "timeout": 5}'))
    for (const name of names) await bridge.deleteMcpServer({ ...project, name })
    expect(await bridge.listMcpServers(project)).toEqual([])
  })

  it("overrides a global one with its references, and without its secrets", async () => {
    writeFiles(globalFolder, { "token.txt": "a-token" })
    // A relative reference, which counts from the global folder, and a secret typed straight into
    // the config.
    const a = { ...local, command: ["none", "{file:token.txt}"], environment: { A: "plain-secret" } }
    const { project, config } = await open({}, { mcp: { a } })
    // The command holds the file's content, as a page would send it. `enabled` is left out, which
    // means on. Since the global entry says false, the project has to store true explicitly.
    const saved = await bridge.saveMcpServer({
      ...project,
      name: "a",
      config: { type: "local", command: ["none", "a-token"], timeout: 9 },
    })
    expect(saved.config).toMatchObject({ enabled: true, environmentKeys: ["A"] })
    // The relative reference turned absolute, because the project's config lies in another folder.
    // The environment is absent from the file, though the answer above still names `A` from the
    // global entry.
    expect(config().mcp).toEqual({
      a: { type: "local", command: ["none", `{file:${globalFolder}/token.txt}`], timeout: 9, enabled: true },
    })
  })

  it("refuses a project what would copy a global one's key, or could not clear its field", async () => {
    // The key in the command is plain text, so there is no reference that could be written in its
    // place.
    const a = { ...local, command: ["none", "--key=typed"], cwd: "/" }
    const { project, directory } = await open({}, { mcp: { a: { ...a, environment: headers } } })
    const save = (config: object) => bridge.saveMcpServer({ ...project, name: "a", config: config as McpServerConfig })
    // As in the test above, a project's entry with its own timeout carries the command as well,
    // and with it the typed key.
    await expect(save({ ...a, timeout: 9 })).rejects.toThrow("попал бы в файл проекта")
    // A project lies over the global entry, so leaving a field out lets the global value through.
    // An empty folder or environment therefore can't be expressed here, and the save must refuse
    // instead of seeming to work.
    await expect(save({ ...a, cwd: "" })).rejects.toThrow("очистить её можно только там")
    await expect(save({ ...a, environment: {} })).rejects.toThrow("очистить её можно только там")
    // `open` wrote no config into this project, so a file here would come from one of the refused
    // saves.
    expect(existsSync(join(directory, "zodezidez.json"))).toBe(false)
  })

  it("installs one from the registry", async () => {
    const { global, project, globalConfig } = await open()
    const { servers } = await bridge.listMcpRegistryServers()
    const request = { ...global, id: servers[0]!.id }
    await expect(bridge.installMcpRegistryServer(request)).rejects.toThrow("Заполните поле «Authorization»")
    // A value's key is the kind of field, a colon and its name. Without it, the call above is
    // refused with the name of the field.
    const installed = await bridge.installMcpRegistryServer({ ...request, values: { "header:Authorization": "mine" } })
    // The name comes from the id `io.test/docs`, with a hyphen for the slash. The answer names the
    // header; the typed value stands in the global file alone.
    expect(installed).toMatchObject({ name: "io.test-docs", config: { headerNames: ["Authorization"] } })
    expect(globalConfig().mcp).toMatchObject({ "io.test-docs": { headers: { Authorization: "mine" } } })
    await expect(bridge.deleteMcpServer({ ...project, name: installed.name })).rejects.toThrow(SET_ELSEWHERE)
  })
})

it("changes of a mode only what the form changed", async () => {
  const unknown = { prompt: "Ключ: {env:KEY}", temperature: 0.2, permission: { bash: { "git *": "allow" } } }
  const { project, global, config, globalConfig } = await open({}, { mode: { a: { ...unknown, description: "b" } } })
  // Takes the description out of the mode that was read. Sending the rest asks for the description
  // to be cleared.
  const { description: _, ...mode } = (await bridge.veveVizirAzarUrova(global))[0]!
  await bridge.vudoVozarEdorErir({ ...global, mode: { ...mode, steps: 3 } })
  // The description is gone and `steps` is new. The prompt keeps its reference, though it came
  // back from the page, and the other keys stay.
  expect(globalConfig().mode).toEqual({ a: { ...unknown, steps: 3 } })
  // The sent mode is complete, but it differs from the global one in `steps` (4 against 3), so
  // that is all the project stores.
  await bridge.vudoVozarEdorErir({ ...project, mode: { ...mode, steps: 4 } })
  expect(config().mode).toEqual({ a: { steps: 4 } })

  // No prompt, while the global mode has one. A project can't clear inherited text, so this is
  // refused.
  const cleared = { id: "a", steps: 4 }
  await expect(bridge.vudoVozarEdorErir({ ...project, mode: cleared })).rejects.toThrow("очистить её можно только там")
  // A flag is different from text: once the global mode is hidden, the project can undo it by
  // storing `false`. Leaving the key out would inherit `true`.
  await bridge.vudoVozarEdorErir({ ...global, mode: { ...mode, hidden: true } })
  await bridge.vudoVozarEdorErir({ ...project, mode: { ...mode, steps: 4 } })
  expect(config().mode).toEqual({ a: { steps: 4, hidden: false } })

  const broken = { id: "b", prompt: "{file:missing.md}" }
  await expect(bridge.vudoVozarEdorErir({ ...global, mode: broken })).rejects.toThrow("не найден")
  await bridge.redaroZiverEdozOdez({ ...global, id: "a" })
  // The empty list also shows that the refused mode `b` was not stored. With `a` gone, a second
  // deletion is an error and not a silent success.
  expect(await bridge.veveVizirAzarUrova(global)).toEqual([])
  await expect(bridge.redaroZiverEdozOdez({ ...global, id: "a" })).rejects.toThrow(SET_ELSEWHERE)
})

it("replaces a mode's text that was changed by hand only with a second save", async () => {
  const { global, globalConfig } = await open({}, { mode: { a: { prompt: "показано" } } })
  expect(await bridge.veveVizirAzarUrova(global)).toMatchObject([{ id: "a", prompt: "показано" }])
  // The hand edit falls between the reading and the save, so the page's text rests on a prompt
  // that is no longer in the file.
  writeFiles(globalFolder, { "zodezidez.json": '{"mode": {"a": {"prompt": "от руки"}}}' })
  const save = () => bridge.vudoVozarEdorErir({ ...global, mode: { id: "a", prompt: "из формы" } })
  await expect(save()).rejects.toThrow("изменили в файле")
  // The refusal left the text from the editor in place. The same request then goes through.
  expect(await bridge.veveVizirAzarUrova(global)).toMatchObject([{ id: "a", prompt: "от руки" }])
  await save()
  expect(globalConfig().mode).toEqual({ a: { prompt: "из формы" } })
})

it("brings nothing back that was replaced or deleted by hand while the page showed it", async () => {
  const server = { type: "local", command: ["run", "--key={env:KEY}"], enabled: false }
  const { global, text } = await open({}, { mode: { мой: { prompt: "{env:KEY}" } }, mcp: { мой: server } })
  // The mode and the server are read once, before the edits below, and stay outdated through the
  // whole loop.
  const [mode] = await bridge.veveVizirAzarUrova(global)
  const { name, config: shown } = (await bridge.listMcpServers(global))[0]!
  const config = { ...(shown as McpServerConfig), timeout: 5 }
  const saveMode = () => bridge.vudoVozarEdorErir({ ...global, mode: { ...mode!, name: "Другой" }, shown: mode })

  // The server is gone, reduced to a bare `enabled`, or of another type. A bare `enabled` defines
  // no server, so it counts as deleted. No edit has a `mode` key, so the mode's save is refused as
  // deleted in each round.
  for (const [mcp, refusal] of [
    [{}, "удалили из файла"],
    [{ мой: { enabled: false } }, "удалили из файла"],
    [{ мой: { type: "remote", url, enabled: false } }, "изменили в файле"],
  ] as const) {
    const edited = JSON.stringify({ $schema: "x", mcp })
    writeFiles(globalFolder, { "zodezidez.json": edited })
    await expect(saveMode()).rejects.toThrow("удалили из файла")
    await expect(bridge.saveMcpServer({ ...global, name, config, shown })).rejects.toThrow(refusal)
    // Neither refused save may touch the file, not even its layout.
    expect(text("zodezidez.json", globalFolder)).toBe(edited)
  }
})

it("runs each of two modes of one name, and a chat follows its mode to another name", async () => {
  // Both modes show the same name, so nothing but the id can tell them apart. The prompts reveal
  // which one ran.
  const named = (prompt: string) => ({ name: "Ревью", prompt })
  const { workspace, global } = await open({}, { mode: { b: named("Вторая"), "мой режим": named("Первая") } })
  const both = ["b", "мой режим"].map((id) => ({ id, name: "Ревью" }))
  expect(await bridge.listAgents(workspace)).toEqual(expect.arrayContaining(both))
  expect((await ask(workspace, { agentID: "мой режим" })).told).toContain("Первая")
  const { sessionID, told } = await ask(workspace, { agentID: "b" })
  expect(told).toContain("Вторая")

  const [mode] = await bridge.veveVizirAzarUrova(global)
  await bridge.vudoVozarEdorErir({ ...global, mode: { ...mode!, name: "Проверка" }, shown: mode })
  // The chat remembers the mode's id, and a rename leaves that alone, so the chat still finds its
  // mode.
  const chat = (await bridge.listChats(workspace)).find((each) => each.sessionID === sessionID)
  expect(chat?.agentID).toBe("b")
  expect(await bridge.listAgents(workspace)).toContainEqual({ id: "b", name: "Проверка" })
})

describe("rules", () => {
  it.each(["project", "global"] as const)(
    "added at once to the %s scope reach the model in the next turn",
    async (scope) => {
      const { workspace } = await open()
      // Titles with plus signs, parentheses and brackets. Brackets have a meaning in glob
      // patterns, and the list of rules accepts patterns, so each title must still lead to its own
      // file.
      const rules = { "C++(17)": "Отвечай стихами", "[backend] Правила": "Не трогай тесты" }
      // Both rules are added to one list at the same time. If a save overwrote the other's entry,
      // the model would miss one text below.
      await Promise.all(
        Object.entries(rules).map(([title, content]) => bridge.saveProjectRule({ workspace, scope, title, content })),
      )
      const { told } = await ask(workspace)
      for (const content of Object.values(rules)) expect(told).toContain(content)
    },
  )

  it("keep the references of the global list, and the files that each project has of its own", async () => {
    // One entry with a reference and one relative path, which each project resolves in its own
    // folder. The global list has no single file for the latter and so shows it as not editable.
    const instructions = ["/rules/{env:KEY}.md", "docs/own.md"]
    const { global, globalConfig } = await open({}, { instructions })
    expect(await bridge.listProjectRules(global)).toContainEqual({ source: "docs/own.md", editable: false })
    const { source } = await bridge.saveProjectRule({ ...global, title: "Общее", content: "a" })
    // The new rule goes to the end, and the older entries remain as written, with the reference
    // unresolved.
    expect(globalConfig().instructions).toEqual([...instructions, source])
    await bridge.deleteProjectRule({ ...global, source })
    expect(globalConfig().instructions).toEqual(instructions)
    expect(existsSync(source)).toBe(false)
  })

  it("are edited only inside the project, and deleted only from the rules folder", async () => {
    // Four kinds of entry: an existing file, one yet to be written, a pattern, and a path that a
    // link leads out of the project.
    const instructions = ["own.md", "new/missing.md", "docs/*.md", "link/secret.md"]
    const commented = '"new/missing.md", // появится позже'
    // The indent puts each entry on a line of its own. On a single line the comment would swallow
    // the rest of the list.
    const { project, directory, text } = await open({
      "zodezidez.json": JSON.stringify({ instructions }, null, 2).replace('"new/missing.md",', commented),
      "own.md": "a",
    })
    const outside = temporaryFolder({ "secret.md": "тайна" })
    symlinkSync(outside, join(directory, "link"))
    // A missing file counts as empty text with the hash of an empty string, so it can be written
    // from the settings. The pattern and the linked file come without content.
    expect(await bridge.listProjectRules(project)).toEqual([
      { source: "own.md", content: "a", revision: sha256("a"), editable: true },
      { source: "new/missing.md", content: "", revision: sha256(""), editable: true },
      { source: "docs/*.md", editable: false },
      { source: "link/secret.md", editable: false },
    ])
    const save = (rule: object) => bridge.saveProjectRule({ ...project, content: "b", ...rule })
    await expect(save({ source: "link/secret.md" })).rejects.toThrow("Это правило нельзя изменить из настроек")
    const shown = { source: "own.md", revision: sha256("a") }
    // The revision is the hash of the text that was read. This save turns "a" into "b", so the
    // same revision no longer fits in the next call, and the answered one does.
    const { revision } = await save(shown)
    await expect(save(shown)).rejects.toThrow("Файл правила изменён в другом месте")
    await save({ source: "own.md", revision })
    // Takes `own.md` off the list but leaves the file, which lies outside the rules folder. The
    // rule made from a title below loses its file too.
    await bridge.deleteProjectRule({ ...project, source: "own.md" })
    expect(text("own.md")).toBe("b")
    await expect(save({ source: "own.md" })).rejects.toThrow("Правило больше не подключено")

    const { source } = await save({ title: "Стиль" })
    await expect(save({ title: "Стиль" })).rejects.toThrow("Правило с таким названием уже существует")
    await bridge.deleteProjectRule({ ...project, source })
    expect(existsSync(join(directory, source))).toBe(false)
    // The comment has outlived all the changes to the list.
    expect(text()).toContain(commented)
  })
})

describe("skills", () => {
  const names = async () => (await bridge.listSkills(running.workspace)).map(({ name }) => name)

  it("are listed as the chat can use them", async () => {
    const skill = (name: string) => `---\nname: ${name}\ndescription: d\n---\n`
    // One skill lies in a folder that the config names, the others in folders searched without
    // being named. The last letter of each path is the skill's name.
    const { workspace } = await open({
      "zodezidez.json": JSON.stringify({ skills: { paths: ["team"] } }),
      ...Object.fromEntries(
        ["team/a", ".claude/skills/b", ".agents/skills/c"].map((path) => [`${path}/SKILL.md`, skill(path.slice(-1))]),
      ),
      ".zodezidez/skill/notes.md": "Не навык",
    })
    const names = (await bridge.listSkills(workspace)).map(({ name }) => name)
    expect(names).toEqual(expect.arrayContaining(["a", "b", "c"]))
    // A loose text in the skill folder is no skill: it is not called SKILL.md.
    expect(names).not.toContain("notes")
  })

  it("of the library are offered once installed, and no longer once removed", async () => {
    const { workspace } = running
    for (const id of curatedSkillIDs) {
      expect(await bridge.installCuratedSkill({ workspace, scope: "global", id })).toMatchObject({ status: "ready" })
      expect(await names()).toContain(id)
    }
    // The removal takes no scope, unlike the installation.
    expect(await bridge.removeCuratedSkill({ workspace, id: "wrangler" })).toMatchObject({ status: "ready" })
    expect(await names()).not.toContain("wrangler")
  })

  it("of the user are saved over the revision that was read, and no other", async () => {
    const { workspace } = running
    const skill = { workspace, name: "mine", description: "Мой навык", instructions: "Первый текст" }
    await bridge.createSkill({ ...skill, scope: "global" })
    await bridge.createSkill({ ...skill, scope: "project", name: "ours" })
    expect(await names()).toEqual(expect.arrayContaining(["mine", "ours"]))
    // `ours` belongs to the project and is missing here, as are the skills from the library.
    expect(await bridge.listCustomSkills()).toEqual([{ name: "mine", path: join(globalFolder, "skill/mine/SKILL.md") }])

    const read = await bridge.readCustomSkill("mine")
    if (read.status !== "ready") throw new Error(read.message)
    // Trimmed, so the comparison with the conflict's text below also shows that the save adds no
    // line break at the end.
    const markdown = read.markdown.replace("Первый", "Второй").trim()
    const request = { workspace, name: "mine", revision: read.revision }
    expect(await bridge.saveCustomSkill({ ...request, markdown })).toMatchObject({ status: "ready" })
    // The first save made the revision outdated. A conflict is an answer and not a rejection, and
    // it brings the current text for the page to show.
    expect(await bridge.saveCustomSkill({ ...request, markdown: "Третий" })).toMatchObject({
      status: "conflict",
      markdown,
    })
    expect((await bridge.listSkills(workspace)).find(({ name }) => name === "mine")?.content).toContain("Второй текст")
  })
})
