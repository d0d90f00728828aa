/*
 * Drives the whole window in a browser against a scripted desktop, and checks what the user sees,
 * where the focus is and which calls reached the host. openWindow takes the host's data and, as
 * its second argument, replacements for single calls. The desktop it returns emits host events,
 * swaps answers midway and records calls. Answers held back as promises let a test act while a
 * request is still under way. Most waiting goes through expect.element and expect.poll, which
 * retry, while a plain expect reads its value once.
 */
import { describe, expect, it } from "vitest"
import { type Locator, page, userEvent } from "vitest/browser"
import { shownToasts } from "../../testing/app.ts"
import { axeViolations } from "../../testing/axe.ts"
import { button } from "../../testing/button.ts"
import { chatInfo, chatProject, failWith, userMessage } from "../../testing/desktop.ts"
import { chatRow, openWindow, sidebar } from "../../testing/window.ts"

const chats = (...ids: string[]) => ({ chats: ids.map((id) => chatInfo(id)) })
const composer = page.getByRole("textbox", { name: "Сообщение" })
const expectCurrent = (title: string) => expect.element(chatRow(title)).toHaveAttribute("aria-current", "page")

/**
 * The entry is looked up on the page, not inside the row that was clicked.
 */
async function chooseInMenu(row: Locator, entry: string) {
  await row.click({ button: "right" })
  await page.getByRole("menuitem", { name: entry }).click()
}

describe("the history", () => {
  it("goes back past a deleted chat, to the draft, and forward again", async () => {
    await openWindow(chats("a", "b", "c"))
    // Leaves the draft, a, b and c in the history, with c open.
    for (const id of "abc") await chatRow(`Чат ${id}`).click()
    await chooseInMenu(chatRow("Чат b"), "Удалить чат")
    await page.getByRole("dialog").getByRole("button", { name: "Удалить чат" }).click()
    // Going back before the row has gone could still find b.
    await expect.element(chatRow("Чат b")).not.toBeInTheDocument()

    // One step from c skips the deleted b and lands on a.
    await button("Назад").click()
    await expectCurrent("Чат a")
    await button("Назад").click()
    await expectCurrent("Новый чат$")
    // The draft is the first place, so nothing is left to go back to.
    await expect.element(button("Назад")).toBeDisabled()
    await button("Вперёд").click()
    await expectCurrent("Чат a")
  })

  it("follows Alt+Left, except in a text field", async () => {
    await openWindow(chats("a", "b"))
    for (const id of "ab") await chatRow(`Чат ${id}`).click()
    // The event has to bubble, so that a listener above the target receives it too.
    const press = { key: "ArrowLeft", code: "ArrowLeft", altKey: true, bubbles: true, cancelable: true }
    await button("Поиск").click()
    // The press in the field must not count. If both did, the window would go from b past a to the
    // draft.
    for (const target of [page.getByPlaceholder("Поиск чатов").element(), document.body]) {
      target.dispatchEvent(new KeyboardEvent("keydown", press))
    }
    await expectCurrent("Чат a")
  })
})

