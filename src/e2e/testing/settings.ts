// The settings screen as a user works it.
import type { App } from "./app.ts"
import { enterWindow, runCommand } from "./window.ts"

const sectionList = ({ page }: App) => page.getByRole("navigation", { name: "Разделы настроек" })

/** The list's entry of a section, by its label, such as "Выполнение". */
export const sectionEntry = (app: App, label: string) =>
  sectionList(app)
    .getByRole("button")
    .filter({ has: app.page.getByText(label, { exact: true }) })

/** Opens the settings if they are closed, chooses a section, and answers its body. */
export async function openSettings(app: App, label: string) {
  if (!(await sectionList(app).isVisible())) {
    await enterWindow(app)
    await runCommand(app, "Открыть настройки")
  }
  await sectionEntry(app, label).click()
  await sectionEntry(app, label).and(app.page.locator("[aria-pressed=true]")).waitFor()
  return app.page.getByRole("main", { name: "Настройки" })
}

export async function closeSettings(app: App) {
  await app.page.getByRole("button", { name: "К чату" }).click()
  await sectionList(app).waitFor({ state: "detached" })
}
