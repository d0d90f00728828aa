// The work with the agent by keyboard alone, in the real window: no pointer, and no focus set by the test. On the way,
// axe judges each state in both themes, and the console must hold no error.
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import type { Locator } from "playwright"
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest"
import { seriousViolations } from "./testing/axe.ts"
import { type ChatScreen, openProject } from "./testing/chat.ts"
import { gate, type SignedInApp, type Step, startSignedIn } from "./testing/signed-in.ts"

/**
 * A byte order mark, a CR LF ending and no line break at the end, kept as bytes: the revert must
 * give back exactly these.
 */
const NOTES = Buffer.from("\uFEFFпервая\r\nвторая")
/**
 * Bounds the search in `reach`, so that an element outside the tab order gives an error that names
 * it instead of an endless loop.
 */
const MAX_TABS = 80
/** The colours of code are the user's choice. */
const CODE_COLOURS = ".code-block code, .code-panel code"

let it: SignedInApp
let chat: ChatScreen
const consoleErrors: string[] = []

beforeAll(async () => {
  it = await startSignedIn({ files: { "a.txt": "альфа\n", "b.txt": "бета\n", "c.txt": "гамма\n", "notes.txt": NOTES } })
  // Collects through the whole file; the check after each test empties the list, so an error is
  // charged to the test in which it came up.
  it.app.page.on("console", (message) => message.type() === "error" && consoleErrors.push(message.text()))
  chat = await openProject(it)
})
afterAll(() => it?.close())
// Each test starts in a new chat, which is opened by keyboard as well. Waiting for the log to go
// keeps a test from finding the answers of the one before.
beforeEach(async () => {
  await activate(chat.button("Новый чат").first())
  await chat.log.waitFor({ state: "detached" })
})
// `splice(0)` returns the entries and empties the list in one step, so a failure here doesn't
// repeat in the tests that follow.
afterEach(() => expect([...consoleErrors.splice(0), ...it.app.pageErrors.splice(0)]).toEqual([]))

const call = (tool: string, input: object): Step => ({ tool, input })
const press = (key: string) => chat.page.keyboard.press(key)
const inProject = (name: string) => join(it.project.path, name)

/**
 * Goes on from wherever the focus is, and looks before it presses, so a target that already has
 * the focus costs no key. Callers pass "Shift+Tab" for what lies before the current place, such as
 * the transcript when the focus is in the composer.
 */
async function reach(target: Locator, key: "Tab" | "Shift+Tab" = "Tab") {
  await target.waitFor()
  for (let presses = 0; presses < MAX_TABS; presses++) {
    if (await target.evaluate((element) => element === document.activeElement)) return
    await press(key)
  }
  throw new Error(`${key} does not reach ${target}`)
}

async function activate(target: Locator, key?: "Shift+Tab") {
  await reach(target, key)
  await press("Enter")
}

async function type(text: string) {
  await reach(chat.input)
  await chat.page.keyboard.type(text)
}

async function send(prompt: string) {
  await type(prompt)
  await press("Enter")
}

/**
 * The theme follows the emulated system setting, so the class on the root is awaited before axe
 * looks; otherwise it could judge the old colours. The soft check lets the light theme be judged
 * even when the dark one has failed.
 */
async function expectAccessible() {
  for (const colorScheme of ["dark", "light"] as const) {
    await chat.page.emulateMedia({ colorScheme })
    await chat.page.locator(colorScheme === "dark" ? "html.dark" : "html:not(.dark)").waitFor()
    const found = await seriousViolations(chat.page, [CODE_COLOURS])
    // A row of the queue is dragged as a whole and has buttons of its own.
    const unintended = found.filter((line) => !/^nested-interactive: [^>]*dnd-draggable/.test(line))
    expect.soft(unintended, colorScheme).toEqual([])
  }
}

