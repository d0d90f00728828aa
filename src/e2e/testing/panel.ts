// The panels beside and below the chat in the real app: opening them, and opening and closing their tabs.
import type { App } from "./app.ts"

export type Panel = Awaited<ReturnType<typeof openPanel>>

type Tile = "Браузер" | "Терминал" | "Редактор" | "Diff" | "Чат"

const toggles = { side: "Показать правую панель", bottom: "Показать нижнюю панель" }

/** Shows the panel unless it is shown. The side panel starts with an empty tab, the bottom one with a terminal. */
export async function openPanel({ page }: App, placement: "side" | "bottom" = "side") {
  const root = page.locator(`aside.${placement}[aria-label="Панель действий"]`)
  const view = root.locator("[role=tabpanel]:not([inert])")
  const tabs = root.getByRole("tab")
  const tab = (name: string) => root.getByRole("tab", { name, exact: true })

  const toggle = page.getByRole("button", { name: toggles[placement] })
  if (await toggle.isVisible()) await toggle.click()
  await tabs.first().waitFor()

  return {
    root,
    /** The view of the active tab. */
    view,
    tabs,
    tab,

    /** Presses a tile of the launcher, in a new tab unless the active one is empty. "Чат" only opens its list. */
    async launch(tile: Tile) {
      const isEmpty = await tab("Новая вкладка").and(page.locator("[aria-selected=true]")).isVisible()
      if (!isEmpty) await root.getByRole("button", { name: "Новая пустая вкладка" }).click()
      await view.getByRole("button", { name: tile, exact: true }).click()
    },

    /** The last tab of that name. */
    close: (name: string) =>
      root
        .getByRole("button", { name: `Закрыть вкладку ${name}`, exact: true })
        .last()
        .click(),
  }
}
