/*
 * Opens the whole window in a browser against a scripted desktop and checks what the user sees and
 * which calls reach the host. The tests cover signing in and out, the inbox, the app update and
 * unsaved edits. Host events are emitted by hand, and answers are held back where a test depends
 * on which of two things comes first.
 */
import { describe, expect, it, onTestFinished } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { AuthStatus, InboxActionResult } from "../../bridge/records/account.ts"
import { unsavedEdits } from "../state/unsaved-edits.svelte.ts"
import { answered, shownToasts } from "../testing/app.ts"
import { axeViolations } from "../testing/axe.ts"
import { button } from "../testing/button.ts"
import { chatInfo, failWith } from "../testing/desktop.ts"
import { chatRow, openWindow, profile, sidebar } from "../testing/window.ts"

const userButton = button(/anna@example.com/)

describe("the sign-in gate", () => {
  it("shows why the session check failed, until the next try", async () => {
    // The scripted signIn reports no result, so the window stays at the request to finish in the
    // browser.
    await openWindow({}, { getAuthStatus: failWith("Нет сети"), signIn: () => {} })
    await expect.element(page.getByRole("alert")).toHaveTextContent("Нет сети")
    expect(await axeViolations()).toEqual([])
    await button("Войти").click()
    await expect.element(page.getByText("Завершите вход в браузере.")).toBeVisible()
    await expect.element(page.getByRole("alert")).not.toBeInTheDocument()
  })

  it("is not opened by a check that a sign-out has overtaken", async () => {
    // The check is held open until the sign-out has arrived; its positive answer is then out of
    // date.
    const check = Promise.withResolvers<AuthStatus>()
    const desktop = await openWindow({}, { getAuthStatus: () => check.promise })
    desktop.emit("onAuthEvent", { type: "auth:changed", authenticated: false })
    check.resolve({ authenticated: true, profile })
    await answered()
    await expect.element(button("Войти")).toBeVisible()
    // A late answer must not start the server behind the gate either.
    expect(desktop.calls("ensureServerReady")).toEqual([])
  })

  it("gives the next user a fresh window, and tells when signing out failed", async () => {
    // The button's sign-out fails, so the user stays signed in and sees the reason. The sign-out
    // that counts comes below, as an event from the host.
    const desktop = await openWindow({ chats: [chatInfo("a")] }, { signOut: failWith("Хранилище занято") })
    await chatRow("Чат a").click()
    await userButton.click()
    await button("Выйти").click()
    await expect.poll(shownToasts).toEqual(["Хранилище занято"])

    desktop.emit("onAuthEvent", { type: "auth:changed", authenticated: false })
    await expect.element(button("Войти")).toBeVisible()
    // Replaced while nobody is signed in, so "Чат b" can only come from a new load.
    desktop.host.chats = [chatInfo("b")]
    desktop.emit("onAuthEvent", { type: "auth:changed", authenticated: true })
    await expect.element(chatRow("Чат b")).toBeVisible()
    // The chat that the first user had opened must not stay selected.
    await expect.element(chatRow("Новый чат$")).toHaveAttribute("aria-current", "page")
  })

  it("asks before a sign-out that stops a chat at work", async () => {
    const records = { chats: [chatInfo("a")], statuses: { a: "busy" as const } }
    const desktop = await openWindow(records, { signOut: () => {} })
    // The window has to learn that the chat is busy before the user leaves, otherwise there would
    // be nothing to ask about.
    await expect.poll(() => desktop.calls("listRunStatuses")).not.toEqual([])
    await answered()
    // Gives one answer to the question and returns how many sign-outs the host has received so
    // far.
    const leave = async (answer: string) => {
      await userButton.click()
      await button("Выйти").click()
      const question = page.getByRole("dialog", { name: "Выйти из аккаунта?" })
      await question.getByRole("button", { name: answer, exact: true }).click()
      await expect.element(question).not.toBeInTheDocument()
      return desktop.calls("signOut").length
    }
    // The elements are evaluated in order: cancelling leaves the count at 0, confirming raises it
    // to 1.
    expect([await leave("Отмена"), await leave("Выйти")]).toEqual([0, 1])
  })

  it("tells why the stored sign-in can't be used, and lets the user leave it", async () => {
    const error = "Не удалось прочитать файл входа /home/anna/personal-account"
    // Signed in, but with an error in place of a profile: the window opens and shows the error as
    // a toast.
    const desktop = await openWindow({}, { getAuthStatus: () => ({ authenticated: true, error }), signOut: () => {} })
    await expect.poll(shownToasts).toEqual([error])
    // Without a profile there is no address to show, so the user button goes by this name.
    await button("Velto").click()
    await button("Выйти").click()
    expect(desktop.calls("signOut")).toHaveLength(1)
    desktop.emit("onAuthEvent", { type: "auth:changed", authenticated: false })
    await expect.element(button("Войти")).toBeVisible()
    // The old error belongs to the session just left and must not turn up on the sign-in page.
    expect(page.getByRole("main").getByRole("alert").query()).toBeNull()
  })

  it("refreshes the balance on focus, but never signs out over it", async () => {
    const desktop = await openWindow()
    await expect.element(userButton).toHaveAccessibleName("anna@example.com 1.5K токенов")
    // The second status says signed out, yet the name must still show the 7 tokens of the first: a
    // check on focus may change the balance but not end the session.
    for (const status of [
      { authenticated: true, profile: { ...profile, tokensBalance: 7 } },
      { authenticated: false },
    ]) {
      desktop.script({ getAuthStatus: () => status })
      window.dispatchEvent(new Event("focus"))
      await answered()
      await expect.element(userButton).toHaveAccessibleName("anna@example.com 7 токенов")
    }
  })
})