describe("asking for a chat", () => {
  it("opens it when a notification is clicked before the start-up has ended, and interrupts no typing", async () => {
    // Start-up stays unfinished for as long as this promise is pending.
    const started = Promise.withResolvers<string>()
    const desktop = await openWindow(chats("a"), { getDefaultDirectory: () => started.promise })
    await expect.element(composer).toHaveFocus()
    desktop.emit("onNotificationChatRequested", chatInfo("a"))
    await button("Поиск").click()
    // Half of the text is typed before the chat opens and half after it. The full value at the end
    // shows that the field kept the focus throughout.
    await userEvent.keyboard("Чат")
    started.resolve("/elsewhere")
    await expectCurrent("Чат a")
    await userEvent.keyboard(" a")
    await expect.element(page.getByPlaceholder("Поиск чатов")).toHaveValue("Чат a")
  })

  it("asks before a clicked notification drops what was typed in the settings", async () => {
    const desktop = await openWindow(chats("a"), { getExecutionSettings: () => ({}) })
    await expect.element(chatRow("Чат a")).toBeVisible()
    desktop.emit("onCommandPalette")
    await page.getByPlaceholder("Введите команду").fill("Настроить")
    await userEvent.keyboard("{Enter}")
    await button(/^Выполнение/).click()
    const shell = page.getByRole("textbox", { name: "Оболочка" })
    await shell.fill("zsh")
    // The first request is turned down and the typed text must survive; the second is accepted and
    // drops it.
    desktop.emit("onNotificationChatRequested", chatInfo("a"))
    await button("Отмена").click()
    await expect.element(shell).toHaveValue("zsh")
    desktop.emit("onNotificationChatRequested", chatInfo("a"))
    await button("Отменить изменения").click()
    await expectCurrent("Чат a")
  })

  it("loads the open chat again when its history had failed, and only then", async () => {
    const histories = { a: [userMessage("u", "Привет")] }
    const desktop = await openWindow({ ...chats("a"), histories }, { listMessages: failWith("Сервер занят") })
    await chatRow("Чат a").click()
    // The failure must have arrived before the next click, or the chat would not yet count as
    // failed.
    await expect.poll(shownToasts).toEqual(["Сервер занят"])
    desktop.script({ listMessages: desktop.standard.listMessages })
    await chatRow("Чат a").click()
    // This click finds the history loaded and asks for nothing: one failed call and one repeated
    // call make two.
    await chatRow("Чат a").click()
    expect(desktop.calls("listMessages")).toHaveLength(2)
  })

  it("finds it by the search, also outside the listed projects", async () => {
    // Chat b lies in a directory of its own, outside the listed project.
    const desktop = await openWindow({ chats: [chatInfo("a"), chatInfo("b", { title: "Ёлка", directory: "/gone" })] })
    await button("Поиск").click()
    // The leading space and the small letter must not prevent the match.
    await page.getByPlaceholder("Поиск чатов").fill(" ёл")
    // The pattern fits both titles, and a click needs a single match, so it succeeds only once the
    // search has left one chat.
    await page
      .getByRole("dialog", { name: "Поиск чатов" })
      .getByRole("button", { name: /Ёлка|Чат/ })
      .click()
    // A single call, for b, shows that chat a was not opened on the way.
    await expect.poll(() => desktop.calls("listMessages")).toMatchObject([[{ sessionID: "b" }]])
  })
})

