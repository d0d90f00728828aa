// The appearance, notification and account sections in the real window, and what is left of them after a restart.
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test } from "vitest"
import type { UsageDailyRequest } from "../bridge/records/account.ts"
import { callbackOf, playService } from "../main/testing/account.ts"
import { hasAppWindow, NO_APP_WINDOW, startApp } from "./testing/app.ts"
import { seriousViolations } from "./testing/axe.ts"
import { openProject } from "./testing/chat.ts"
import { hasKeyStore, NO_KEY_STORE, startKeyStore } from "./testing/key-store.ts"
import { closeSettings, openSettings } from "./testing/settings.ts"
import { beginSignIn, gate, type SignedInApp, startSignedIn } from "./testing/signed-in.ts"
import { button } from "./testing/window.ts"

describe("with the user's own model service", () => {
  let it: SignedInApp
  beforeAll(async () => {
    it = await startSignedIn({ colorScheme: "light" })
  })
  afterEach(() => expect(it.app.pageErrors).toEqual([]))
  afterAll(() => it?.close())

  const look = () =>
    it.app.page.evaluate(() => {
      const { classList, style } = document.documentElement
      const [accent, ground, contrast] = ["accent", "code-background", "code-contrast"].map((name) =>
        style.getPropertyValue(`--velto-${name}`),
      )
      return { dark: classList.contains("dark"), accent, ground, contrast }
    })
  const chosenLook = { dark: true, accent: "#AB12CD", ground: "#282A36", contrast: "70" }

  async function chooseCodeTheme(name: string) {
    await button(it.app, /^Тема подсветки/).click()
    await it.app.page.getByRole("dialog", { name: "Темы подсветки" }).getByRole("button", { name }).click()
    await it.app.page.getByRole("dialog").waitFor({ state: "detached" })
  }

  test("deleting all data needs the word, and keeps the running chat and the project's files", async () => {
    const chat = await openProject(it)
    const held = gate()
    it.endpoint.reply([{ text: "Готово" }])
    await chat.send("Завершённый")
    await chat.answered("Готово")
    await chat.newChat()
    it.endpoint.reply([{ text: "Иду" }, held, { text: " дальше" }])
    await chat.send("Идущий")
    await chat.log.getByText("Иду", { exact: true }).waitFor()

    const body = await openSettings(it.app, "Аккаунт и данные")
    expect(await button(it.app, "Пополнить").count()).toBe(0)
    await button(it.app, "Удалить все данные").click()
    const dialog = chat.page.getByRole("dialog")
    await dialog.getByRole("textbox").fill("удалить")
    await dialog.getByText("Введите УДАЛИТЬ заглавными буквами.").waitFor()
    expect(await chat.button("Удалить все данные", dialog).isDisabled()).toBe(true)
    await dialog.getByRole("textbox").fill(" УДАЛИТЬ ")
    await chat.button("Удалить все данные", dialog).click()
    await body.getByText("Удалено чатов: 1. Неудалённые чаты: 1.").waitFor()

    expect(await it.bridge.listChats(it.workspace)).toHaveLength(1)
    expect(it.project.text("README.md")).toBe("# Проект\n")
    await closeSettings(it.app)
    held.open()
    await chat.answered("Иду дальше")
  })

  test("theme and code colours apply at once, and an exported theme imports to the same values", async () => {
    const body = await openSettings(it.app, "Оформление")
    expect(await seriousViolations(it.app.page, ["[data-code-sample]"])).toEqual([])
    await body.getByText("Тёмная", { exact: true }).click()
    await chooseCodeTheme("Dracula")
    await body.getByLabel("Цвет акцента").fill("#ab12cd")
    await body.getByRole("slider", { name: "Контраст" }).fill("70")
    expect(await look()).toEqual(chosenLook)
    expect(await seriousViolations(it.app.page, ["[data-code-sample]"])).toEqual([])

    await button(it.app, "Копировать тему").click()
    await button(it.app, "Скопировано").waitFor()
    await chooseCodeTheme("Ayu")
    expect(await look()).not.toEqual(chosenLook)
    await button(it.app, "Импорт").click()
    await it.app.page.getByRole("textbox", { name: "Строка темы Velto" }).press("ControlOrMeta+v")
    await button(it.app, "Импортировать тему").click()
    expect(await look()).toEqual(chosenLook)
  })

  test("the look and the volume survive a restart", async ({ skip }) => {
    skip(!hasAppWindow, NO_APP_WINDOW)
    const body = await openSettings(it.app, "Уведомления")
    await body.getByRole("slider", { name: "Громкость" }).fill("0.57")
    await body.getByText("57%").waitFor()
    await it.app.page.evaluate(() => {
      HTMLMediaElement.prototype.play = async function () {
        document.body.dataset.playedAt = String(this.volume)
      }
    })
    await button(it.app, "Проверить").click()
    expect(await it.app.page.locator("body").getAttribute("data-played-at")).toBe("0.57")
    await body.getByText("Проигрывать события").click()
    expect(await button(it.app, "Проверить").isDisabled()).toBe(true)
    expect(await seriousViolations(it.app.page)).toEqual([])

    await it.restart()
    const reopened = await openSettings(it.app, "Уведомления")
    await reopened.getByText("57%").waitFor()
    expect(await reopened.getByRole("checkbox", { name: "Звук уведомлений" }).isChecked()).toBe(false)
    expect(await look()).toEqual(chosenLook)
  })
})