describe("the inbox", () => {
  // The heading line becomes the dialog's name, and the two hours become the countdown that a test
  // below expects at 01:5x.
  const offer = { id: "1", text: "# Скидка\nПромокод: SALE10\nДействует 2 часа", button: "Забрать" }

  it("comes while the user types, and is not closed by the next blank", async () => {
    const desktop = await openWindow()
    await page.getByRole("textbox", { name: "Сообщение" }).click()
    desktop.emit("onInboxEvent", { revision: 1, message: offer })
    // The dialog itself takes the focus, not one of its buttons, so keys meant for the message
    // field press nothing.
    await expect.element(page.getByRole("dialog", { name: "Скидка" })).toHaveFocus()
    // The blank and Enter continue the user's typing; Tab then reaches the first button, and no
    // answer may have been sent.
    await userEvent.keyboard(" {Enter}{Tab}")
    await expect.element(button("Закрыть сообщение")).toHaveFocus()
    expect(desktop.calls("respondToInboxMessage")).toEqual([])
  })

  it("keeps an offer open when the answer fails, and ignores an older state", async () => {
    const desktop = await openWindow({}, { respondToInboxMessage: failWith("socket") })
    await expect.element(sidebar).toBeVisible()
    desktop.emit("onInboxEvent", { revision: 2, message: offer })
    // Revision 1 has no message, so accepting it after revision 2 would close the offer.
    desktop.emit("onInboxEvent", { revision: 1 })
    const dialog = page.getByRole("dialog", { name: "Скидка" })
    await expect.element(dialog.getByText(/истекает через 01:5/)).toBeVisible()
    await button("Забрать").click()
    await expect.element(dialog.getByText(/Не удалось обработать сообщение/)).toBeVisible()

    // The host no longer knows the message: that closes it as well, unlike the failed call before.
    desktop.script({ respondToInboxMessage: () => ({ status: "not-found" }) })
    await userEvent.keyboard("{Escape}")
    await expect.element(page.getByText("SALE10")).not.toBeInTheDocument()
    // Escape counts as the action "close", and the failed click is not sent again.
    expect(desktop.calls("respondToInboxMessage").map(([{ action }]) => action)).toEqual(["click", "close"])
  })

  it("does not close the next message with the answer to the last one", async () => {
    // Keeps the answer to the first message back until the second has taken its place.
    const answer = Promise.withResolvers<InboxActionResult>()
    const desktop = await openWindow(
      {},
      { getInboxState: () => ({ revision: 1, message: offer }), respondToInboxMessage: () => answer.promise },
    )
    await button("Забрать").click()
    desktop.emit("onInboxEvent", { revision: 2, message: { id: "2", text: "Новости", button: "Читать" } })
    answer.resolve({ status: "processed" })
    await answered()
    // If the late answer closed whatever is shown, this button would be gone.
    await button("Читать").click()
    expect(desktop.calls("respondToInboxMessage").at(-1)).toEqual([{ id: "2", action: "click" }])
  })
})

