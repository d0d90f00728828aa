/*
 * Drives the composer area in a browser with real keys, clicks and drops, against a scripted
 * desktop. A test scripts the desktop first, then shows the area and reads the results from the
 * returned props, the mocks and the page. Question tests feed requests through
 * QuestionAnswerState.sync, whose drafts outlive a single test and are therefore cleared before
 * each one. Answers of the desktop can be held back to check what happens when they come late.
 */
import { beforeEach, expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { questionDrafts } from "../../chat-state/question-drafts.svelte.ts"
import { answered } from "../../testing/app.ts"
import { axeViolations } from "../../testing/axe.ts"
import { button } from "../../testing/button.ts"
import { input, showArea } from "../../testing/composer-area.svelte.ts"
import { createDesktop, localWorkspace, questionRequest, workspace } from "../../testing/desktop.ts"
import { setTheme } from "../../testing/styles.ts"
import { QuestionAnswerState } from "../composer/question/question-answer-state.svelte.ts"
import { summarizeTodoProgress } from "./plan/todo-progress.ts"

const skill = (name: string) => ({ name, location: "", content: "" })
/**
 * The texts of the offered options in page order; empty when the list is closed.
 */
const offered = () =>
  page
    .getByRole("option")
    .elements()
    .map((row) => row.textContent.trim())
const queued = (id: string, prompt = id) => ({ id, prompt, attachments: [], stagedDocuments: [] })

/**
 * Names the accessibility rules that the page breaks on purpose, so that a test can expect an
 * empty list.
 */
const violations = (...intended: string[]) => axeViolations(document.body, intended)

/** Answers whether the composer took it. */
function drop(content: File | string) {
  const dataTransfer = new DataTransfer()
  if (typeof content === "string") dataTransfer.setData("text/plain", content)
  else dataTransfer.items.add(content)
  // dispatchEvent gives false when a handler prevented the default, so the negation is true for a
  // drop that was taken. The event must be cancelable for this to work.
  return !input.element().dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }))
}

test("Enter sends only a draft with content and a model; Shift+Enter grows the input up to its limit", async () => {
  createDesktop()
  const submit = vi.fn()
  const props = await showArea({ submit, focusRequest: 1 })
  // A lone space is no content, so this Enter must not send.
  await userEvent.keyboard(" {Enter}")
  props.modelID = ""
  // With the model gone, the last Enter must not send either, although there is text by now.
  await userEvent.keyboard("a{Shift>}{Enter}{/Shift}b{Enter}")
  // Two lines fit into 44 pixels. The twenty lines below would need more than the limit of 160.
  expect([props.prompt, input.element().clientHeight, submit.mock.calls.length]).toEqual([" a\nb", 44, 0])

  Object.assign(props, { modelID: "test-model", prompt: "a\n".repeat(20) })
  await userEvent.keyboard("{Enter}")
  expect([input.element().clientHeight, submit.mock.calls]).toEqual([160, [[]]])
})

test("during a run an empty composer stops it, and one with text steers or queues", async () => {
  createDesktop()
  // Each action has its own mock, so a click that also set off another one would show up in the
  // final check.
  const actions = { submit: vi.fn(), steer: vi.fn(), stopRun: vi.fn() }
  await showArea({ ...actions, running: true })
  await expect.element(button(/^Режим подтверждений/)).toBeDisabled()
  // Nothing has been typed yet, so the button stops the run. The letter typed next brings up the
  // buttons to steer and to queue.
  await button("Остановить выполнение").click()
  await userEvent.keyboard("a")
  await button(/^Steer/).click()
  await button("Добавить в очередь").click()
  for (const action of Object.values(actions)) expect(action.mock.calls).toEqual([[]])
})

test("a slash offers the project's skills, and the keys choose one without sending", async () => {
  createDesktop({}, { listSkills: () => ["Release", "deploy", "review"].map(skill) })
  const submit = vi.fn()
  const props = await showArea({ submit })
  // Escape closes the list but keeps the text, and the next letter opens it again.
  await userEvent.type(input, "/r{Escape}")
  expect(offered()).toEqual([])
  await userEvent.keyboard("E")
  // Case does not matter: "/rE" matches both "Release" and "review", but not "deploy".
  expect(offered()).toEqual(["/Release", "/review"])
  expect(await violations()).toEqual([])
  // Up from the first option wraps round to the last, "review". Enter then only fills in the name
  // and a space.
  await userEvent.keyboard("{ArrowUp}{Enter}")
  expect([props.prompt, offered(), submit.mock.calls]).toEqual(["/review ", [], []])
})

test("skills follow the workspace and its notices, never a late answer", async () => {
  const desktop = createDesktop({}, { listSkills: () => [skill("old")] })
  // Holds back the first answer until release is called, by which time the workspace has changed.
  const release = desktop.hold("listSkills")
  const props = await showArea({ prompt: "/" })
  desktop.script({ listSkills: () => [skill("new")] })
  props.workspace = localWorkspace("/other")
  await answered()
  release()
  // This notice is about the project of the former workspace, so it must not touch the list of
  // "/other".
  desktop.emit("onSkillsChanged", { scope: "project", workspace })
  await answered()
  // Neither the late answer with "old" nor the notice may replace the skills of the present
  // workspace.
  expect(offered()).toEqual(["/new"])

  // A global notice does concern this workspace, although it names another. The list changing to
  // "/old" shows that skills were asked for again.
  desktop.emit("onSkillsChanged", { scope: "global", workspace })
  await expect.poll(offered).toEqual(["/old"])
})

