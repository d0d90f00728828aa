/*
 * Mounts the transcript component in a real browser and checks what the user sees and which
 * callbacks are called with what. `show` renders it with default properties in a view of fixed
 * height, and a test then plays the owner of the data: it changes properties with `rerender` and
 * answers callbacks with mocks. Layout, focus and scrolling settle later, so such results are
 * awaited or polled, not read at once.
 */
import "../../testing/styles.ts"
import { beforeEach, describe, expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import { axeViolations } from "../../testing/axe.ts"
import { button } from "../../testing/button.ts"
import { createDesktop } from "../../testing/desktop.ts"
import {
  accountModel,
  assistantMessage,
  permissionRequest,
  textBlock,
  toolBlock,
  userMessage,
} from "../../testing/records.ts"
import { writeFileContextBlocks } from "../file-context/file-context.ts"
import ChatView from "./chat-view.svelte"
import type { ChatViewProps } from "./chat-view-props.ts"

beforeEach(() => void createDesktop())

/**
 * `props` is spread last, so a test can override the session and the other defaults. The height of
 * 400px is what makes long histories scroll and leaves short ones with empty space.
 */
async function show(props: ChatViewProps) {
  const choices = { models: [accountModel("m")], modelID: "m" }
  const view = await render(ChatView, { sessionID: "s", title: "Чат", ...choices, ...props })
  view.container.style.height = "400px"
  return { ...view, scroller: view.container.querySelector("[data-chat-scroller]") as HTMLElement }
}

/**
 * `to` is excluded: `turns(20, 40)` gives 40 messages, u20 to a39. Ids depend on the turn number
 * alone, so `turns(0, 40)` is the same history with older messages in front.
 */
const turns = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => from + index).flatMap((turn) => [
    userMessage(`u${turn}`, `Вопрос ${turn}.`),
    assistantMessage(`a${turn}`, `Ответ ${turn}.`),
  ])

describe("older history", () => {
  test("loads once near the top, and the rows in view keep their place", async () => {
    // Kept open by hand, so that the load is still under way during the second scroll.
    const loaded = Promise.withResolvers<void>()
    const loadOlderMessages = vi.fn(() => loaded.promise)
    const view = await show({ messages: turns(20, 40), hasOlderMessages: true, loadOlderMessages })
    await expect.element(page.getByText("Ответ 39.")).toBeInViewport()
    expect(loadOlderMessages).not.toHaveBeenCalled()

    const first = page.getByText("Вопрос 20.")
    // Both offsets lie within the 80 px that HistoryPaging counts as near the top, so the second
    // one would ask again if a running load didn't block it.
    for (const top of [40, 0]) {
      view.scroller.scrollTo({ top })
      await expect.element(first).toBeInViewport()
    }
    expect(loadOlderMessages).toHaveBeenCalledOnce()

    const place = () => first.element().getBoundingClientRect().top
    const before = place()
    // The rows come before the promise resolves, because `prepending` holds only during the load:
    // the oldest id has changed from u20 to u0.
    await view.rerender({ messages: turns(0, 40) })
    loaded.resolve()
    // Forty messages now stand above, so the offset has to grow by their height for u20 to stay
    // within half a pixel of its old place.
    await expect.poll(() => view.scroller.scrollTop).toBeGreaterThan(1000)
    await expect.poll(place).toBeCloseTo(before, 0)
  })

  test("loads without a scroll while the rows do not fill the view, and a failed page is not asked for again", async () => {
    // Ids count down to a1: `steps(2)` is a2, a1 and `steps(4)` is a4 to a1, so a longer list has
    // a new oldest message. With no prompt between them they all fold into one row.
    const steps = (count: number) =>
      Array.from({ length: count }, (_, step) => assistantMessage(`a${count - step}`, [toolBlock(`t${step}`, "read")]))
    let pages = 1
    const view = await show({
      messages: steps(2),
      hasOlderMessages: true,
      // The loads turn `pages` into 2, 3 and 4. The first two bring `steps(4)` and `steps(6)`; the
      // third brings nothing and stands for the failed page, so a6 stays the oldest.
      async loadOlderMessages() {
        await new Promise(requestAnimationFrame)
        if (++pages < 4) await view.rerender({ messages: steps(2 * pages) })
      },
    })
    await expect.poll(() => pages).toBe(4)
    // The new prompt changes the layout but not the oldest message, a6, for which a load was
    // already tried.
    await view.rerender({ messages: [...steps(6), userMessage("u", "Дальше")] })
    await expect.element(page.getByText("Дальше")).toBeVisible()
    expect(pages).toBe(4)
  })
})

