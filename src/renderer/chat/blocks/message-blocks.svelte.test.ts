/*
 * Renders message blocks and permission cards in a real browser and works them as a user would, by
 * role and accessible name. Most tests fold raw blocks first, then rerender with changed props to
 * imitate a message that is still streaming. What the components hand back is read from mocked
 * callbacks or the scripted desktop.
 */
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-svelte"
import type { PresentedBlock } from "../../chat-state/presented-message.ts"
import { shellInfo } from "../../state/shell-info.svelte.ts"
import { axeViolations } from "../../testing/axe.ts"
import { compactionBlock, permissionRequest, reasoningBlock, taskBlock, textBlock } from "../../testing/records.ts"
import { scriptDesktop } from "../../testing/scripted-desktop.ts"
import "../../testing/styles.ts"
import { bash, call, edit, failed, read, running } from "../../testing/tool-calls.ts"
import { groupMessageBlocks } from "./display-blocks.ts"
import MessageBlocks from "./message-blocks.svelte"
import PermissionRequestCard from "./permission-request-card.svelte"

/**
 * Takes the first display block only, so the blocks passed in must fold into a single run.
 */
const folded = (...blocks: PresentedBlock[]) => groupMessageBlocks(blocks)[0]!
const button = (name: string | RegExp) => page.getByRole("button", { name })
const expanded = (name: string) => button(name).element().getAttribute("aria-expanded")

test("a summary builds its calls when opened, opens into their payloads, and keeps them while it grows", async () => {
  const openFile = vi.fn()
  const calls = [
    ...["a.ts", "b.ts", "c.ts"].map((name) => read(`src/${name}`, { output: `1| in ${name}` })),
    bash("npm test", { output: "26 passed" }),
    edit("d.ts", { ...failed, output: "No such text" }),
  ]
  const view = await render(MessageBlocks, { block: folded(...calls), openFile })
  // While the summary is closed its calls are not in the page at all, which keeps long messages
  // cheap to render.
  expect(view.container.textContent).not.toContain("a.ts")

  await button("Прочитал 3 файла и выполнил команду").click()
  await button(/Прочитал.*b\.ts/).click()
  await button("Выполнение команды npm test").click()
  await button(/Не удалось изменить.*d\.ts/).click()
  // A further call yields a new summary object. The details opened above must survive that, so the
  // component may not be rebuilt when its block is replaced.
  await view.rerender({ block: folded(...calls, call("grep")) })
  for (const text of ["in b.ts", "26 passed", "No such text"]) {
    await expect.element(page.getByText(text)).toBeVisible()
  }
  await button("Открыть в редакторе").first().click()
  // The label shows just the file name, but the callback must get the whole path, and only once.
  expect(openFile.mock.calls).toEqual([["src/b.ts"]])
  await expect.poll(() => axeViolations()).toEqual([])

  await button("Скрыть").click()
  // The button that was clicked goes away with the opened part, so keyboard focus has to return to
  // the summary.
  await expect.element(button(/^Прочитал 3 файла/)).toHaveFocus()
  // Once built, the calls stay in the document after closing; `inert` keeps them out of reach of
  // focus and assistive technology.
  expect(page.getByText("26 passed").element().closest("[inert]")).not.toBeNull()
})

test("a summary of nothing but failures names them", async () => {
  await render(MessageBlocks, { block: folded(bash("x", failed), call("write", {}, failed)) })
  // The second phrase loses its capital letter when it is joined to the first with "и".
  await expect.element(button("Команда завершилась с ошибкой и не удалось отредактировать файл")).toBeVisible()
})

test("a command shimmers and counts its seconds only while its message is live", async () => {
  const block = bash("sleep 99", { ...running, startedAt: Date.now() - 12_000 })
  const view = await render(MessageBlocks, { block, active: true })
  // The command started 12 seconds ago. The pattern takes 10 to 59 seconds, so a slow run does not
  // fail the test.
  await expect.element(button(/Выполнение команды [1-5]\d сек/)).toBeVisible()
  expect(document.querySelector(".shimmer")).not.toBeNull()
  // The block itself still says it is running; only `active` changes, and that alone must stop the
  // counter and the shimmer.
  await view.rerender({ active: false })
  await expect.element(button("Выполнение команды sleep 99")).toBeVisible()
  expect(document.querySelector(".shimmer")).toBeNull()
})

test("one click opens the output of a command that stands alone", async () => {
  await render(MessageBlocks, { block: bash("npm test", { output: "26 passed" }) })
  await button("Выполнение команды npm test").click()
  await expect.element(page.getByText("26 passed")).toBeVisible()
})

test("streaming reasoning opens, follows its text and closes, but yields to the user", async () => {
  // Each call makes new block objects, as streaming does, so an effect that depended on the object
  // instead of its values would run again at each step.
  const thought = (lines: number, live = true) => folded(reasoningBlock("r", "Мысль\n".repeat(lines), live))
  const view = await render(MessageBlocks, { block: thought(1), active: true })
  await view.rerender({ block: thought(40) })
  // Forty lines are taller than the box, so a large scroll offset shows that it keeps to the
  // newest line.
  await expect.poll(() => document.querySelector(".box")?.scrollTop).toBeGreaterThan(600)
  await view.rerender({ block: thought(40, false) })
  expect(expanded("Размышления")).toBe("false")

  // Streaming starts again here, which reopens the section, so the click below closes it. One more
  // line changes neither `streaming` nor `active`, and the user's choice holds.
  await view.rerender({ block: thought(41) })
  await button("Размышления").click()
  await view.rerender({ block: thought(42) })
  expect(expanded("Размышления")).toBe("false")
})

