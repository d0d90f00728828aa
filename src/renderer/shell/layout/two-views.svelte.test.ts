// What two views of the window show of one chat or project is one thing: changed in one, it is changed in the other.
import { expect, test } from "vitest"
import { type Locator, page, userEvent } from "vitest/browser"
import type { ApprovalMode } from "../../../bridge/records/chat.ts"
import { answered } from "../../testing/app.ts"
import { button } from "../../testing/button.ts"
import { assistantMessage, chatInfo, permissionRequest, userMessage, workspace } from "../../testing/desktop.ts"
import type { DesktopScript } from "../../testing/scripted-desktop.ts"
import { chatRow, openWindow } from "../../testing/window.ts"

/**
 * The number runs through ids and texts, so a test can tell by the text which turn is on show:
 * chat a starts with 1 and 2, chat b with 3.
 */
const turn = (n: number) => [userMessage(`u${n}`, `Вопрос ${n}`), assistantMessage(`a${n}`, `Ответ ${n}`)]
const panel = page.getByRole("complementary", { name: "Панель действий" })
/**
 * Reads the labels at once, without waiting. After a change it has to be polled.
 */
const tabs = () =>
  panel
    .getByRole("tab")
    .elements()
    .map((tab) => tab.ariaLabel)
/**
 * While a sent message is edited a view has several such boxes. This takes the first in document
 * order, which is then the edited one, not the one below the transcript.
 */
const input = (view: Locator | typeof page) => view.getByRole("textbox", { name: "Сообщение" }).first()

async function open(script: DesktopScript = {}) {
  // `listChats` reads `host.chats` at each call, so a test can change that list later and push an
  // event to have it read again. The script is spread last and can replace this.
  const desktop = await openWindow(
    { chats: [chatInfo("a"), chatInfo("b")], histories: { a: [...turn(1), ...turn(2)], b: turn(3) } },
    { listChats: () => desktop.host.chats, ...script },
  )
  const sent = () => desktop.calls("sendPrompt").map(([{ prompt }]) => prompt)
  return { ...desktop, sent }
}

async function openBeside(title: string) {
  // Without tabs the panel is taken to be closed, and opening it offers the choice of what to
  // show. Otherwise a new empty tab offers it. The chat must not be the one in the main view,
  // since that one gets no second place.
  if (tabs().length === 0) await button("Показать правую панель").click()
  else await button("Новая пустая вкладка").click()
  await panel.getByRole("button", { name: "Чат", exact: true }).click()
  await page.getByRole("dialog", { name: "Выбор чата" }).getByRole("button", { name: title }).click()
  await expect.element(panel.getByRole("tab", { name: title })).toBeVisible()
}

async function removeChat(title: string) {
  await chatRow(title).click({ button: "right" })
  await page.getByRole("menuitem", { name: "Удалить чат" }).click()
  // The confirming button has the same name as the menu item, hence the search within the dialog.
  await page.getByRole("dialog").getByRole("button", { name: "Удалить чат" }).click()
}

/** Types once nothing has the focus, and answers what has it then. */
async function typed(text: string) {
  // A button may go some time after its click. Keys sent before that would still reach it, and the
  // answer would say nothing about where stray keys go. An answer of `body` means that no message
  // took them.
  await expect.poll(() => document.activeElement).toBe(document.body)
  await userEvent.keyboard(text)
  return document.activeElement
}

async function send(view: Locator | typeof page, text: string) {
  await input(view).fill(text)
  await userEvent.keyboard("{Enter}")
}

test("a turn that was taken back in the main chat is gone beside it too", async () => {
  await open()
  await chatRow("Чат a").click()
  await button("Откатить последнее действие").click()
  await button("Откатить действие").click()
  // Chat b has to take the main view first, or chat a could not be opened in a tab.
  await chatRow("Чат b").click()
  await openBeside("Чат a")
  // This wait comes first because the two checks below look just once, and would also pass on a
  // panel that has not loaded its history yet.
  await expect.element(panel.getByText("Ответ 1")).toBeVisible()
  expect(panel.getByText("Вопрос 2").query()).toBeNull()
  expect(panel.getByRole("button", { name: "Откатить последнее действие" }).query()).toBeNull()
})