describe("editing a prompt", () => {
  const note = "Комментарий к элементу в браузере:\nКомментарий: Крупнее"
  // Built anew at each call, so a rerender passes equal messages that are different objects, as a
  // reloaded history would.
  const messages = () => [userMessage("u", `Старый\n\n${note}`), assistantMessage("a", "Ответ")]
  const field = page.getByPlaceholder("Измените сообщение")

  // Leaves the editor open with an unsent draft. The field starts without the annotation note,
  // which the user isn't meant to edit.
  async function edit(editMessage: ChatViewProps["editMessage"]) {
    const view = await show({ messages: messages(), editMessage })
    await button("Редактировать сообщение").click()
    await expect.element(field).toHaveValue("Старый")
    await expect.element(field).toHaveFocus()
    await field.fill("Новый")
    return view
  }

  test("survives a reloaded history and another chat, sends the note again, and comes back when it fails", async () => {
    // `false` reports that the edit failed.
    const editMessage = vi.fn(async () => false)
    const view = await edit(editMessage)
    await view.rerender({ messages: messages() })
    await view.rerender({ messages: turns(0, 1), sessionID: "other" })
    await expect.element(field).not.toBeInTheDocument()
    await view.rerender({ messages: messages(), sessionID: "s" })
    await button("Редактировать сообщение").click()
    // The draft, not the message's own text, shows that the edit outlived both the new objects and
    // the other chat.
    await expect.element(field).toHaveValue("Новый")
    await expect.element(field).toHaveFocus()
    // Enter doesn't send yet: a question follows whether to revert the messages alone or the files
    // too.
    await userEvent.keyboard("{Enter}")
    await button("Только сообщения").click()
    // The hidden note is put back after a blank line. Without that, an edit would silently drop
    // it.
    const content = { prompt: `Новый\n\n${note}`, attachments: [], stagedDocuments: [] }
    expect(editMessage.mock.calls).toEqual([["u", content, "messages"]])

    // The failure has brought the question back, and cancelling it returns to the draft. A running
    // agent then hides the editor, but the draft is still kept.
    await button("Отмена").last().click()
    await expect.element(field).toHaveValue("Новый")
    await view.rerender({ running: true })
    await expect.element(field).not.toBeInTheDocument()
    await view.rerender({ running: false })
    await button("Редактировать сообщение").click()
    await expect.element(field).toHaveValue("Новый")
    await button("Отменить редактирование").click()
  })

  test("asks no more when it failed and its message is gone", async () => {
    const view = await edit(async () => {
      // The message goes away before the failure is reported, so there is nothing left to ask
      // about.
      await view.rerender({ messages: [] })
      return false
    })
    await userEvent.keyboard("{Enter}")
    await button("Сообщения и файлы").click()
    await expect.element(page.getByText("Редактировать сообщение?")).not.toBeInTheDocument()
  })
})

test("a turn that was stopped before its first word can be reverted, and a failed revert asks again", async () => {
  const revertLastTurn = vi.fn(async () => false)
  // The last answer has no blocks and so no row to show, but it is finished, which makes u1 the
  // prompt to revert.
  const stopped = [userMessage("u1", "Вопрос"), assistantMessage("a1", [], { failed: true })]
  const view = await show({ messages: [...turns(0, 1), ...stopped], canRevert: true, revertLastTurn })
  await button("Откатить последнее действие").click()
  await button("Откатить действие").click()
  expect(revertLastTurn.mock.calls).toEqual([["u1"]])
  await expect.element(page.getByText("Откатить действие?").last()).toBeVisible()
  // Meant for the next prompt, which the user may be typing.
  await userEvent.keyboard("{Enter}")
  expect(revertLastTurn).toHaveBeenCalledOnce()
  // Another turn has come.
  await view.rerender({ messages: turns(0, 3) })
  await expect.poll(() => page.getByText("Откатить действие?").all()).toEqual([])
})

