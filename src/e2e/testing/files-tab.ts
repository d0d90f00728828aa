// The shown files tab of a panel in the real app: its tree and its editor.
import type { Panel } from "./panel.ts"

export function filesTabOf({ view, tab }: Panel) {
  const page = view.page()
  const tree = view.getByRole("group", { name: "Файлы проекта" })
  const row = (name: string) => tree.getByRole("button", { name, exact: true })
  const editor = view.locator(".monaco-editor[role=code]")

  return {
    tree,
    row,
    editor,
    search: view.getByPlaceholder("Поиск файлов"),
    saveButton: view.getByRole("button", { name: "Сохранить" }),

    async open(name: string) {
      await row(name).click()
      await tab(name).and(page.locator("[aria-selected=true]")).waitFor()
      await view.locator(`.monaco-editor[data-uri*="${encodeURIComponent(name)}"]`).waitFor({ state: "attached" })
    },

    /** The lines in view. The editor keeps them in the document in any order. */
    text: () =>
      editor.locator(".view-line").evaluateAll((lines: HTMLElement[]) =>
        lines
          .sort((upper, lower) => upper.offsetTop - lower.offsetTop)
          .map((line) => line.textContent.replaceAll("\u00a0", " "))
          .join("\n"),
      ),

    async append(text: string) {
      await editor.click()
      await page.keyboard.press("Control+End")
      await page.keyboard.insertText(text)
    },

    /** From the context menu of a row, or of the room under the rows. */
    async choose(item: string, name?: string) {
      const room = { x: 40, y: (await tree.boundingBox())!.height - 10 }
      await (name ? row(name).click({ button: "right" }) : tree.click({ button: "right", position: room }))
      await page.getByRole("menuitem", { name: item, exact: true }).click()
    },
  }
}
