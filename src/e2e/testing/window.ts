// The signed-in window as a user works it: the release note, the sidebar, the palette.
import { basename } from "node:path"
import type { App } from "./app.ts"

export const sidebarOf = (app: App) => app.page.getByRole("complementary", { name: "Проекты и чаты" })

/** Waits for the main window, and dismisses the release note, which covers it at the first start in a home. */
export async function enterWindow({ page }: App) {
  await page.locator(".app-shell").waitFor()
  const seen = await page.evaluate(() =>
    JSON.parse(localStorage.getItem("velto.release-notes.seen-version.v1") ?? '""'),
  )
  if (seen) return
  await page.getByRole("button", { name: "Отлично" }).click()
  await page.getByRole("dialog").waitFor({ state: "detached" })
}

/** Adds a folder through "Добавить проект", and waits until it is the selected project. */
export async function addProject(app: App, directory: string) {
  await enterWindow(app)
  app.answerPicker(directory)
  await sidebarOf(app).getByRole("button", { name: "Добавить проект" }).click()
  await app.page.getByRole("button", { name: "Локальный проект" }).click()
  const name = sidebarOf(app).getByRole("button", { name: basename(directory), exact: true })
  await name.and(app.page.locator("[aria-current=page]")).waitFor()
  await app.page.getByRole("dialog").waitFor({ state: "detached" })
}

/** Runs a command of the palette, such as "Открыть настройки". */
export async function runCommand({ page }: App, label: string) {
  await page.keyboard.press("Control+p")
  await page.getByRole("option", { name: label }).click()
  await page.getByRole("dialog", { name: "Палитра команд" }).waitFor({ state: "detached" })
}

/** A button anywhere in the window, by its whole name. */
export const button = (app: App, name: string | RegExp) => app.page.getByRole("button", { name, exact: true })
