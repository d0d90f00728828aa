// The SSH dialog and the list of remote projects in the real window, against a real sshd.
import { randomUUID } from "node:crypto"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test } from "vitest"
import { startStalledHost } from "../main/ssh/testing/scripted-host.ts"
import { hasSshd, startTestHost, type TestHost } from "../main/ssh/testing/test-host.ts"
import { seriousViolations } from "./testing/axe.ts"
import { openProject } from "./testing/chat.ts"
import { hasKeyStore, NO_KEY_STORE, startKeyStore } from "./testing/key-store.ts"
import { placesOf } from "./testing/secrets.ts"
import { closeSettings, openSettings } from "./testing/settings.ts"
import { type SignedInApp, startSignedIn } from "./testing/signed-in.ts"
import { sidebarOf } from "./testing/window.ts"

const PASSPHRASE = randomUUID()

describe.skipIf(!hasSshd)("an SSH project through its screens", () => {
  let it: SignedInApp
  let host: TestHost
  let keyStore: Awaited<ReturnType<typeof startKeyStore>> | undefined
  let remote: string

  const button = (name: string) => it.app.page.getByRole("button", { name, exact: true })
  const field = (name: string) => it.app.page.getByRole("dialog").getByLabel(name, { exact: true })
  const trustDialog = () => it.app.page.getByRole("dialog", { name: "Проверить SSH-сервер" })
  const noDialog = () => expect.poll(() => it.app.page.getByRole("dialog").count()).toBe(0)
  const signIns = () => host.log().split("Accepted").length - 1

  async function passServerStep(port: number) {
    await field("Хост").fill("127.0.0.1")
    await field("Пользователь").fill(host.username)
    await field("Порт").fill(String(port))
    await field("Порт").press("Enter")
    await field("Приватный ключ").fill(host.privateKeyPath)
  }

  beforeAll(async () => {
    remote = temporaryFolder({ "shop/a.txt": "", "notes/b.txt": "" })
    host = await startTestHost()
    keyStore = hasKeyStore ? await startKeyStore() : undefined
    it = await startSignedIn({ env: keyStore?.env ?? {} })
    const chat = await openProject(it)
    it.endpoint.reply([{ text: "Готово" }])
    await chat.send("Местный чат")
    await chat.answered("Готово")
  })
  afterEach(() => expect(it.app.pageErrors).toEqual([]))
  afterAll(async () => {
    await it?.close()
    await host?.close()
    keyStore?.stop()
  })

  test("a cancelled connect says so and stores nothing", async () => {
    const stalled = await startStalledHost()
    onTestFinished(stalled.close)
    await sidebarOf(it.app).getByRole("button", { name: "Добавить проект" }).click()
    await it.app.page.getByRole("button", { name: "Удалённый SSH-хост" }).click()
    await passServerStep(stalled.port)
    await button("Проверить доступ").click()
    await it.app.page.getByText("Проверяем доступ к SSH-серверу...").waitFor()
    await button("Отменить").click()
    await field("Путь к проекту").fill("/srv/shop")
    await button("Подключить").click()
    await it.app.page.getByText("Подключаемся к SSH-серверу...").waitFor()
    await it.app.page.keyboard.press("Escape")
    await button("Отменить").click()
    await it.app.page.getByText("SSH-операция отменена").waitFor()
    expect(await it.bridge.listSshWorkspaces()).toEqual([])
    await it.app.page.keyboard.press("Escape")
    await noDialog()
  })

  test("the dialog asks for trust once, lists folders and connects", async () => {
    const body = await openSettings(it.app, "Удалённые проекты")
    await body.getByText("Удалённые проекты ещё не подключены.").waitFor()
    await button("Подключить проект").click()
    await passServerStep(host.port)
    await field("Пароль ключа").fill(PASSPHRASE)
    expect(await seriousViolations(it.app.page)).toEqual([])
    await button("Проверить доступ").click()
    await trustDialog().getByText("Это первое подключение к серверу.").waitFor()
    await trustDialog().getByText(host.printedFingerprint, { exact: true }).waitFor()
    expect(signIns()).toBe(0)
    await button("Доверять и продолжить").click()

    for (const folder of `${remote}/notes`.split("/").filter(Boolean)) await button(folder).click()
    await button("Выше").click()
    await button("shop").click()
    await expect.poll(() => field("Путь к проекту").inputValue()).toBe(`${remote}/shop`)
    expect(await seriousViolations(it.app.page)).toEqual([])
    await button("Подключить").click()
    await noDialog()
    await body.getByText(`${host.username}@127.0.0.1:${host.port} · ${remote}/shop`).waitFor()
    await body.getByRole("img", { name: "Подключён" }).waitFor()
    expect(await seriousViolations(it.app.page)).toEqual([])
    await closeSettings(it.app)
    await sidebarOf(it.app).locator("[aria-current=page]").getByText("shop", { exact: true }).waitFor()
  })

  test("it is back after a restart with its host down, and no secret is readable", async ({ skip }) => {
    skip(!hasKeyStore, NO_KEY_STORE)
    await host.stop()
    await it.restart()
    await sidebarOf(it.app).getByText("Местный чат").waitFor()
    const body = await openSettings(it.app, "Удалённые проекты")
    await body.getByRole("img", { name: "Нет подключения" }).waitFor()
    await button("Подключиться к shop").click()
    await body.getByText("Не удалось подключиться к 127.0.0.1").waitFor()

    expect(placesOf(it.app, PASSPHRASE)).toEqual([])

    await host.start()
    await button("Подключиться к shop").click()
    await body.getByRole("img", { name: "Подключён" }).waitFor()
  })

  test("a new host key is announced as a change, and nothing signs in", async () => {
    await host.changeHostKey()
    const before = signIns()
    await openSettings(it.app, "Удалённые проекты")
    await button("Изменить SSH-подключение к shop").click()
    await button("Продолжить").click()
    await button("Проверить доступ").click()
    await trustDialog().getByText("Ключ сервера изменился. Сверьте fingerprint").waitFor()
    await it.app.page.keyboard.press("Escape")
    await trustDialog().waitFor({ state: "detached" })
    expect(signIns()).toBe(before)

    await button("Сохранить").click()
    await button("Доверять и подключить").click()
    await noDialog()
    await it.app.page.getByRole("img", { name: "Подключён" }).waitFor()
  })

  test("a removed connection is gone from the store and from the sidebar", async () => {
    await button("Удалить SSH-подключение к shop").click()
    await button("Удалить подключение").click()
    await it.app.page.getByText("Удалённые проекты ещё не подключены.").waitFor()
    expect(await it.bridge.listSshWorkspaces()).toEqual([])
    await closeSettings(it.app)
    await sidebarOf(it.app).getByText("Местный чат").waitFor()
    await expect.poll(() => sidebarOf(it.app).getByText("shop", { exact: true }).count()).toBe(0)
  })
})