test("a chat has one queue, which the view that shows the chat sends on, once", async () => {
  const { agent, sent } = await open()
  await chatRow("Чат a").click()
  await send(page, "Начни")
  // The first prompt is still being worked on, so this one waits in the queue until the agent
  // finishes.
  await send(page, "удали старые файлы")
  await chatRow("Чат b").click()
  await openBeside("Чат a")
  await expect
    .element(panel.getByRole("button", { name: /^В очереди/ }))
    .toHaveTextContent("В очереди удали старые файлы")
  agent("a").finish()
  await expect.poll(sent).toEqual(["Начни", "удали старые файлы"])

  // Queued behind the second prompt, which is running by now. The queue must outlive the tab that
  // is closed next, and turn up in the main view.
  await send(panel, "потом")
  await button("Закрыть вкладку Чат a").click()
  await chatRow("Чат a").click()
  await expect.element(button(/^В очереди/)).toHaveTextContent("В очереди потом")
  agent("a").finish()
  await expect.poll(sent).toEqual(["Начни", "удали старые файлы", "потом"])
  // Finishes with an empty queue. A view that sent the queue on a second time would show up as a
  // fourth prompt, and as the count is read once, pending answers are let in before it.
  agent("a").finish()
  await answered()
  expect(sent()).toHaveLength(3)
})

test("the approval mode is the project's, also while an agent works there", async () => {
  // Stands for the stored mode: the app reads and writes it through the two functions below, and
  // the test can change it behind the app's back.
  let mode: ApprovalMode = "ask"
  const { push } = await open({
    getApprovalMode: () => mode,
    setApprovalMode({ mode: requested }) {
      mode = requested
      return { requested, mode: requested }
    },
  })
  // Matches the buttons of both views: the first is the main chat's, the last the panel's. Chat a
  // is working and its button is disabled, so the mode is changed from the idle chat b and must
  // appear on both.
  const triggers = button(/^Режим подтверждений/)
  const shown = () => triggers.elements().map((each) => each.ariaLabel?.replace("Режим подтверждений: ", ""))
  await chatRow("Чат a").click()
  await openBeside("Чат b")
  await send(page, "Начни")
  await expect.element(triggers.first()).toBeDisabled()
  await triggers.last().click()
  await button(/^Полный доступ/).click()
  await expect.poll(shown).toEqual(["Полный доступ", "Полный доступ"])
  await expect.element(triggers.first()).toBeDisabled()

  mode = "ask"
  push({ type: "approval-mode-changed", workspace })
  await expect.poll(shown).toEqual(["Спрашивать", "Спрашивать"])
})

test("what is typed after a button has gone joins the message of its chat, but not while another tab starts", async () => {
  const { agent } = await open()
  await chatRow("Чат a").click()
  await openBeside("Чат b")
  const views = [page.getByRole("main"), panel]
  for (const [index, id] of ["a", "b"].entries()) {
    const view = views[index]!
    await input(view).fill("Черновик")
    // Declining makes the request's buttons go, which leaves the focus on the body. The space and
    // x must then land behind the draft of the same view, although the other view has a message
    // too.
    agent(id).askPermission(permissionRequest("p", id))
    await view.getByRole("button", { name: "Отклонить" }).click()
    await expect.poll(() => document.activeElement).toBe(document.body)
    await userEvent.keyboard(" x")
    await expect.element(input(view)).toHaveValue("Черновик x")
  }

  const message = input(views[0]!)
  agent("a").askPermission(permissionRequest("q", "a"))
  await button("Отклонить").click()
  await expect.poll(() => document.activeElement).toBe(document.body)
  await userEvent.keyboard("x")
  await expect.element(message).toHaveValue("Черновик xx")
  // Takes the draft back to one x, which the last check of this test builds on.
  await userEvent.keyboard("{Backspace}")

  await button("Новая пустая вкладка").click()
  await panel.getByRole("button", { name: "Чат", exact: true }).click()
  // The chat picker is left without a choice, so the new tab has still to become something.
  // Neither this state nor the editor it turns into may pass keys on to the main chat.
  await userEvent.keyboard("{Escape}")
  await removeChat("Чат b")
  expect(await typed("y")).toBe(document.body)

  await panel.getByRole("button", { name: "Редактор", exact: true }).click()
  expect(await typed("z")).toBe(document.body)
  const frame = page.elementLocator((message.element() as HTMLTextAreaElement).form!)
  // Aims near the form's upper edge instead of at the text box: a press on what surrounds a
  // message is enough to make it the one in use. The final value also proves that the y and the
  // first z were not added.
  await frame.click({ position: { x: 90, y: 3 } })
  await userEvent.keyboard("z")
  await expect.element(message).toHaveValue("Черновик xz")
})