function usageReport({ from, to, timezone }: UsageDailyRequest) {
  const tokens = { input: 1500, output: 0, reasoning: 0, cacheRead: 0, cacheWrite: 0, total: 1500 }
  const totals = { requests: 3, tokens, cost: 12.5 }
  const generatedAt = new Date().toISOString()
  return { from, to, timezone, currency: "RUB", days: [{ date: to, ...totals }], totals, generatedAt }
}

test("the account shows a year of usage, and the saved copy while the service is down", async ({ skip }) => {
  skip(!hasKeyStore, NO_KEY_STORE)
  const service = await playService({
    "/oauth/loopback/exchange": () => ({ token: "wanted" }),
    "/api/auth/get-session": () => ({ user: { name: "Анна", email: "anna@example.com" } }),
    "/user/usage/daily": () => 503,
  })
  const keyStore = await startKeyStore()
  onTestFinished(() => void keyStore.stop())
  const supportUrl = "https://support.example.com/chat"
  const app = await startApp({
    env: { ...keyStore.env, ZODEZIDEZ_GATEWAY_URL: service.url, ZODEZIDEZ_SUPPORT_URL: supportUrl },
  })
  onTestFinished(() => app.close())
  await fetch(callbackOf(await beginSignIn(app), { code: "1" }))

  const body = await openSettings(app, "Аккаунт и данные")
  await body.getByText("Не удалось загрузить статистику использования (503)").waitFor()
  service.routes["/user/usage/daily"] = (_, { req }) => {
    const { from = "", to = "", timezone = "" } = Object.fromEntries(new URL(req.url!, service.url).searchParams)
    return usageReport({ from, to, timezone })
  }
  await body.getByRole("button", { name: "Повторить" }).click()
  const days = body.getByRole("button", { name: /^Использование за/ })
  await days.last().hover()
  expect(await days.count()).toBe(364)
  expect(await app.page.getByRole("tooltip").innerText()).toMatch(/Токены\s+1\s500\s+Запросы\s+3\s+Расход\s+12,50\s₽/)
  expect(await seriousViolations(app.page)).toEqual([])

  service.routes["/user/usage/daily"] = () => 503
  await openSettings(app, "Оформление")
  await openSettings(app, "Аккаунт и данные")
  await body.getByText("Показана последняя сохранённая версия статистики.").waitFor()
  expect(await days.count()).toBe(364)

  await button(app, "Пополнить").click()
  await button(app, "Поддержка в Telegram").click()
  await expect.poll(app.openedUrls).toEqual(expect.arrayContaining([`${service.url}/pricing`, supportUrl]))
  await button(app, "Выйти").click()
  await button(app, "Войти").waitFor()
  expect(app.pageErrors).toEqual([])
})
