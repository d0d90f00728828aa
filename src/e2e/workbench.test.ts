// The window through its screens: from the sign-in to a project, and what is still there after a restart.
import { mkdirSync, rmSync, writeFileSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import { repository } from "@zodezidez/core/testing/git-repository"
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest"
import { callbackOf, playService } from "../main/testing/account.ts"
import { startEndpoint, submitSignInForm } from "../main/testing/endpoint.ts"
import { type App, hasAppWindow, NO_APP_WINDOW, startApp } from "./testing/app.ts"
import { chatScreen } from "./testing/chat.ts"
import { hasKeyStore, NO_KEY_STORE, startKeyStore } from "./testing/key-store.ts"
import { type ScriptedEndpoint, startSignedIn } from "./testing/signed-in.ts"
import { addProject, button, enterWindow, sidebarOf } from "./testing/window.ts"

/** Answers the address that the system browser was sent to. */
async function pressSignIn(app: App) {
  // The count before the click is the index of the address that the click will add. On a repeated
  // sign-in this keeps the helper from returning the first, spent address.
  const before = app.openedUrls().length
  await button(app, "Войти").click()
  await app.page.getByText("Завершите вход в браузере.").waitFor()
  // Resolves with the first truthy value, the address itself, and waits up to a minute for it.
  return vi.waitUntil(() => app.openedUrls()[before], 60_000)
}

it("a refused sign-in shows the service's message and can be repeated", async () => {
  const service = await playService({
    "/oauth/loopback/exchange": () => ({ token: "wanted" }),
    "/api/auth/get-session": () => ({ user: { name: "Анна", email: "anna@example.com" } }),
  })
  const app = await startApp({ env: { ZODEZIDEZ_GATEWAY_URL: service.url } })
  onTestFinished(() => app.close())

  // The test plays the browser: it takes the address the app opened and calls back with an error.
  // The second attempt needs a new press, and so gets a callback of its own.
  await fetch(callbackOf(await pressSignIn(app), { error: "Доступ закрыт" }))
  expect(await app.page.getByRole("alert").textContent()).toContain("Доступ закрыт")
  await fetch(callbackOf(await pressSignIn(app), { code: "1" }))
  await enterWindow(app)
  await button(app, /anna@example.com/).waitFor()
})

// One app goes through these steps in order, from signed out to signed out again, so a step relies
// on the state that the one before it left.
describe("a first start", () => {
  let app: App
  let endpoint: ScriptedEndpoint
  /** A file in the place of the agent server's folder keeps it from starting. */
  const obstacle = () => join(app.home, ".local/state/zodezidez")

  beforeAll(async () => {
    endpoint = await startEndpoint()
    app = await startApp()
    // The file's path depends on the app's home, which is known once the app has started. It has
    // to be there before the sign-in of the first step.
    mkdirSync(dirname(obstacle()), { recursive: true })
    writeFileSync(obstacle(), "")
  })
  afterAll(() => Promise.all([app?.close(), endpoint?.close()]))

  it("signs in and shows the release note", async () => {
    await submitSignInForm(await pressSignIn(app), { address: endpoint.url, key: endpoint.settings.key })
    const note = app.page.getByRole("dialog", { name: /Что нового/ })
    await note.getByRole("button", { name: "Отлично" }).click()
    // The note must be gone before the next step, or it would lie over the buttons that step
    // clicks.
    await note.waitFor({ state: "detached" })
  })

  it("tells why the agent server cannot start, and recovers once it can", async () => {
    const retry = button(app, "Повторить подключение")
    await retry.click()
    // Read from the button's parent, which holds the reason too. EEXIST is what making a folder
    // gives when a file has its name.
    expect(await retry.locator("..").textContent()).toContain("EEXIST")
    // With the file gone nobody clicks again: the test just waits for the button to vanish.
    rmSync(obstacle())
    await retry.waitFor({ state: "detached", timeout: 60_000 })
    await sidebarOf(app).getByText("Проектов нет").waitFor()
  })

  it("adds a project and shows its branch", async () => {
    const project = repository({ "a.txt": "a" })
    project.git("switch", "-c", "first-steps")
    await addProject(app, project.path)
    await chatScreen(app.page).composer.getByText("first-steps").waitFor()
  })

  it("goes back on Alt+Left, and toggles the palette once for each Ctrl+P", async ({ skip }) => {
    skip(!hasAppWindow, NO_APP_WINDOW)
    await button(app, "Назад").focus()
    await app.page.keyboard.press("Alt+ArrowLeft")
    // There is something to go forward to once the step back has happened, so the enabled button
    // proves it.
    await expect.poll(() => button(app, "Вперёд").isEnabled()).toBe(true)
    // The first press must open the palette and the second close it. Were one press handled twice,
    // the palette would open and close at once and the first wait would fail.
    for (const state of ["visible", "detached"] as const) {
      await app.page.keyboard.press("Control+p")
      await app.page.getByRole("dialog", { name: "Палитра команд" }).waitFor({ state })
    }
  })

  it("signs out from the user menu, which offers no top-up for one's own server", async () => {
    await button(app, /Свой сервер моделей/).click()
    // The menu has to be open before the count below, which doesn't wait and would find zero in a
    // menu not yet drawn.
    await button(app, "Настройки").waitFor()
    expect(await button(app, "Пополнить баланс").count()).toBe(0)
    await button(app, "Выйти").click()
    await button(app, "Войти").waitFor()
    expect(app.pageErrors).toEqual([])
  })
})

it("a restart keeps the sign-in, projects, chats, pins, titles and the theme", async ({ skip }) => {
  // The restarted app reads the sign-in back from a key store, so without one the test can't run.
  skip(!hasKeyStore, NO_KEY_STORE)
  const keyStore = await startKeyStore()
  onTestFinished(keyStore.stop)
  const { app, endpoint, project, close } = await startSignedIn({ env: keyStore.env, colorScheme: "light" })
  onTestFinished(close)
  // Right-clicks a row of the sidebar by its exact text. A row must be named by its present title,
  // so after the renaming the old one no longer works.
  const chooseInMenu = async (row: string, entry: string) => {
    await sidebarOf(app).getByText(row, { exact: true }).click({ button: "right" })
    await app.page.getByRole("menuitem", { name: entry }).click()
  }

  await addProject(app, project.path)
  endpoint.reply([{ text: "Здравствуйте" }])
  await chatScreen(app.page).send("Привет")
  await chatScreen(app.page).answered("Здравствуйте")
  // The new chat is listed under its first message, here "Привет", until it is renamed.
  await chooseInMenu("Привет", "Переименовать")
  await sidebarOf(app).getByRole("textbox").fill("Знакомство")
  await app.page.keyboard.press("Enter")
  await chooseInMenu("Знакомство", "Закрепить чат")
  await chooseInMenu(basename(project.path), "Закрепить проект")
  await button(app, /Свой сервер моделей/).click()
  await button(app, "Тёмная").click()

  await app.restart()
  // Looking inside the pinned region proves two things at once: the pins were kept, and the chat
  // kept its new title.
  const pinned = app.page.getByRole("region", { name: "Закреплённые" })
  await pinned.getByText(basename(project.path)).waitFor()
  await pinned.getByText("Знакомство").click()
  // One reply was scripted, and before the restart, so the answer shown now comes from the kept
  // chat.
  await chatScreen(app.page).answered("Здравствуйте")
  expect(await app.page.getByRole("dialog").count()).toBe(0)
  // The app was started with a light colour scheme, so "dark" can come only from the choice made
  // in the menu.
  expect(await app.page.locator("html").getAttribute("class")).toBe("dark")
  // The menu offers to unpin, so the chat counts as pinned in its own row as well.
  await chooseInMenu("Знакомство", "Открепить чат")
})