test("an answer streams, and is followed until the user scrolls up", async () => {
  await expectAccessible()
  // The gates cut the answer into three parts, so the test can act while it is certainly
  // unfinished: it types before the second part and scrolls before the third.
  const [typed, more] = [gate(), gate()]
  // Forty short paragraphs, numbered 0 to 39, so that "39." marks the end of a part. They should
  // be taller than the window, or there would be nothing to scroll.
  const lines = (word: string) => Array.from({ length: 40 }, (_, index) => `${word} ${index}.\n\n`).join("")
  const rich = "| Код | Действие |\n|---|---|\n| 503 | [Повторить](https://a.example) |\n\n```ts\nconst a = 4\n```\n\n"
  it.endpoint.reply([
    { text: lines("Первый") },
    typed,
    { text: lines("Ещё") },
    more,
    { text: `${lines("Второй")}${rich}Конец.` },
  ])
  await send("Расскажи")
  await chat.answers.getByText("Первый 39.").waitFor()
  await expect.poll(chat.distanceFromEnd).toBeLessThanOrEqual(2)
  // A key typed into the composer must not count as scrolling away: after it the next part still
  // has to be followed to the end.
  for (const key of ["a", "Backspace"]) await press(key)
  typed.open()
  await chat.answers.getByText("Ещё 39.").waitFor()
  await expect.poll(chat.distanceFromEnd).toBeLessThanOrEqual(2)

  await reach(chat.scroller, "Shift+Tab")
  await press("PageUp")
  await expect.poll(chat.distanceFromEnd).toBeGreaterThan(200)
  more.open()
  await chat.answered("Конец.")
  // The distance grows from over 200 to over 1,000 px because the text is added below while the
  // view stays where the user left it.
  await expect.poll(chat.distanceFromEnd).toBeGreaterThan(1000)
  await activate(chat.button("Прокрутить вниз"), "Shift+Tab")
  await expect.poll(chat.distanceFromEnd).toBeLessThanOrEqual(2)
  await expectAccessible()
})

test("folded steps and a sub-agent's card open", async () => {
  const held = gate()
  // The first reply reads three files at once, and the next three run a command, try an edit and
  // start the sub-agent. The sub-agent takes the two replies after that, and the last one ends the
  // chat's own turn.
  it.endpoint.reply(["a.txt", "b.txt", "c.txt"].map((filePath) => call("read", { filePath })))
  it.endpoint.reply([call("bash", { command: "echo вывод-$((6*7))", description: "Эхо" })])
  // The old text isn't in the file, so this edit fails; its step must open and show its input all
  // the same.
  it.endpoint.reply([call("edit", { filePath: "a.txt", oldString: "такого нет", newString: "и не будет" })])
  it.endpoint.reply([call("task", { description: "Разведка", prompt: "Найди бету", subagent_type: "general" })])
  it.endpoint.reply([call("read", { filePath: "b.txt" })])
  it.endpoint.reply([held, { text: "Бета найдена" }])
  it.endpoint.reply([{ text: "Готово." }])
  await send("Осмотрись")

  // The gate holds the sub-agent after its read, so its card is examined while it is still at
  // work.
  await chat.answers.locator("[data-subtask-progress]").getByText("b.txt").waitFor()
  await reach(chat.answers.getByRole("button", { name: "Прочитал 3 файла и выполнил команду" }), "Shift+Tab")
  const closed = chat.answers.getByRole("button", { expanded: false })
  // An opened step no longer matches `closed`, so `first()` moves on to the next one. Steps that
  // appear inside an opened one are found too, and the loop ends when nothing is folded.
  while (await closed.count()) await activate(closed.first())
  // "вывод-42" can come only from the command's output, as the command itself spells it
  // `$((6*7))`.
  for (const payload of ["альфа", "гамма", "вывод-42", "и не будет", "oldString", "Читаю файл"])
    await expect.poll(() => chat.answers.innerText()).toContain(payload)
  await expectAccessible()
  held.open()
  await chat.answered("Готово.")
})

