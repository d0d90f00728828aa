import "../testing/styles.ts"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import type { ActionTabsPanelProps } from "../chat/screen/panel-props.ts"
import { button } from "../testing/button.ts"
import { chatInfo, createDesktop, localWorkspace, userMessage, workspace } from "../testing/desktop.ts"
import ActionTabsPanel from "./action-tabs-panel.svelte"
import { PanelController } from "./panel/panel-controller.svelte.ts"

const project = { selectedWorkspace: workspace, selectedDirectory: workspace.directory }
const tabs = page.getByRole("tab")
const titles = () => tabs.elements().map((tab) => tab.ariaLabel)
const activeIndex = () => tabs.elements().findIndex((tab) => tab.ariaSelected === "true")

async function show(inputs: ActionTabsPanelProps = {}) {
  const chats = [chatInfo("a", { title: "Старый чат" })]
  const histories = { a: [userMessage("u", "Старый вопрос")] }
  const desktop = createDesktop({ chats, histories }, { listChats: () => chats, openExternal: () => true })
  const screen = await render(ActionTabsPanel, { open: true, ...project, ...inputs })
  screen.container.style.cssText = "width: 600px; height: 500px"
  return { desktop, set: screen.rerender }
}

test("closing the last tab makes no new one until the panel is opened again", async () => {
  const onLastTabClosed = vi.fn()
  const { set } = await show({ onLastTabClosed })
  await button("Закрыть вкладку Новая вкладка").click()
  expect(onLastTabClosed).toHaveBeenCalledOnce()
  expect(titles()).toEqual([])
  await set({ open: false })
  await set({ open: true })
  expect(titles()).toEqual(["Новая вкладка"])
})

test("a launch is served once, and the next one goes to the project's browser tab", async () => {
  const { set } = await show({ browserLaunchID: "1" })
  const name = workspace.directory.split("/").at(-1)
  expect(titles()).toEqual([name])
  await button("Новая пустая вкладка").click()
  await set({ browserLaunchID: "" })
  await set({ browserLaunchID: "1" })
  expect(activeIndex()).toBe(1)
  await set({ browserLaunchID: "2" })
  expect([titles(), activeIndex()]).toEqual([[name, "Новая вкладка"], 0])
})

test("where the shell has no views, a link opens once in the system's browser", async () => {
  const { desktop } = await show({ browserLaunchID: "1", browserUrl: "https://example.com/" })
  await expect.element(page.getByText("Встроенный браузер недоступен", { exact: false })).toBeVisible()
  await button("Новая пустая вкладка").click()
  await tabs.first().click()
  expect(desktop.calls("openExternal")).toEqual([["https://example.com/"]])
})

test("a saved chat is reported, brought forward on request, and closed with its worktree", async () => {
  const onChatTabsChanged = vi.fn()
  const session = { workspace, sessionID: "a" }
  const { set, desktop } = await show({ onChatTabsChanged })
  await button("Чат").click()
  await button("Старый чат").click()
  await button("Новая пустая вкладка").click()
  expect(desktop.calls("listChats")).toEqual([[workspace]])

  await set({ focusChatRequest: { view: "side", session, nonce: 1, highlight: false } })
  expect(activeIndex()).toBe(0)
  await set({ removedGitWorktree: { workspace, revision: 1 } })
  expect(titles()).toEqual(["Новая вкладка"])
  expect(onChatTabsChanged.mock.calls).toEqual([[[]], [[session]], [[]]])
  await expect.poll(() => desktop.calls("unsubscribeEvents")).toHaveLength(1)
})

test("a crowded strip follows new tabs and the arrow keys, and its menu keeps only one tab", async () => {
  await show()
  for (let count = 1; count < 8; count++) await button("Новая пустая вкладка").click()
  await expect.element(button("Прокрутить вкладки влево")).toBeVisible()

  tabs.last().element().focus()
  await userEvent.keyboard("{ArrowRight}")
  await expect.element(tabs.first()).toHaveFocus()
  await expect.element(button("Прокрутить вкладки влево")).not.toBeInTheDocument()
  await userEvent.keyboard("{ArrowLeft}")
  expect(activeIndex()).toBe(7)
  await userEvent.keyboard("{Home}")

  const { id } = tabs.nth(1).element()
  await tabs.nth(1).click({ button: "right" })
  await button("Закрыть все вкладки, кроме текущей").click()
  expect(tabs.elements().map((tab) => tab.id)).toEqual([id])
})

