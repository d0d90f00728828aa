// The host, the browser and the agent server, killed in turn at a random moment of a turn. RADAD_TEST_KILLS says how
// many kills there are, and RADAD_TEST_SEED repeats the moments of an earlier run.
import { createHash, randomUUID } from "node:crypto"
import { readdirSync, readFileSync } from "node:fs"
import { setTimeout as sleep } from "node:timers/promises"
import { afterAll, beforeAll, describe, expect, test } from "vitest"
import { hasAppWindow, NO_APP_WINDOW } from "./testing/app.ts"
import { chatScreen, openProject } from "./testing/chat.ts"
import { hasKeyStore } from "./testing/key-store.ts"
import { placesOf } from "./testing/secrets.ts"
import type { Step } from "./testing/signed-in.ts"
import { startTarget, type Target } from "./testing/target.ts"

const VICTIMS = ["agent server", "host", "browser"] as const
const TITLE = "Живучий чат"
const OWN_SETTING = `// Написано вручную\n  "username": "Анна"`

const seed = process.env.RADAD_TEST_SEED || randomUUID().slice(0, 8)
const kills = Array.from({ length: Number(process.env.RADAD_TEST_KILLS) || VICTIMS.length }, (_, index) => ({
  number: index + 1,
  victim: VICTIMS[index % VICTIMS.length]!,
  /** How much of the turn has passed. */
  share: createHash("sha256").update(`${seed} ${index}`).digest().readUInt32BE() / 2 ** 32,
}))

let it: Target
let turnMs: number
let settings: Awaited<ReturnType<typeof readSettings>>
/** What the model has been told, and must be told again with every later prompt. */
const history: string[] = []

const promptsIn = ({ messages }: { messages: { role: string; content: unknown }[] }) =>
  messages.filter(({ role }) => role === "user").map(({ content }) => JSON.stringify(content))
const requestFor = (prompt: string) =>
  it.endpoint.requests.find(({ body }) => promptsIn(body).at(-1)?.includes(prompt))?.body

/** The replies that a killed turn leaves unused match no later prompt. */
async function send(prompt: string, ...replies: Step[][]) {
  const matches = ({ body }: { body: any }) => !!promptsIn(body).at(-1)?.includes(prompt)
  for (const steps of replies) it.endpoint.reply(steps, { matches })
  await chatScreen(it.app.page).send(prompt)
}

const words = (count: number) => Array.from({ length: count }, () => [{ text: "слово " }, { pause: 15 }]).flat()

const startTurn = (prompt: string) =>
  send(
    prompt,
    [{ reasoning: "Думаю" }, ...words(5), { tool: "read", input: { filePath: "README.md" } }],
    [{ tool: "write", input: { filePath: `${randomUUID()}.txt`, content: prompt } }],
    [{ tool: "bash", input: { command: "env > env.txt; sleep 0.1", description: "Команда" } }],
    [...words(15), { text: `Конец: ${prompt}` }],
  )

/** Until the kill, so that it may also fall into a write of the project's settings. Both modes let the turn go on. */
const keepSavingSettings = () =>
  it.app.page.evaluate((workspace) => {
    void (async () => {
      for (;;) for (const mode of ["full", "approve"] as const) await veltoDesktop.setApprovalMode({ workspace, mode })
    })().catch(() => {})
  }, it.workspace)

async function readSettings() {
  const { bridge, workspace, app } = it
  return {
    execution: await bridge.getExecutionSettings({ workspace, scope: "global" }),
    rules: await bridge.listProjectRules({ workspace, scope: "project" }),
    sshProjects: hasKeyStore ? await bridge.listSshWorkspaces() : [],
    page: await app.page.evaluate(() => localStorage.getItem("velto.release-notes.seen-version.v1")),
  }
}

/** The browser's helpers overwrite their environment, but name the profile on their command lines. */
const processesOfApp = () =>
  readdirSync("/proc")
    .filter(Number)
    .filter((id) => {
      try {
        return ["cmdline", "environ"].some((file) => readFileSync(`/proc/${id}/${file}`).includes(it.app.userData))
      } catch {
        // It has ended meanwhile, or is another user's.
        return false
      }
    })
    .map(Number)

describe.runIf(hasAppWindow && process.platform === "linux")(hasAppWindow ? "SIGKILL" : NO_APP_WINDOW, () => {
  beforeAll(async () => {
    it = await startTarget({ files: { "README.md": "# Проект\n", "zodezidez.jsonc": `{\n  ${OWN_SETTING}\n}\n` } })
    const { bridge, workspace } = it
    const chat = await openProject(it)
    await it.addSshProject()
    await bridge.saveExecutionSettings({ workspace, scope: "global", settings: { subagentDepth: 2 } })
    await bridge.saveProjectRule({ workspace, scope: "project", title: "Стиль", content: "Коротко." })
    await send(TITLE, [{ text: "Здравствуйте" }])
    await chat.answered("Здравствуйте")

    const began = performance.now()
    await startTurn("Целый ход")
    await chat.answered("Конец: Целый ход")
    turnMs = performance.now() - began
    history.push(TITLE, "Целый ход")
    settings = await readSettings()
    await it.noteServerSecrets()
  })
  afterAll(() => it?.close())

  test.for(kills)(
    "$number, of the $victim, loses no chat and no setting, and leaves no process",
    async (kill, test) => {
      test.onTestFailed(() => console.error(`RADAD_TEST_SEED=${seed}: killed after ${kill.share} of ${turnMs} ms`))
      const [cut, next] = [`Ход ${kill.number}.`, `Дальше ${kill.number}.`]
      const pid = it.pids[kill.victim]()
      await keepSavingSettings()
      await startTurn(cut)
      await sleep(kill.share * turnMs)
      process.kill(pid, "SIGKILL")
      if (requestFor(cut)) history.push(cut)

      // Nobody tells a host to quit that has lost its window.
      if (kill.victim === "browser") await it.app.host.exited
      const old = processesOfApp()
      if (kill.victim === "agent server") expect(old).toContain(it.pids.browser())
      await (hasKeyStore ? it.app.restart() : it.restart())
      await expect.poll(() => processesOfApp().filter((id) => old.includes(id))).toEqual([])

      const chat = chatScreen(it.app.page)
      await chat.open(TITLE)
      await send(next, [{ text: `Ответ ${kill.number}.` }])
      await chat.answered(`Ответ ${kill.number}.`)
      history.push(next)
      const told = promptsIn(requestFor(next))
      expect(history.filter((prompt) => told.filter((text) => text.includes(prompt)).length !== 1)).toEqual([])

      expect(await readSettings()).toEqual(settings)
      expect(await it.bridge.getApprovalMode(it.workspace)).toMatch(/^(full|approve)$/)
      expect(it.project.text("zodezidez.jsonc")).toContain(OWN_SETTING)
      expect(it.app.pageErrors.splice(0)).toEqual([])
      await it.noteServerSecrets()
    },
  )

  test("leaves no secret readable", async () => {
    expect(placesOf(it.app, TITLE), "the search reaches the chats").toContainEqual(expect.stringContaining(".db"))
    expect(await it.quitAndFindSecrets()).toEqual([])
  })
})
