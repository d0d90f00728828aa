// The execution and Git sections in the real window: a change is looked for in its file, and in what the model is told.
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { writeFiles } from "@zodezidez/core/testing/git-repository"
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest"
import { parseSettings } from "../main/config-files/config-file.ts"
import { scriptedGh } from "../main/git/testing/scripted-gh.ts"
import { seriousViolations } from "./testing/axe.ts"
import { type ChatScreen, openProject } from "./testing/chat.ts"
import { closeSettings, openSettings, sectionEntry } from "./testing/settings.ts"
import { gate, type SignedInApp, startSignedIn } from "./testing/signed-in.ts"

const CONFIG = ".config/zodezidez/zodezidez.jsonc"
const COMMENTED = '{\n  // моя настройка\n  "username": "anna",\n  "permission": { "bash": "allow" }\n}\n'

let it: SignedInApp
let chat: ChatScreen
let gh: ReturnType<typeof scriptedGh>

const button = (name: string) => chat.button(name)
const configText = () => readFileSync(join(it.app.home, CONFIG), "utf8")

beforeAll(async () => {
  const files = { [CONFIG]: COMMENTED, ".ssh/work.pub": "ssh-ed25519 AAAAC3Nz anna@laptop\n" }
  it = await startSignedIn({ prepare: ({ home }) => writeFiles(home, files) })
  gh = scriptedGh({ api: 'cat "$0.login"' }, it.app.machine.desktop.folder)
  chat = await openProject(it)
})
afterEach(() => expect(it.app.pageErrors).toEqual([]))
afterAll(() => it?.close())

describe("execution", () => {
  const lines = () => chat.page.getByRole("spinbutton", { name: "Строк в выводе инструмента" })

  test("a saved limit is in the file, stops the running chat, and cuts the next output", async () => {
    it.endpoint.reply([{ text: "Начинаю" }, gate()])
    await chat.send("Долгая задача")
    await chat.log.getByText("Начинаю").waitFor()

    await openSettings(it.app, "Выполнение")
    expect(await lines().inputValue()).toBe("2000")
    writeFiles(it.app.home, { [CONFIG]: COMMENTED.replace("{", '{\n  "subagent_depth": 3,') })
    await lines().fill("5")
    await button("Сохранить").click()
    await chat.page.getByText("Настройки выполнения сохранены").waitFor()
    expect(configText()).toContain('// моя настройка\n  "username": "anna",')
    expect(parseSettings(configText()).config).toMatchObject({
      permission: { bash: "allow" },
      subagent_depth: 3,
      tool_output: { max_lines: 5 },
    })
    await closeSettings(it.app)
    await chat.stopButton.waitFor({ state: "detached" })

    it.endpoint.reply([{ tool: "bash", input: { command: "seq 1 100", description: "Счёт" } }])
    it.endpoint.reply([{ text: "Посчитал" }])
    await chat.send("Считай")
    await chat.answered("Посчитал")
    const told = it.endpoint.requests.at(-1)?.body.messages as { content: string }[]
    expect(told.at(-1)?.content).toMatch(/^\.\.\.output truncated\.\.\./)
  })

  test("an empty field is refused and changes nothing, and leaving then asks", async () => {
    const before = configText()
    const body = await openSettings(it.app, "Выполнение")
    await lines().fill("")
    await button("Сохранить").click()
    await body.getByText("Лимит строк вывода должен быть положительным целым числом").waitFor()
    expect(configText()).toBe(before)
    expect(await seriousViolations(chat.page)).toEqual([])

    await sectionEntry(it.app, "Git").click()
    await button("Отмена").click()
    expect(await lines().inputValue()).toBe("")
    await chat.page.getByRole("dialog").waitFor({ state: "detached" })
    await sectionEntry(it.app, "Git").click()
    await button("Отменить изменения").click()
    await body.getByRole("heading", { name: "Git", exact: true }).waitFor()
    await openSettings(it.app, "Выполнение")
    expect(await lines().inputValue()).toBe("5")
  })
})

describe("Git", () => {
  test("connects a shorthand, refuses a password, and disconnects", async () => {
    const body = await openSettings(it.app, "Git")
    const address = body.getByRole("textbox", { name: "Адрес репозитория" })
    const origin = () => it.project.git("remote", "get-url", "origin").trim()
    await address.fill("owner/repo")
    await button("Подключить Git").click()
    await body.getByText("origin подключён").waitFor()
    expect([origin(), await address.inputValue()]).toEqual(Array(2).fill("https://github.com/owner/repo.git"))

    await address.fill("https://anna:secret@example.com/a.git")
    await address.press("Enter")
    await body.getByText("Укажите HTTPS-, SSH-адрес или GitHub в формате owner/repo").waitFor()
    expect(origin()).toBe("https://github.com/owner/repo.git")
    expect(await seriousViolations(chat.page)).toEqual([])

    await button("Отключить").click()
    await chat.button("Отключить", chat.page.getByRole("dialog")).click()
    await button("Подключить Git").waitFor()
    expect([it.project.git("remote").trim(), await address.inputValue()]).toEqual(["", ""])
  })

  test("the sign-in shows the client's code, and cancelling ends the client", async () => {
    const body = await openSettings(it.app, "Git")
    await button("Войти через GitHub").click()
    await body.getByText("Одноразовый код: ABCD-1234").waitFor()
    const { pid } = gh.calls("auth")[0]!
    expect(process.kill(pid, 0)).toBe(true)
    await button("Отменить").click()
    await expect.poll(() => Promise.try(() => process.kill(pid, 0)).catch(() => false)).toBe(false)
  })

  test("a finished sign-in is found by the refresh, and a key can then be added", async () => {
    await button("Войти через GitHub").click()
    await chat.page.getByText("Одноразовый код").waitFor()
    writeFiles(gh.folder, { "gh.login": "anna\n" })
    await button("Обновить доступ Git").click()
    await chat.page.getByText("GitHub подключён: anna").waitFor()
    await button("Добавить в GitHub").click()
    await chat.page.getByText("Публичный ключ добавлен в GitHub").waitFor()
    expect(gh.calls("ssh-key")[0]?.args).toMatch(/work\.pub --title Zodez Idez · work\.pub$/)
  })
})