test("dropped files become tiles and chips that can be removed; dropped text is left to the field", async () => {
  createDesktop({}, { stageProjectDocuments: () => ({ imported: [{ name: "a.csv", path: "x" }], skipped: [] }) })
  const removeFileContext = vi.fn()
  const props = await showArea({ fileContexts: [{ path: "src/a.ts" }], removeFileContext })
  // Text is not taken, so the browser can insert it into the field itself. Both files are taken.
  expect([drop("текст"), drop(new File([], "a.csv")), drop(new File(["b"], "b.txt"))]).toEqual([false, true, true])
  await button("Убрать a.csv").click()
  // No text has been typed: what is attached is enough to send.
  await expect.element(button("Отправить")).toBeEnabled()
  for (const removed of ["b.txt", "src/a.ts из контекста"]) {
    await expect.element(input).toHaveFocus()
    // Moves the focus away, so that the next check proves that the removal brought it back to the
    // input.
    await userEvent.click(document.body)
    await button(`Убрать ${removed}`).click()
  }
  await expect.element(input).toHaveFocus()
  // Attachments and documents leave the props at once, while a file context is only reported to
  // the owner by its path.
  expect([props.attachments, props.stagedDocuments, removeFileContext.mock.calls]).toEqual([[], [], [["src/a.ts"]]])
})

// Answer drafts live outside the component, and two tests below use the same question id. Without
// this, text from one could appear in the other.
beforeEach(() => questionDrafts.forget(() => true))

test("a transcript and a file that arrive after a question go to the draft, not into the answer", async () => {
  const staged = { name: "a.csv", path: "new" }
  const desktop = createDesktop(
    {},
    { transcribeSpeech: () => "сказано", stageProjectDocuments: () => ({ imported: [staged], skipped: [] }) },
  )
  // Both requests stay open until the question has arrived, which is the order under test.
  const releases = [desktop.hold("transcribeSpeech"), desktop.hold("stageProjectDocuments")]
  const questionAnswer = new QuestionAnswerState(() => {})
  const props = await showArea({
    questionAnswer,
    prompt: "набрано ",
    stagedDocuments: [{ name: "b.csv", path: "old" }],
  })
  drop(new File([], "a.csv"))
  await button("Голосовой ввод").click()
  // Waits until the recording has a length before it is stopped.
  await expect.element(page.getByRole("timer")).not.toHaveTextContent("00:00")
  await button("Остановить и распознать").click()

  // From here the composer shows a question, while the transcript and the file are still on their
  // way.
  questionAnswer.sync([questionRequest("q", "ses")], [])
  for (const release of releases) release()
  // The transcript is added after the text already typed instead of replacing it.
  await expect.poll(() => props.prompt).toBe("набрано сказано")
  await expect.poll(() => props.stagedDocuments?.map(({ path }) => path)).toEqual(["old", "new"])
  await button("Свой ответ").click()
  // The answer field is empty, so nothing that came late has leaked into it.
  await expect.element(input).toHaveValue("")
  // While the user writes an answer of their own, a dropped file is not taken.
  expect(drop(new File([], "c.txt"))).toBe(false)
})

test("a question leaves the keys to a draft until the user turns to it, and gives the draft back", async () => {
  createDesktop({}, { listSkills: () => [skill("review")] })
  const [send, submit] = [vi.fn(), vi.fn()]
  const questionAnswer = new QuestionAnswerState(send)
  const props = await showArea({ questionAnswer, submit, prompt: "черн", focusRequest: 1 })
  const options = [{ label: "Да", description: "Сразу" }]
  // The first question takes free text. The second allows only its options, of which several may
  // be chosen.
  const questions = [
    { question: "Куда?", header: "Путь", options },
    { question: "Сейчас?", header: "", options, custom: false, multiple: true },
  ]
  questionAnswer.sync([questionRequest("q", "ses", questions)], [])
  await expect.element(button("Назад")).toBeDisabled()
  await userEvent.keyboard("овик{Enter}")
  // Enter sends the draft although a question is showing. The mock does not clear the prompt, so
  // the test does so itself.
  expect([props.prompt, submit.mock.calls, send.mock.calls]).toEqual(["черновик", [[]], []])
  props.prompt = ""
  await expect.element(input).toHaveValue("")
  await userEvent.keyboard("и ещё{Enter}")
  // Even an emptied draft keeps the keys, because the user has not turned to the question yet.
  expect([props.prompt, submit.mock.calls, send.mock.calls]).toEqual(["и ещё", [[], []], []])
  props.prompt = "черновик"
  // This click is what turns the input from the draft to the answer.
  await button("Свой ответ").click()
  await expect.element(button("Свой ответ")).not.toBeInTheDocument()
  // An answer offers no skills: "/re" is kept as typed, not completed to "/review", and Enter goes
  // on to the second question.
  await userEvent.keyboard("/re{Enter}")
  await expect.element(page.getByText("2/2")).toBeVisible()
  await expect.element(input).toHaveAttribute("placeholder", "Выберите вариант выше")
  await page.getByRole("region", { name: "Сейчас?" }).getByRole("button", { name: "Да Сразу" }).click()
  expect(await violations()).toEqual([])
  await button("Продолжить").click()
  // Answers go out together after the last question, one list for each in the order asked.
  expect(send.mock.calls).toEqual([["q", [["/re"], ["Да"]]]])

  // With no question left the input returns to the draft, which the answer did not change.
  questionAnswer.sync([], [])
  await expect.element(input).toHaveValue("черновик")
})