describe("the sidebar", () => {
  it("shows five chats and the rest on request, and remembers a folded project", async () => {
    // Six chats, one more than the list shows at first.
    await openWindow(chats(..."abcdef"))
    await expect.element(chatRow("Чат e")).toBeVisible()
    await expect.element(chatRow("Чат f")).not.toBeInTheDocument()
    await button("Показать ещё (1)").click()
    await chatRow("Чат f").click()
    expect(await axeViolations(sidebar.element())).toEqual([])
    await button("Свернуть чаты проекта «shop»").click()
    await expect.poll(() => localStorage.getItem("velto.sidebar.collapsedProjects.v2")).toContain("/home/anna/shop")
  })

  it("draws a thousand chats as the user comes to them, in the list and in the search", async () => {
    await openWindow(chats(...Array.from({ length: 1000 }, (_, index) => `${index}`)))
    // Counts rows by their title and the buttons of an open dialog, so it serves both the list and
    // the search.
    const drawn = () => document.querySelectorAll("[title^='Чат '], [role=dialog] button").length
    await button("Показать ещё (995)").click()
    await expect.element(chatRow("Чат 20")).toBeInTheDocument()
    // All thousand are now asked for, yet only a part may be in the document.
    expect(drawn()).toBeLessThan(300)
    for (const last of [200, 400]) {
      const list = sidebar.element().querySelector("[aria-busy]")!
      await expect
        .poll(() => {
          // Scrolling is part of each attempt, because newly drawn rows move the bottom further
          // down.
          list.scrollTop = list.scrollHeight
          return drawn()
        })
        .toBeGreaterThan(last)
    }

    await button("Поиск").click()
    const search = page.getByRole("dialog", { name: "Поиск чатов" })
    await expect.element(search.getByRole("button", { name: "Чат 20" })).toBeInTheDocument()
    expect(search.getByRole("button").elements().length).toBeLessThan(300)
    await search.getByPlaceholder("Поиск чатов").fill("Чат 999")
    await expect.element(search.getByRole("button", { name: "Чат 999" })).toBeVisible()
  })

  it("renames a chat only for a new title that was not given up", async () => {
    const desktop = await openWindow(chats("a"))
    // In turn: given up with Escape, unchanged once trimmed, blank, and really new. Only the last
    // may reach the host, without its spaces.
    for (const keys of ["Другое{Escape}", " Чат a {Enter}", "  {Tab}", " Новое {Enter}"]) {
      await chooseInMenu(chatRow("Чат a"), "Переименовать")
      // Without this wait the keys could go elsewhere than the field.
      await expect.element(sidebar.getByRole("textbox")).toHaveFocus()
      await userEvent.keyboard(keys)
    }
    await expect.element(chatRow("Новое")).toHaveFocus()
    expect(desktop.calls("renameChat").map(([, title]) => title)).toEqual(["Новое"])
  })

  it("keeps the field in which a chat is renamed while other chats come in front of it", async () => {
    const desktop = await openWindow(chats("a"))
    await chooseInMenu(chatRow("Чат a"), "Переименовать")
    await expect.element(sidebar.getByRole("textbox")).toHaveFocus()
    await userEvent.keyboard("Но")
    // Six chats come ahead of a, more than the five shown at first, so its row would drop out of
    // the short list if the open field did not hold it.
    desktop.host.chats = [
      ...chats(..."bcdefg").chats.map((chat) => ({ ...chat, activityAt: 1 })),
      ...desktop.host.chats,
    ]
    // Counted before the push, so that the wait below can't be satisfied by an earlier request.
    const asked = desktop.calls("listRunStatuses").length
    desktop.agent("a").push({ type: "session-overview-changed" })
    // The page does so once it has taken the new list.
    await expect.poll(() => desktop.calls("listRunStatuses").length).toBeGreaterThan(asked)
    // The two halves make "Новое" only if the field kept both its text and the focus.
    await userEvent.keyboard("вое{Enter}")
    await expect.element(chatRow("Чат b")).toBeVisible()
    expect(desktop.calls("renameChat").map(([, title]) => title)).toEqual(["Новое"])
  })

  it("hides a project only after the confirmation, and keeps its pinned chat", async () => {
    await openWindow(chats("a", "b"))
    await chooseInMenu(chatRow("Чат a"), "Закрепить чат")
    await chooseInMenu(chatRow("shop"), "Удалить проект")
    // Choosing the menu entry alone must not hide the project yet.
    await expect.element(page.getByText("Проектов нет")).not.toBeInTheDocument()
    await button("Скрыть проект").click()
    await expect.element(page.getByText("Проектов нет")).toBeVisible()
    await expect.element(page.getByRole("region", { name: "Закреплённые" })).toHaveTextContent("Закреплённые Чат a")
  })

  it("asks how an SSH project is connected with every reload, one request at a time, and connects it again", async () => {
    const workspace = { kind: "ssh", workspaceID: "w1" } as const
    // Each status request hangs until the test answers it, which makes overlapping requests
    // visible.
    let status = Promise.withResolvers<{ connected: boolean }>()
    const desktop = await openWindow(
      { projects: [chatProject("/srv/api", { workspace })] },
      { getSshWorkspaceStatus: () => status.promise, reconnectSshWorkspace: failWith("down") },
    )
    const asked = () => desktop.calls("getSshWorkspaceStatus").length
    const reload = async () => {
      // A new overview request shows that the page has acted on the event.
      const before = desktop.calls("getChatOverview").length
      desktop.emit("onRunEvent", { type: "session-overview-changed", workspace })
      await expect.poll(() => desktop.calls("getChatOverview").length).toBeGreaterThan(before)
    }
    const answer = (connected: boolean) => {
      status.resolve({ connected })
      // A fresh promise is set up at once, so the next request hangs again instead of getting the
      // old answer.
      status = Promise.withResolvers()
    }
    const [connected, reconnect] = [
      page.getByTitle("Удалённый SSH-проект"),
      button("Восстановить SSH-подключение к проекту «api»"),
    ]
    await expect.poll(asked).toBe(1)
    // This reload comes while the first status request is unanswered, and must not send another.
    await reload()
    answer(true)
    await expect.element(connected).toBeVisible()
    await reload()
    // Two and not three: the reload during the pending request added none.
    await expect.poll(asked).toBe(2)
    answer(false)

    await reconnect.click()
    await expect.poll(shownToasts).toContain("Не удалось восстановить SSH-подключение")
    desktop.script({ reconnectSshWorkspace: () => ({ connected: true }) })
    await reconnect.click()
    await expect.element(connected).toBeVisible()
    // The successful reconnection brings its own answer, so the status is not asked for again.
    expect(asked()).toBe(2)
  })

  it("and the right panel give way to each other in a narrow window, and the notices to the panel", async () => {
    await openWindow()
    await button("Показать правую панель").click()
    // At the initial width the sidebar stays open beside the panel.
    await expect.element(button("Скрыть сайдбар")).toBeVisible()
    const boxOf = (label: string) => document.querySelector(`[aria-label="${label}"]`)?.getBoundingClientRect()
    // A panel that is not drawn yet counts as 0, which fails the comparison and makes the poll try
    // again.
    await expect.poll(() => boxOf("Уведомления")!.right < (boxOf("Панель действий")?.left ?? 0)).toBe(true)
    await page.viewport(1039, 700)
    // The narrower window has put the sidebar away; bringing it back must close the panel.
    await button("Показать сайдбар").click()
    await expect.element(button("Показать правую панель")).toBeVisible()
    await expect.element(button("Скрыть сайдбар")).toBeVisible()
  })
})

