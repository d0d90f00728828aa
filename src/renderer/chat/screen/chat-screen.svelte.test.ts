/*
 * Renders the chat screen in a browser over a simulated desktop and drives it as a user would, by
 * typing, pressing keys and clicking. Each test starts from one chat without messages, then looks
 * at the page, at the controller's state or at the calls that reached the desktop. A test can hold
 * back a desktop answer to observe the screen while it waits.
 */
import "../../testing/styles.ts"
import { expect, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import { shownToasts, startApp } from "../../testing/app.ts"
import { chatInfo, createDesktop, localWorkspace, permissionRequest, workspace } from "../../testing/desktop.ts"
import ChatScreen from "./chat-screen.svelte"

/**
 * A test that needs its own answers or a held call passes its desktop in, since the app starts
 * against it before the screen renders.
 */
async function showEmptyChat(desktop = createDesktop({ chats: [chatInfo("a")] })) {
  const chat = await startApp(desktop, { open: "a" })
  return { desktop, chat, screen: await render(ChatScreen, { chat }) }
}

const input = page.getByRole("textbox", { name: "Сообщение" })
const logo = page.getByRole("img", { name: "Velto" })

test("the first prompt replaces the logo by the transcript, and the caret stays in the composer", async () => {
  await showEmptyChat()
  await expect.element(logo).toBeVisible()
  await input.fill("Привет")
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByRole("log").getByText("Привет")).toBeVisible()
  await expect.element(logo).not.toBeInTheDocument()
  await expect.element(input).toHaveFocus()
})

test("a prompt waits for the approval mode, which is not named before it is known, and may be stopped", async () => {
  const desktop = createDesktop({ chats: [chatInfo("a")] }, { getApprovalMode: () => "full" })
  // Must come before the app starts, so that the mode is still unknown when the prompts are
  // entered.
  const release = desktop.hold("getApprovalMode")
  await showEmptyChat(desktop)
  const mode = page.getByRole("button", { name: /^Режим подтверждений/ })
  const stop = page.getByRole("button", { name: "Остановить выполнение" })
  await input.fill("Не надо")
  await userEvent.keyboard("{Enter}")
  await stop.click()
  await expect.element(stop).not.toBeInTheDocument()
  await input.fill("Привет")
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByRole("log").getByText("Привет")).toBeVisible()
  await expect.element(mode).toHaveTextContent("Загружаем режим...")
  // The transcript already shows the second prompt, yet nothing may have been sent while the mode
  // is held back.
  expect(desktop.calls("sendPrompt")).toEqual([])
  release()
  await expect.element(mode).toHaveTextContent("Полный доступ")
  // The expected list has a single call, so this also proves that the stopped first prompt was not
  // sent late, once the mode arrived.
  await expect.poll(() => desktop.calls("sendPrompt")).toMatchObject([[{ prompt: "Привет" }]])
})

test("a new chat keeps the draft; only its documents stay behind in their project", async () => {
  const { chat } = await showEmptyChat()
  await input.fill("Черновик")
  chat.stagedDocuments = [{ name: "plan.pdf", path: "documents/plan.pdf" }]
  chat.newChat()
  // Shows that a new chat alone keeps the document; it is the change of project below that drops
  // it.
  await expect.element(page.getByRole("button", { name: "Убрать plan.pdf" })).toBeVisible()

  await chat.selectProject(localWorkspace("/blog"))
  await expect.poll(shownToasts).toEqual(["Документы остались в прежнем проекте. Прикрепите их заново."])
  expect(chat.stagedDocuments).toEqual([])
  await expect.element(input).toHaveValue("Черновик")
})

test("a chat without messages shows a permission that waits", async () => {
  const { desktop } = await showEmptyChat()
  desktop.agent("a").askPermission(permissionRequest("p", "a"))
  await expect.element(page.getByRole("button", { name: "Отклонить" })).toBeVisible()
})

test("only a request for the main view's own chat focuses its composer", async () => {
  const { screen } = await showEmptyChat()
  const request = (view: "main" | "side", sessionID: string, nonce: number) =>
    screen.rerender({ focusChatRequest: { view, session: { workspace, sessionID }, nonce, highlight: false } })

  // Each request fails on one condition only: the first names the right chat but the side panel,
  // the second the main view but another chat.
  for (const [view, sessionID, nonce] of [
    ["side", "a", 1],
    ["main", "b", 2],
  ] as const) {
    await request(view, sessionID, nonce)
    // A plain `expect` does not retry, so a frame passes first to give a wrong focus the time to
    // happen.
    await new Promise(requestAnimationFrame)
    expect(document.activeElement).toBe(document.body)
  }
  await request("main", "a", 3)
  await expect.element(input).toHaveFocus()
})