test("what is typed on after an answer does not answer the next question", async () => {
  createDesktop()
  const send = vi.fn()
  const questionAnswer = new QuestionAnswerState(send)
  const props = await showArea({ questionAnswer, focusRequest: 1 })
  const [first, next] = [questionRequest("first", "ses"), questionRequest("next", "ses")]
  questionAnswer.sync([first, next], [])
  // No draft was begun here, so the keys answer the question without a click.
  await userEvent.keyboard("Postgres{Enter}")
  // The first question is marked as answered but still listed, as in the moment before it goes
  // away.
  questionAnswer.sync([first, next], ["first"])
  await userEvent.keyboard("и ")
  questionAnswer.sync([next], [])
  // The next question is now showing, yet typing that began in the draft stays there.
  await userEvent.keyboard("тесты")
  expect([props.prompt, send.mock.calls]).toEqual(["и тесты", [["first", [["Postgres"]]]]])

  // Only this click gives the keys to the next question, and the draft survives its answer.
  await button("Свой ответ").click()
  await userEvent.keyboard("нет{Enter}")
  expect([props.prompt, send.mock.lastCall]).toEqual(["и тесты", ["next", [["нет"]]]])
})

test("the queue names its prompts, and its rows are moved, edited and removed by keyboard", async () => {
  createDesktop()
  const actions = { moveQueuedMessage: vi.fn(), editQueuedMessage: vi.fn(), removeQueuedMessage: vi.fn() }
  // It has no text, so the queue must name it by its document.
  const documentOnly = { ...queued("c", ""), stagedDocuments: [{ name: "отчёт.xlsx", path: "x" }] }
  const props = await showArea({ ...actions, queuedMessages: [queued("a"), queued("b"), documentOnly] })
  // The header names one prompt and counts the other two.
  await expect.element(button(/^В очереди/)).toHaveTextContent("В очереди отчёт.xlsx +2")
  await userEvent.keyboard("{Tab}")
  await expect.element(button(/^В очереди/)).toHaveFocus()
  await userEvent.keyboard("{Enter}")
  // Settles the unfolding, too. The buttons inside a draggable row are intended.
  expect(await violations("nested-interactive")).toEqual([])
  // Enter picks up the first row, the arrow moves it down one place, and the second Enter drops it
  // at index 1.
  await userEvent.keyboard("{Tab}{Enter}{ArrowDown}{Enter}")
  await expect.poll(() => actions.moveQueuedMessage.mock.calls).toEqual([["a", 1]])
  // Visits two neighbouring buttons of the same row. The final "x" lands in the draft, which shows
  // that the focus has gone back to the input.
  await userEvent.keyboard("{Tab}{Tab}{Tab}{Enter}{Shift>}{Tab}{/Shift}{Enter}x")
  expect([actions.editQueuedMessage.mock.calls, actions.removeQueuedMessage.mock.calls]).toEqual([[["a"]], [["a"]]])
  expect(props.prompt).toBe("x")
})

test("an unfolded plan shows its current step, however long it is", async () => {
  createDesktop()
  // Steps 0 to 29 are completed, so step 30 is the first one open and counts as the current one.
  // It lies far below the top of the list.
  const steps = Array.from({ length: 40 }, (_, n) => ({
    content: `шаг ${n}`,
    status: n < 30 ? "completed" : "pending",
  }))
  const todoProgress = summarizeTodoProgress({ status: "completed", input: "", output: JSON.stringify(steps) })
  await showArea({ todoProgress })
  await button(/^План/).click()
  // A ratio of 1 asks for the whole row to be visible, not just its edge.
  await expect.element(page.getByRole("listitem").filter({ hasText: "шаг 30" })).toBeInViewport({ ratio: 1 })
  expect(await violations()).toEqual([])
})

test.each(["light", "dark"] as const)("the bands are accessible in the %s theme", async (theme) => {
  createDesktop()
  setTheme(theme)
  // One step in each status, so that the look of all three is checked in both themes.
  const output = JSON.stringify(["completed", "in_progress", "pending"].map((status) => ({ content: status, status })))
  const todoProgress = summarizeTodoProgress({ status: "completed", input: "", output })
  await showArea({ todoProgress, showProjectSelector: true, queuedMessages: [queued("раз")], headerLabel: "Правка" })
  await button(/^План/).click()
  expect(await violations()).toEqual([])
})