it("a chat and a chosen project leave the keys to the composer, also from behind a dialog", async () => {
  const desktop = await openWindow(chats("a", "b"), { selectDirectory: () => "/home/anna/blog" })
  const add = async () => {
    await button("Добавить проект").click()
    await button(/^Локальный проект/).click()
  }
  const choose = async () => {
    await button(/^Выбор проекта/).click()
    await page.getByRole("dialog", { name: "Выбор проекта" }).getByRole("button", { name: "shop" }).click()
  }
  // The chat is requested while the palette holds the focus. Closing the palette must then lead to
  // the composer, not to where the focus was before.
  const notified = async () => {
    desktop.emit("onCommandPalette")
    await expect.element(page.getByPlaceholder("Введите команду")).toHaveFocus()
    desktop.emit("onNotificationChatRequested", chatInfo("b"))
    await userEvent.keyboard("{Escape}")
  }
  const settled = async () => {
    desktop.emit("onCommandPalette")
    await page.getByPlaceholder("Введите команду").fill("Открыть настройки")
    await userEvent.keyboard("{Enter}")
    await button("К чату").click()
  }
  // Wrapped in functions, so that no row is clicked before its turn in the loop.
  const rows = ["Новый чат$", "shop$", "Чат a"].map((title) => () => chatRow(title).click())
  for (const act of [add, choose, ...rows, notified, settled]) {
    // Each round starts with the focus on the search button, so focus left in the composer by the
    // round before can't pass for success.
    await button("Поиск").click()
    await userEvent.keyboard("{Escape}")
    await expect.element(button("Поиск")).toHaveFocus()
    await act()
    await expect.element(composer).toHaveFocus()
  }
})

it("the palette filters by description, wraps around, and runs the highlighted command", async () => {
  const desktop = await openWindow()
  await expect.element(sidebar).toBeVisible()
  desktop.emit("onCommandPalette")
  await page.getByPlaceholder("Введите команду").fill("нет такой")
  // With nothing found, Enter has no command to run and the palette stays open.
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByText("Команды не найдены")).toBeVisible()
  // Neither the space nor the capitals may matter; two commands match.
  await page.getByPlaceholder("Введите команду").fill(" ПАНЕЛЬ")
  expect(page.getByRole("option").elements()).toHaveLength(2)
  // Up from the first entry wraps to the last, the one that hides the sidebar.
  await userEvent.keyboard("{ArrowUp}{Enter}")
  await expect.element(button("Показать сайдбар")).toBeVisible()
})