test.each([
  ["close", 0, 1],
  ["closeOthers", 1, 1],
  ["closeAll", 0, 0],
] as const)("%s waits for the user's word when a tab has unsaved edits", (action, index, left) => {
  const panel = new PanelController(() => project)
  panel.store.addFiles(workspace, "/app", { path: "src/a.ts" })
  panel.store.addEmpty()
  const ids = panel.store.tabs.map(({ id }) => id)
  panel.setDirty(ids[0]!, true)
  panel[action](ids[index]!)
  expect(panel.store.tabs).toHaveLength(2)
  expect(panel.pendingClose?.files).toEqual(["src/a.ts"])
  panel.pendingClose?.proceed()
  expect(panel.store.tabs).toHaveLength(left)
})

test("a side chat with a draft or a half-rewritten message is not closed without a word", async () => {
  await show()
  await button("Чат").click()
  await button("Старый чат").click()
  await page.getByRole("textbox", { name: "Сообщение" }).fill("Длинный вопрос")
  await button("Закрыть вкладку Старый чат").click()
  await button("Отмена").click()
  await expect.element(page.getByRole("textbox", { name: "Сообщение" })).toHaveValue("Длинный вопрос")
  await page.getByRole("textbox", { name: "Сообщение" }).clear()
  await button("Редактировать сообщение").click()
  await page.getByRole("region", { name: "Редактирование сообщения" }).getByRole("textbox").fill("Новый вопрос")
  await button("Закрыть вкладку Старый чат").click()
  await button("Продолжить без отправки").click()
  expect(titles()).toEqual([])
})

test("the next file of the tree comes with the tree as it was, and is marked in it", async () => {
  const { desktop } = await show()
  const entry = (path: string, type: "file" | "directory") => ({ name: path.split("/").at(-1)!, path, type })
  const listings: Record<string, ReturnType<typeof entry>[]> = {
    "": [entry("docs", "directory"), entry("src", "directory")],
    src: [entry("src/ui", "directory"), entry("src/a.ts", "file")],
    "src/ui": [entry("src/ui/b.ts", "file"), entry("src/ui/c.ts", "file")],
  }
  desktop.script({
    listProjectFiles: ({ path }) => listings[path ?? ""] ?? [],
    readProjectFile: () => ({ status: "unavailable", message: "Занят" }),
  })
  await button("Редактор").click()
  const row = (name: string) => page.getByRole("group", { name: "Файлы проекта" }).getByRole("button", { name })
  for (const name of ["src", "ui", "b.ts"]) await row(name).click()
  await page.getByText("Занят").click()
  await row("c.ts").click()
  expect(titles()).toEqual(["b.ts", "c.ts"])
  await expect.element(row("c.ts")).toHaveAttribute("aria-current", "true")
  expect(["docs", "src", "ui"].map((name) => row(name).element().ariaExpanded)).toEqual(["false", "true", "true"])
  await page.getByRole("tab", { name: "b.ts" }).click()
  await expect.element(row("b.ts")).toHaveAttribute("aria-current", "true")
  expect(row("c.ts").element().ariaCurrent).toBe(null)
})

test("a worktree chosen by a review tab that has closed meanwhile retargets no other", () => {
  const selectGitWorktree = vi.fn()
  const panel = new PanelController(() => ({ ...project, selectGitWorktree }))
  panel.store.addReview(workspace, "/app")
  panel.store.addReview(localWorkspace("/linked"), "/linked")
  const asker = panel.store.activeTabID
  panel.close(asker)
  panel.selectGitWorktree(asker, { workspace: localWorkspace("/main"), directory: "/main" })
  expect(panel.store.tabs).toMatchObject([{ workspace }])
  expect(selectGitWorktree).toHaveBeenCalledWith(localWorkspace("/main"))
})