test("a permission stands right after the call that asked, and two cards of one file both show", async () => {
  // After the hunk header, `--- x` is a removed line `-- x` and `+++ y` an added line `++ y`.
  // Reading them as file headers would lose the counts of +1 and −1.
  const context = { kind: "diff", path: "src/a.sql", patch: "@@ -1 +1 @@\n--- x\n+++ y" } as const
  const call = toolBlock("t", "bash", { callID: "call", status: "running", input: '{"command":"npm test"}' })
  const replyToPermission = vi.fn()
  const view = await show({
    messages: [
      userMessage("u", `Смотри\n\n${writeFileContextBlocks([context, context])}`),
      assistantMessage("a", [call, textBlock("x", "После")]),
    ],
    pendingPermissions: [permissionRequest("p", "s", { tool: { messageID: "a", callID: "call" } })],
    replyToPermission,
  })
  // The order in the text is the order on the page: two equal cards, the permission, then the text
  // that follows the call. The `s` flag lets `.*` cross line breaks.
  await expect.poll(() => view.container.textContent).toMatch(/(a\.sql\s*\+1\s*−1\s*){2}.*Нужно разрешение.*После/s)
  expect(await axeViolations()).toEqual([])
  await button("Отклонить").click()
  expect(replyToPermission).toHaveBeenCalledWith("p", { reply: "reject" })
})

test("the way down is offered before the resume, and a sent prompt goes there by itself", async () => {
  const view = await show({ messages: turns(0, 20), canResumeTask: true, resumeTask: () => {} })
  await expect.element(page.getByText("Ответ 19.")).toBeInViewport()
  await expect.element(button("Возобновить задачу")).toBeVisible()
  // Takes the view far enough from the end to let go of it, so the last step can't pass merely
  // because the transcript was still following.
  await userEvent.wheel(view.scroller, { delta: { y: -1000 } })
  await expect.element(button("Прокрутить вниз")).toBeVisible()
  // `source: "local"` marks a prompt sent from here, which brings the view down even after the
  // user has scrolled up.
  await view.rerender({ messages: [...turns(0, 20), userMessage("new", "Ещё один", { source: "local" })] })
  await expect.element(page.getByText("Ещё один")).toBeInViewport()
})

test("only a plain click on a web link is taken", async () => {
  const openLink = vi.fn()
  // Keeps the browser from following the links that are not taken. It listens on the window, which
  // a bubbling click reaches last, so `interceptLink` doesn't find the event already prevented.
  const stay = (event: Event) => event.preventDefault()
  window.addEventListener("click", stay)
  await show({
    messages: [assistantMessage("a", "[сайт](HTTPS://Example.test) [почта](mailto:a@example.test)")],
    openLink,
  })
  await page.getByText("почта").click()
  await page.getByText("сайт").click({ modifiers: ["Shift"] })
  await page.getByText("сайт").click()
  window.removeEventListener("click", stay)
  // The mail link is no web address and the Shift click is modified, which leaves the third click.
  // Its address arrives normalized, with a lower-case scheme and host and a final slash.
  expect(openLink.mock.calls).toEqual([["https://example.test/"]])
})

test("Ctrl+F opens the search of the transcript used last, and another chat closes it", async () => {
  const main = await show({ messages: [userMessage("u", "Главный")] })
  const side = await show({ messages: [userMessage("u", "Боковой")], searchScope: "side" })
  const searching = () => [main, side].map(({ container }) => container.querySelector("[data-chat-search]") !== null)
  await page.getByText("Боковой").click()
  await userEvent.keyboard("{Control>}f{/Control}")
  await expect.poll(searching).toEqual([false, true])
  await side.rerender({ sessionID: "other" })
  await expect.poll(searching).toEqual([false, false])

  // The side chat was used last, but once it is gone the shortcut has to fall back to the main
  // one.
  await side.unmount()
  await userEvent.keyboard("{Control>}f{/Control}")
  await expect.poll(searching).toEqual([true, false])
})