test("what is typed after a tab was closed reaches no chat, unless the user was in the panel's only one", async () => {
  const { emit } = await open()
  await openBeside("Чат a")
  // Chat b is closed once while chat a is in use and once while it is in use itself. Both times it
  // is in doubt which chat is meant next.
  for (const title of ["Чат a", "Чат b"]) {
    await openBeside("Чат b")
    await panel.getByRole("tab", { name: title }).click()
    await input(panel).click()
    await button("Закрыть вкладку Чат b").click()
    expect(await typed("x")).toBe(document.body)
  }

  const main = input(page.getByRole("main"))
  const addEditor = async () => {
    await button("Новая пустая вкладка").click()
    await panel.getByRole("button", { name: "Редактор", exact: true }).click()
  }
  const closeLast = () =>
    button(/^Закрыть вкладку/)
      .last()
      .click()
  await addEditor()
  await addEditor()
  await panel.getByRole("tab").first().click()
  await input(panel).click()
  await closeLast()
  // Closing an editor leaves no such doubt, as chat a was in use and is still on show. The
  // Backspace removes the x again.
  expect(await typed("x{Backspace}")).toBe(input(panel).element())
  await addEditor()
  // Choosing the chat's tab counts as using the chat, even without a press on its message.
  await panel.getByRole("tab").first().click()
  await closeLast()
  expect(await typed("x{Backspace}")).toBe(input(panel).element())
  // Now the editor is used last, so closing it must not lead the keys to the chat that appears in
  // its place.
  await panel.getByRole("tab").last().click()
  await closeLast()
  expect(await typed("x")).toBe(document.body)

  await button("Новая пустая вкладка").click()
  for (const _ of "123") await addEditor()
  await button("Закрыть вкладку Чат a").click()
  expect(await typed("x")).toBe(document.body)
  // The panel holds an empty tab and three editors, and each round closes one editor. After the
  // first two an editor is still on show and may be meant; after the third just the empty tab is
  // left, which has no claim on the keys, so they go to the main message.
  for (const expected of [document.body, document.body, main.element()]) {
    await main.click()
    await closeLast()
    expect(await typed("x")).toBe(expected)
  }

  await addEditor()
  emit("onCommandPalette")
  await page.getByPlaceholder("Введите команду").fill("Открыть настройки")
  await userEvent.keyboard("{Enter}")
  await button("К чату").click()
  await expect.element(button("К чату")).not.toBeInTheDocument()
  expect(await typed("x")).toBe(document.body)
})

test.each([
  [
    "the history was left behind beside a half thought",
    async () => {
      await openBeside("Чат b")
      await input(panel).fill("Черновик")
      // Each click goes one place back, and the button is disabled at the oldest one, which ends
      // the loop and takes the focus from it.
      while (button("Назад").element().matches(":enabled")) await button("Назад").click()
    },
  ],
  [
    "a turn was taken back above which a message is edited",
    async () => {
      // The chat then has two messages, the edited one and the one below. The press on the button
      // beside them leaves neither in use, so there is no telling which is meant.
      await button("Редактировать сообщение").first().click()
      await button("Откатить последнее действие").click()
      await button("Откатить действие").click()
    },
  ],
  [
    "a chat was deleted beside the one in use",
    async () => {
      await openBeside("Чат b")
      await removeChat("Чат a")
    },
  ],
])("what is typed after %s goes nowhere", async (_, act) => {
  await open()
  await chatRow("Чат a").click()
  await act()
  expect(await typed("x")).toBe(document.body)
})

