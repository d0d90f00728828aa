// A side chat beside the main one, in the real window over the real agent server. The model is scripted.
import { afterAll, beforeAll, expect, test } from "vitest"
import type { ModelRequest } from "../main/testing/endpoint.ts"
import { type ChatScreen, openProject } from "./testing/chat.ts"
import { openPanel } from "./testing/panel.ts"
import { gate, type SignedInApp, startSignedIn } from "./testing/signed-in.ts"

let it: SignedInApp
let main: ChatScreen

beforeAll(async () => {
  it = await startSignedIn()
  main = await openProject(it)
})
afterAll(() => it?.close())

/**
 * Two chats ask the model at the same time and in no fixed order, so each reply is tied to a word
 * in the request's messages instead of to its turn in the queue.
 */
const asks = (word: string) => ({ matches: ({ body }: ModelRequest) => JSON.stringify(body.messages).includes(word) })

test("runs at once with the main chat without mixing, takes its first prompt as title and opens again", async () => {
  // One gate stops both replies halfway, so both chats are certain to be running when their first
  // halves are awaited.
  const held = gate()
  it.endpoint.reply([{ text: "Главный начал" }, held, { text: " и закончил" }], asks("Главная задача"))
  it.endpoint.reply([{ text: "Боковой начал" }, held, { text: " и завершил" }], asks("Боковой"))
  const panel = await openPanel(it.app)
  const picker = it.app.page.getByRole("dialog", { name: "Выбор чата" })
  const side = panel.view.getByRole("log")
  const sideInput = panel.view.getByRole("textbox", { name: "Сообщение" })

  await panel.launch("Чат")
  await picker.getByText("Сохранённых чатов нет").waitFor()
  await main.button("Новый чат", picker).click()
  await main.send("Главная задача")
  await sideInput.fill("Боковой   вопрос\nо кэше")
  await sideInput.press("Enter")
  await main.log.getByText("Главный начал").waitFor()
  await side.getByText("Боковой начал").waitFor()

  held.open()
  await main.answered("Главный начал и закончил")
  await side.getByText("Боковой начал и завершил").waitFor()
  expect(await main.log.innerText()).not.toContain("Боковой")
  // The stem covers both the main chat's prompt and its answer, which have different endings.
  expect(await side.innerText()).not.toContain("Главн")

  // The three spaces and the line break of the prompt each become a single space in the title.
  const title = "Боковой вопрос о кэше"
  await panel.launch("Чат")
  await main.button(title, picker).click()
  await panel.tab(title).and(it.app.page.locator("[aria-selected=true]")).waitFor()
  // Picking a chat that is already open selects its tab, and the new tab remains beside it.
  expect(await panel.tabs.allInnerTexts()).toEqual([title, "Новая вкладка"])

  await panel.close(title)
  await panel.launch("Чат")
  await main.button(title, picker).click()
  await side.getByText("Боковой начал и завершил").waitFor()
  // The next prompt does not contain these words, so the reply matches only if the reopened chat
  // sends its earlier messages along.
  it.endpoint.reply([{ text: "Продолжаю" }], asks("о кэше"))
  await sideInput.fill("Дальше")
  await sideInput.press("Enter")
  await side.getByText("Продолжаю").waitFor()
  // This time the chat was closed, so it takes the place of the empty tab.
  expect(await panel.tabs.allInnerTexts()).toEqual([title])
  expect(it.app.pageErrors).toEqual([])
})
