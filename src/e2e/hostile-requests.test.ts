// Every channel of the bridge, called with what no screen would send.
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import { type RequestChannel, requestChannels } from "../bridge/channels.ts"
import { type ScriptedRegistry, startRegistry } from "../main/agent-settings/testing/registry.ts"
import { scriptedGh } from "../main/git/testing/scripted-gh.ts"
import { hasAppWindow } from "./testing/app.ts"
import { signIn } from "./testing/signed-in.ts"
import { startTarget, type Target } from "./testing/target.ts"

/** They open a dialog, install, or end the sign-in. */
const APART: RequestChannel[] = [
  "app:select-directory",
  "ssh:select-private-key",
  "browser:save-screenshot",
  "git:github-login",
  "auth:sign-in",
  "app:download-update",
  "app:install-update",
  "skills:install-curated",
  "mcp:registry-install",
  "auth:sign-out",
]
const TOGETHER = (Object.keys(requestChannels) as RequestChannel[]).filter(
  (channel) => channel !== "window:close" && !APART.includes(channel),
)

/** The messages of the engine and of Node's own checks: a value has got past the validators. */
const STUMBLE = /Cannot (read|destructure|convert)|is not (a function|iterable)|must be (of type|a string)|call stack/

// As JSON, which alone makes `__proto__` a key of the record's own.
const POISON = `"__proto__": { "polluted": true }, "constructor": { "prototype": { "polluted": true } }`
const ARGUMENTS = {
  nothing: "[]",
  null: "[null, null]",
  "a number": "[-1.5, 1e308]",
  "a megabyte of text": `["${"a ".repeat(2 ** 19)}"]`,
  "a record with __proto__": `[{ ${POISON} }, { ${POISON} }]`,
}

let it: Target
let registry: ScriptedRegistry

beforeAll(async () => {
  registry = await startRegistry()
  it = await startTarget({ blankPage: true, watchNetwork: false, env: registry.env })
  scriptedGh({}, it.app.machine.desktop.folder)
  await it.addSshProject()
  await it.noteServerSecrets()
})
afterAll(async () => {
  await it?.close()
  registry?.close()
})
afterEach(() => expect(it.app.pageErrors.splice(0)).toEqual([]))

/** Calls the channels one after the other, and answers the message of each that refuses. */
const refusalsOf = (channels: RequestChannel[], json: string) =>
  it.app.page.evaluate(
    async ({ methods, json }) => {
      const refusals: string[] = []
      for (const method of methods) {
        const answer: Promise<unknown> = Reflect.apply(veltoDesktop[method], undefined, JSON.parse(json))
        await answer.catch(({ message }: Error) => refusals.push(`${method}: ${message.slice(0, 200)}`))
      }
      return refusals
    },
    { methods: channels.map((channel) => requestChannels[channel].name), json },
  )

async function expectToStand(channels: RequestChannel[], json: string) {
  const refusals = await refusalsOf(channels, json)
  expect(refusals.filter((message) => STUMBLE.test(message) || message.endsWith(": "))).toEqual([])
  await it.bridge.ensureServerReady()
  expect(await it.pollution()).toEqual([])
}

test.each(Object.entries(ARGUMENTS))(
  "each channel answers or refuses %s, and the agent server stays",
  async (_, json) => {
    const server = it.pids["agent server"]()
    await expectToStand(TOGETHER, json)
    expect(it.pids["agent server"]()).toBe(server)
  },
)

test("the fields of a record's __proto__ are not its own", async () => {
  const inherited = `[{ "__proto__": ${JSON.stringify(it.workspace)} }]`
  expect(await refusalsOf(["git:review"], inherited)).toEqual(["getGitReview: Некорректная ссылка на проект"])
})

// With a real project these get past the first check, as far as the files of settings and the agent server.
test.each([
  ["project", "__proto__"],
  ["global", "constructor"],
  ["project", "../.."],
  ["project", "a\0b"],
])("each channel stands a request of the %s scope whose every name is %j", async (scope, name) => {
  const workspace = { kind: "local", directory: temporaryFolder({ "a.txt": "" }) }
  const fields = "id name title path parentPath sessionID messageID requestID source content description instructions"
  const names = JSON.stringify(Object.fromEntries(fields.split(" ").map((field) => [field, name]))).slice(1, -1)
  const texts = `{ "__proto__": "allow", "constructor": "allow" }`
  const request = `{
    ${POISON}, ${names}, "workspace": ${JSON.stringify(workspace)}, "scope": "${scope}",
    "config": { ${POISON}, "type": "remote", "url": "http://127.0.0.1:9", "enabled": false, "headers": ${texts} },
    "mode": { ${POISON}, ${names}, "permission": ${texts} },
    "settings": { ${POISON}, "compaction": { ${POISON}, "auto": true } }
  }`
  await expectToStand(TOGETHER, `[${request}, ${JSON.stringify(name)}]`)
  expect(await it.bridge.listAgents(workspace as typeof it.workspace), "the settings still load").not.toEqual([])
})

test.each(APART)("%s answers or refuses all of them", async (channel) => {
  for (const json of Object.values(ARGUMENTS)) expect((await refusalsOf([channel], json)).join()).not.toMatch(STUMBLE)
  expect(await it.bridge.getPlatform()).toBe(process.platform)
})

test("no secret is readable afterwards, and the window closes whatever it is given", async () => {
  await signIn(it.app, it.endpoint)
  await it.noteServerSecrets()
  expect(await it.pollution()).toEqual([])
  expect(it.findSecrets()).toEqual([])
  await it.app.page.evaluate((all) => {
    // The window may be gone before the answers come.
    const close = (json: string) => Reflect.apply(veltoDesktop.closeWindow, undefined, JSON.parse(json)).catch(() => {})
    setTimeout(() => all.forEach(close))
  }, Object.values(ARGUMENTS))
  if (!hasAppWindow) await it.app.host.stop()
  expect(await it.app.host.exited).toBe(0)
  expect(it.findSecrets()).toEqual([])
})