test("what is typed after a file was taken out of an edited message stays in that message", async () => {
  const { sent } = await open()
  await chatRow("Чат b").click()
  await button("Редактировать сообщение").click()
  const edited = input(page.getByRole("region", { name: "Редактирование сообщения" }))
  const clipboardData = new DataTransfer()
  for (const name of ["a.txt", "b.txt", "c.txt"]) clipboardData.items.add(new File(["x"], name))
  // A paste with files cannot be typed, so the event is made by hand. It must bubble to reach
  // handlers further up.
  edited.element().dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }))
  await button("Убрать a.txt").click()
  await expect.element(edited).toHaveFocus()

  // Pressed again for the next file, the key must not send.
  await userEvent.keyboard("{Shift>}{Tab}{/Shift}{Enter}")
  await expect.element(button("Убрать c.txt")).not.toBeInTheDocument()
  await userEvent.keyboard("{Enter}, 4")
  await expect.element(edited).toHaveValue("Вопрос 3, 4")
  // Neither was a prompt sent nor did a dialog open, so the repeated Enter did not submit the
  // edited message.
  expect([sent(), page.getByRole("dialog").elements()]).toEqual([[], []])
})

test("after a row of the queue has gone, the keys go to the message below it, not to the one that is edited", async () => {
  await open()
  await chatRow("Чат a").click()
  await send(page, "Начни")
  await send(page, "потом")
  await button("Остановить выполнение").click()
  await button("Редактировать сообщение").first().click()
  await button(/^В очереди/).click()
  await button("Удалить из очереди").click()
  await expect.poll(() => document.activeElement).toBe(document.body)
  await userEvent.keyboard("x")
  // Two boxes match here, and the last is the one below the transcript. The queue lies in that
  // message's frame, so using a row makes it the message in use.
  const messages = page.getByRole("textbox", { name: "Сообщение" })
  await expect.element(messages.last()).toHaveValue("x")
})

test("a deleted mode is offered nowhere, and no prompt goes to it", async () => {
  let agents = [{ id: "build" }, { id: "review" }]
  const { host, agent, calls, push } = await open({ listAgents: () => agents })
  host.chats[1]!.agentID = "review"
  await openBeside("Чат b")
  const shown = panel.getByRole("button", { name: /^Агент/ })
  await expect.element(shown).toHaveAccessibleName("Агент: Ревью")
  await send(panel, "Начни")
  // Queued while the mode still exists, and sent after it has gone: it must go out with the mode
  // that is left, `build`, not with the one shown when it was written.
  await send(panel, "Дальше")
  agents = [{ id: "build" }]
  push({ type: "event-stream-connected", workspace })
  await expect.element(shown).toHaveAccessibleName("Агент: Код")
  agent("b").finish()
  await expect.poll(() => calls("sendPrompt").map(([{ agentID }]) => agentID)).toEqual(["review", "build"])
})

test("a chat that is renamed elsewhere has its new name on its tab", async () => {
  const { host, push } = await open()
  await openBeside("Чат a")
  host.chats[0] = { ...host.chats[0]!, title: "Отчёт" }
  push({ type: "session-overview-changed", workspace })
  await expect.poll(tabs).toEqual(["Отчёт"])
})

test("a deleted chat's tab goes with it, and a draft that is typed there stays", async () => {
  const { push } = await open()
  await openBeside("Чат a")
  await openBeside("Чат b")
  // Named by its tab, because the panel holds two chats and the first box found could be the other
  // one's.
  await input(panel.getByRole("tabpanel", { name: "Чат b" })).fill("Длинный вопрос")
  await removeChat("Чат a")
  await expect.poll(tabs).toEqual(["Чат b"])

  // As another client of the agent server does it.
  push({ type: "session-deleted", workspace, sessionID: "b" })
  // The tab with the draft is kept as a new chat: the text stays, while the deleted chat's history
  // goes.
  await expect.poll(tabs).toEqual(["Новый чат"])
  await expect.element(input(panel)).toHaveValue("Длинный вопрос")
  await expect.element(panel.getByText("Ответ 3")).not.toBeInTheDocument()
})
