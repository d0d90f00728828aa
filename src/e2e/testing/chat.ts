// The chat screen of the real app, driven as a user would: by roles and visible texts.
import type { Locator, Page } from "playwright"
import type { SignedInApp } from "./signed-in.ts"
import { addProject } from "./window.ts"

export type ChatScreen = ReturnType<typeof chatScreen>

/** Gets past the release note and adds the test's project. It ends on a new chat that can be sent. */
export async function openProject(it: SignedInApp): Promise<ChatScreen> {
  const chat = chatScreen(it.app.page)
  await addProject(it.app, it.project.path)
  await chat.composer.getByText("test-model").waitFor({ state: "attached" })
  return chat
}

export function chatScreen(page: Page) {
  const log = page.getByRole("log", { name: "Сообщения чата" }).first()
  const composer = page.locator("[data-chat-composer]")
  const input = composer.getByRole("textbox")
  const scroller = log.locator("[data-chat-scroller]")
  const stopButton = composer.getByRole("button", { name: "Остановить выполнение" })
  const button = (name: string | RegExp, within: Page | Locator = page) =>
    within.getByRole("button", { name, exact: true })

  return {
    page,
    log,
    composer,
    input,
    scroller,
    stopButton,
    button,
    prompts: log.locator("[data-user-message-surface]"),
    answers: log.locator("[data-assistant-message]"),

    /** During a run this queues the prompt. */
    async send(text: string) {
      await input.fill(text)
      await input.press("Enter")
    },

    /** Waits until an answer shows `text` and its run has settled. */
    async answered(text: string | RegExp) {
      await log.locator("[data-assistant-message]").getByText(text).last().waitFor()
      await log.locator("[data-chat-pending-indicator]").waitFor({ state: "detached" })
    },

    async newChat() {
      await button("Новый чат").first().click()
      await log.waitFor({ state: "detached" })
    },

    /** By its title in the sidebar. */
    async open(title: string) {
      await page
        .getByRole("complementary", { name: "Проекты и чаты" })
        .getByText(title, { exact: true })
        .first()
        .click()
      await log.locator("[data-chat-title]").getByText(title).waitFor()
    },

    distanceFromEnd: () => scroller.evaluate((list) => list.scrollHeight - list.clientHeight - list.scrollTop),
  }
}