test("a compaction in a completed message is done, and without a summary cannot be opened", async () => {
  const view = await render(MessageBlocks, { block: compactionBlock("c", { auto: false }), messageCompleted: true })
  expect(view.container.textContent).toMatch(/Контекст оптимизирован\s+Вручную/)
  // With no summary to show there must be no button, not merely a disabled one.
  expect(page.getByRole("button").query()).toBeNull()
})

test("answered questions show their choices; a mismatch shows nothing", async () => {
  // The first question has no header and the second gets an empty list of answers, so one render
  // covers both gaps: no header is shown, and "Ответ не выбран" stands in for a choice.
  const questions = [{ question: "Куда?" }, { question: "Когда?", header: "Срок" }]
  const answered = (answers: string[][]) => call("question", { questions }, { metadata: { answers } })
  const view = await render(MessageBlocks, { block: answered([["Домой"], []]) })
  expect(view.container.textContent).toMatch(/Куда\?\s+Домой\s*Когда\?\s+Срок\s+Ответ не выбран/)
  // One list of answers for two questions cannot be paired, so `answeredQuestions` returns an
  // empty list and the block renders no text.
  await view.rerender({ block: answered([["Домой"]]) })
  expect(view.container.textContent.trim()).toBe("")
})

test("the billing notice opens the pricing page", async () => {
  const desktop = scriptDesktop({ openExternal: () => true })
  // The notice builds its link from `websiteUrl` in this shared state, so it has to be set before
  // the click.
  shellInfo.current = { mode: "app", platform: "linux", websiteUrl: "https://example.com" }
  await render(MessageBlocks, { block: { id: "b", type: "billing", message: "" } })
  await button("Пополнить баланс").click()
  expect(desktop.calls("openExternal").flat()).toEqual(["https://example.com/pricing"])
})

test("an open sub-agent's card follows its calls and words", async () => {
  // The child reports no status of its own, so the task counts as running because its block is.
  const task = (...activity: PresentedBlock[]) =>
    taskBlock("t", "child", { ...running, subtask: { sessionID: "child", background: false, activity } })
  const view = await render(MessageBlocks, { block: task(read("b.txt")), active: true })
  // The headline puts the latest call in the active form, even though this read has already
  // finished.
  await button(/Читаю файл/).click()
  await view.rerender({ block: task(read("b.txt"), textBlock("x", "Нашёл")) })
  await expect.element(page.getByText("Нашёл")).toBeVisible()
})

test("a nested sub-agent's request is answered while the cards are closed", async () => {
  const replyToPermission = vi.fn()
  const activity = [taskBlock("inner", "grandchild")]
  // The "own" request belongs to a session that neither card shows, so only "deep" gets buttons.
  // If both were shown, the click below would match two and fail.
  await render(MessageBlocks, {
    block: taskBlock("outer", "child", { subtask: { sessionID: "child", background: false, activity } }),
    pendingPermissions: [permissionRequest("own", "parent"), permissionRequest("deep", "grandchild")],
    replyToPermission,
  })
  await button("Отклонить").click()
  expect(replyToPermission.mock.calls).toEqual([["deep", { reply: "reject" }]])
})

test("what may run commands is asked about in words of its own, and allowed once only", async () => {
  const reply = vi.fn()
  // `asCommand` replaces the usual heading for "edit", and an empty `always` leaves nothing that
  // could be allowed for longer.
  const fields = { permission: "edit", patterns: [".git/config"], always: [], metadata: { asCommand: true } }
  await render(PermissionRequestCard, { request: permissionRequest("p", "a", fields), reply })
  await expect
    .element(page.getByText("Нужно разрешение на изменение файлов, которые задают команды и права"))
    .toBeVisible()
  await button("Разрешить").click()
  expect(page.getByText("До перезапуска").elements()).toEqual([])
  // The button that opens the menu has the same name, so the search is limited to the dialog.
  await page.getByRole("dialog").getByRole("button", { name: "Разрешить" }).click()
  expect(reply.mock.calls).toEqual([[{ reply: "once" }]])
})

test("a permission is given once from the menu, and for good only after a confirmation", async () => {
  const reply = vi.fn()
  const view = await render(PermissionRequestCard, { request: permissionRequest("p", "a"), reply })
  // Opens the menu and picks from it. Both steps are scoped, as "Разрешить" names a button in each
  // place.
  const choose = async (name: string) => {
    await page.getByRole("region", { name: "Запрос разрешения" }).getByRole("button", { name: "Разрешить" }).click()
    await page.getByRole("dialog", { name: "Варианты разрешения" }).getByRole("button", { name }).click()
  }
  await expect.element(page.getByText("Нужно разрешение на выполнение команды")).toBeVisible()

  await choose("До перезапуска")
  await expect.element(page.getByText("Вельто разрешит эти правила до перезапуска приложения: npm *.")).toBeVisible()
  // Leaving the confirmation must send nothing; the list of replies at the end would show an extra
  // "always" first.
  await userEvent.keyboard("{Escape}")
  await choose("Разрешить")
  // The menu has to be gone before `choose` opens it again, or the next click could meet the old
  // one.
  await expect.poll(() => document.querySelector(".dropdown-menu")).toBeNull()
  await choose("До перезапуска")
  await page.getByLabelText("Разрешить до перезапуска приложения?").getByRole("button", { name: "Разрешить" }).click()
  expect(reply.mock.calls).toEqual([[{ reply: "once" }], [{ reply: "always" }]])

  // While a reply is on its way both buttons are disabled, so a second answer cannot be sent.
  await view.rerender({ busy: true })
  const buttons = [...view.container.querySelectorAll("button")]
  expect(buttons.map((element) => [element.textContent.trim(), element.disabled])).toEqual([
    ["Отправляем…", true],
    ["Отправляем…", true],
  ])
})