// The download state comes from the answer to the call, the downloaded one as an event. The
// install step fails with an empty message, so the toast must show the fallback text.
it("leads through an update, and tells when a step fails", async () => {
  const desktop = await openWindow(
    {},
    {
      getUpdateStatus: () => ({ status: "available", version: "2.0.0" }),
      downloadUpdate: () => ({ status: "downloading", version: "2.0.0", percent: 42 }),
      installUpdate: failWith(""),
    },
  )
  await button("Скачать обновление версии 2.0.0").click()
  // While the download runs, the button only tells the progress.
  await expect.element(button("Скачиваем обновление версии 2.0.0: 42%")).toBeDisabled()
  desktop.emit("onUpdateEvent", { status: "downloaded", version: "2.0.0" })
  await button("Перезапустить и установить обновление версии 2.0.0").click()
  await expect.poll(shownToasts).toEqual(["Не удалось установить обновление"])
})

describe("unsaved edits", () => {
  // dispatchEvent returns false when a listener has prevented the event, so the negation is true
  // while the window is held.
  const holdsWindow = () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true }))
  const question = page.getByRole("dialog", { name: "Отменить изменения?" })
  const version = "2.0.0"

  /** An editor with such edits, for as long as the test runs. */
  const edit = (file: string) =>
    onTestFinished($effect.root(() => unsavedEdits.watch(() => true, { file: () => file })))

  it("hold every way out until the user gives them up", async () => {
    const desktop = await openWindow(
      {},
      {
        getUpdateStatus: () => ({ status: "downloaded", version }),
        installUpdate: () => ({ status: "downloaded", version }),
        signOut: () => {},
      },
    )
    const restart = button("Перезапустить и установить обновление версии 2.0.0")
    await expect.element(userButton).toBeVisible()
    expect(holdsWindow()).toBe(false)
    const draft = page.getByRole("textbox", { name: "Сообщение" })
    // An unsent message holds the window too, with a question of its own.
    await draft.fill("Длинный вопрос")
    await expect.poll(holdsWindow).toBe(true)
    await restart.click()
    await page.getByRole("dialog", { name: "Сообщение не отправлено" }).getByRole("button", { name: "Отмена" }).click()
    // With the draft gone, only the file edits made below can raise the question.
    await draft.clear()
    await expect.poll(holdsWindow).toBe(false)
    // Seven files: the question names them up to src/e.ts and counts the other two, f and g.
    for (const name of "abcdefg") edit(`src/${name}.ts`)
    await expect.poll(holdsWindow).toBe(true)

    // Has a click like a locator, so the loop can treat both exits alike.
    const signOut = { click: () => userButton.click().then(() => button("Выйти").click()) }
    // Neither scripted answer ends the session or changes the update state, so the window is still
    // there for the second exit.
    for (const [exit, method] of [
      [restart, "installUpdate"],
      [signOut, "signOut"],
    ] as const) {
      await exit.click()
      await expect.element(question.getByText("src/e.ts и ещё 2", { exact: false })).toBeVisible()
      await question.getByRole("button", { name: "Отмена" }).click()
      expect(desktop.calls(method)).toEqual([])
      // The same exit again, now with the edits given up: just one call reaches the host. The
      // watched files still count as edited, so the next exit asks anew.
      await exit.click()
      await question.getByRole("button", { name: "Отменить изменения" }).click()
      await expect.poll(() => desktop.calls(method)).toHaveLength(1)
    }
  })

  it("are not asked about when the service ends the session", async () => {
    const desktop = await openWindow()
    await userButton.click()
    edit("src/a.ts")
    await button("Выйти").click()
    await expect.element(question).toBeVisible()
    // The session ends while the question is open. It must go with the window instead of holding
    // the user back.
    desktop.emit("onAuthEvent", { type: "auth:changed", authenticated: false })
    await expect.element(button("Войти")).toBeVisible()
    await expect.element(question).not.toBeInTheDocument()
  })
})