test("queued prompts are reordered, a run is stopped, and a turn is taken back", async () => {
  const held = gate()
  // The endpoint serves the whole file, so the requests of earlier tests are skipped by their
  // number.
  const earlier = it.endpoint.requests.length
  it.endpoint.reply([{ text: "Начинаю" }, held])
  await send("Начни")
  await chat.answers.getByText("Начинаю").waitFor()
  await send("раз")
  await send("два")
  await activate(chat.button(/^В очереди/), "Shift+Tab")
  await expectAccessible()
  const rows = chat.composer.locator("[data-dnd-draggable]")
  await reach(rows.filter({ hasText: "два" }))
  // Space picks the row up, the arrow moves it over the one before, and the second Space drops it.
  for (const key of ["Space", "ArrowUp", "Space"]) await press(key)
  await expect.poll(() => rows.first().innerText()).toContain("два")

  // Queued before the gate opens, since the first waiting prompt is sent as soon as the run ends.
  it.endpoint.reply([{ text: "Сделал" }])
  it.endpoint.reply([{ text: "Продолжаю" }, gate()])
  held.open()
  await chat.answers.getByText("Продолжаю").waitFor()
  // The last message of a request is the prompt that caused it, so this is the order in which the
  // prompts reached the model: the moved "два" comes before "раз".
  const prompts = it.endpoint.requests.slice(earlier).map(({ body }) => body.messages.at(-1).content)
  expect(prompts).toEqual(["Начни", "два", "раз"])
  await activate(chat.stopButton)
  await chat.answered("Продолжаю")
  expect(await chat.page.locator("[aria-label=Уведомления] p").allInnerTexts()).toEqual([])

  it.endpoint.reply([call("read", { filePath: "notes.txt" })])
  it.endpoint.reply([call("edit", { filePath: "notes.txt", oldString: "вторая", newString: "другая" })])
  it.endpoint.reply([{ text: "Заменил." }])
  await send("Замени")
  await chat.answered("Заменил.")
  expect(readFileSync(inProject("notes.txt"), "utf8")).toContain("другая")
  await activate(chat.button("Откатить последнее действие"), "Shift+Tab")
  // The first button only asks for confirmation. The second is reached but not yet pressed, so
  // that axe can judge the open question.
  await reach(chat.button("Откатить действие"))
  await expectAccessible()
  await press("Enter")
  await chat.prompts.getByText("Замени").waitFor({ state: "detached" })
  // Compared as bytes, so a lost mark or a changed line ending would show.
  expect(readFileSync(inProject("notes.txt"))).toEqual(NOTES)
})

test("two questions are answered, and the draft comes back", async () => {
  const held = gate()
  const options = ["Синий", "Красный"].map((label) => ({ label, description: "Вариант" }))
  const questions = ["Какой цвет?", "Какое имя?"].map((question) => ({ question, header: "Выбор", options }))
  // The gate holds the questions back until the draft is typed, so they are certain to arrive over
  // an unsent text.
  it.endpoint.reply([{ text: "Спрошу" }, held, call("question", { questions })])
  it.endpoint.reply([{ text: "Учёл" }])
  await send("Спроси")
  await type("черновик")
  held.open()

  await activate(chat.button("Красный Вариант"), "Shift+Tab")
  await expectAccessible()
  await activate(chat.button("Далее"))
  await chat.composer.getByText("2/2").last().waitFor()
  // The second question is answered in words of one's own, typed into the same field that held the
  // draft.
  await type("Мурка")
  await activate(chat.button("Продолжить", chat.composer))
  await chat.answered("Учёл")
  // The answers go back to the model as the result of its call, in the order of the questions; the
  // `s` flag allows line breaks between them.
  expect(it.endpoint.requests.at(-1)?.body.messages.at(-1).content).toMatch(/Красный.*Мурка/s)
  expect(await chat.input.inputValue()).toBe("черновик")
})

test("a command waits for consent: refused it stays unrun, allowed it runs", async () => {
  await activate(chat.button(/^Режим подтверждений/))
  await expectAccessible()
  await activate(chat.button(/^Спрашивать/))
  await chat.button("Режим подтверждений: Спрашивать").waitFor()

  // Both calls have one id, as some models give them: still there is one card.
  const touch = (name: string): Step => ({
    tool: "bash",
    id: "call_0",
    input: { command: `touch ${name}`, description: "Создать" },
  })
  // The locator must match a single card, or its buttons would be ambiguous and the step would
  // fail; that is how a doubled card would show.
  const card = chat.log.getByRole("region", { name: "Запрос разрешения" })
  it.endpoint.reply([touch("refused")])
  await send("Создай файл")
  await activate(chat.button("Отклонить", card), "Shift+Tab")
  // No further reply is scripted after the refusal: the run has to end by itself, which the return
  // of the send button shows.
  await chat.button("Отправить").waitFor()

  it.endpoint.reply([touch("allowed")])
  it.endpoint.reply([{ text: "Создал" }])
  await send("Тогда другой")
  await activate(chat.button("Разрешить", card), "Shift+Tab")
  await expectAccessible()
  // The button on the card opens a dialog of choices, and the consent is given there, by a button
  // of the same name.
  await activate(chat.button("Разрешить", chat.page.getByRole("dialog", { name: "Варианты разрешения" })))
  await chat.answered("Создал")
  expect(["refused", "allowed"].map((name) => existsSync(inProject(name)))).toEqual([false, true])
})
