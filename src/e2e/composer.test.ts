// What the user gives the agent through the composer, in the real window over the real host and agent server:
// queued prompts, consent, answers, pictures and speech. The model is scripted.
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import type { Locator } from "playwright"
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from "vitest"
import { type ChatScreen, openProject } from "./testing/chat.ts"
import { gate, type SignedInApp, type Step, startSignedIn } from "./testing/signed-in.ts"

/**
 * A step that does not end by itself: the model's answer stays open until a stop or a steer aborts
 * the request.
 */
const UNTIL_STOPPED: Step = { pause: Number.POSITIVE_INFINITY }

/**
 * One app and one window serve all the tests here, so what a test leaves behind, such as files in
 * the project or the approval mode, is still there for the next.
 */
let it: SignedInApp
let chat: ChatScreen
/**
 * The endpoint's list of requests grows over the whole run of these tests. This is its length at
 * the start of the current test, and `requests` cuts off what lies before it.
 */
let earlierRequests = 0

beforeAll(async () => {
  it = await startSignedIn()
  chat = await openProject(it)
})
// The `?.` covers a `beforeAll` that failed before `it` was set; without it a second error would
// hide the first.
afterAll(() => it?.close())
beforeEach(async () => {
  await chat.newChat()
  earlierRequests = it.endpoint.requests.length
})
// `splice(0)` empties the list while reading it, so a page error fails the test during which it
// arose and not the ones after it.
afterEach(() => expect(it.app.pageErrors.splice(0)).toEqual([]))

const requests = () => it.endpoint.requests.slice(earlierRequests)
/** The last message of every request to the model: a prompt or a tool's result. */
const sent = () => requests().map(({ body }) => body.messages.at(-1).content)
const toast = (text: string) => chat.page.locator("[aria-label=Уведомления] p").filter({ hasText: text })
const inProject = (name: string) => join(it.project.path, name)

/**
 * Waiting for the first text proves that the run is under way. Prompts sent after this go to the
 * queue, as long as one of the `rest` steps holds the answer open.
 */
async function startRun(...rest: Step[]) {
  it.endpoint.reply([{ text: "Начинаю" }, ...rest])
  await chat.send("Начни")
  await chat.answers.getByText("Начинаю").waitFor()
}

describe("the queue", () => {
  const rows = () => chat.composer.getByRole("list", { name: "Все сообщения в очереди" }).locator("[data-dnd-handle]")
  const row = (text: string) => chat.composer.locator("[data-dnd-draggable]").filter({ hasText: text })
  const queued = async () => (await rows().allTextContents()).map((text) => text.trim())

  // Needs a run in progress, or the prompts would be sent instead of queued. It ends by waiting
  // for the animations of the composer, because `dragBelow` measures rows and a row still moving
  // would be missed. `allSettled` is used since `finished` rejects when an animation is cancelled.
  async function queue(...prompts: string[]) {
    for (const prompt of prompts) await chat.send(prompt)
    await chat.button(/^В очереди/).click()
    await expect.poll(queued).toEqual(prompts)
    await chat.composer.evaluate((area) =>
      Promise.allSettled(area.getAnimations({ subtree: true }).map(({ finished }) => finished)),
    )
  }

  async function dragBelow(item: Locator, target: Locator) {
    await item.hover({ position: { x: 40, y: 14 } })
    // Measured before the button goes down, as a drag may shift the rows.
    const box = (await target.boundingBox())!
    await chat.page.mouse.down()
    // Two pixels above the lower edge puts the pointer in the bottom half of the target, so the
    // item lands after it. The eight steps give the page a series of moves, as a hand would,
    // instead of one jump.
    await chat.page.mouse.move(box.x + 40, box.y + box.height - 2, { steps: 8 })
    await chat.page.mouse.up()
  }

  test("prompts typed during a run are sent in the order they were dragged into, by pointer and keyboard", async () => {
    // The gate keeps the first answer unfinished while the queue is being sorted; `held.open()`
    // lets it end.
    const held = gate()
    await startRun(held)
    await queue("раз", "два", "три")
    await dragBelow(row("раз"), row("три"))
    await expect.poll(queued).toEqual(["два", "три", "раз"])
    await row("три").focus()
    // Space lifts the focused row, the arrow moves it up one place and the second Space drops it:
    // "два, три, раз" becomes "три, два, раз".
    for (const key of ["Space", "ArrowUp", "Space"]) await chat.page.keyboard.press(key)
    await expect.poll(queued).toEqual(["три", "два", "раз"])

    // One reply for each queued prompt. They are laid ready before the gate opens, because the
    // queue starts as soon as the first answer ends.
    for (const text of ["Первый", "Второй", "Последний"]) it.endpoint.reply([{ text }])
    held.open()
    await chat.answered("Последний")
    // Four requests, each seen by its last message: the prompt that started the run, then the
    // queue in its sorted order.
    expect(sent()).toEqual(["Начни", "три", "два", "раз"])
    await chat.button(/^В очереди/).waitFor({ state: "detached" })
  })

  test("a steer stops the run and goes before the queue", async () => {
    await startRun(UNTIL_STOPPED)
    await queue("потом")
    for (const text of ["Переключился", "Последний"]) it.endpoint.reply([{ text }])
    await chat.input.fill("срочно")
    await chat.composer.locator("form").getByRole("button", { name: "Steer" }).press("Enter")
    await chat.answered("Последний")
    expect(sent()).toEqual(["Начни", "срочно", "потом"])
    // The first answer would have gone on without end, so the steer could be sent after it just
    // because its request was aborted.
    expect(requests()[0]?.isAborted).toBe(true)
  })

  test("a stop ends the run without an error", async () => {
    await startRun(UNTIL_STOPPED)
    await chat.stopButton.press("Enter")
    await chat.button("Отправить").waitFor()
    await chat.answered("Начинаю")
    // Polled, as the window can show the stop before the endpoint notices that the connection is
    // gone.
    await expect.poll(() => requests()[0]?.isAborted).toBe(true)
    expect(await toast("Ошибка").allInnerTexts()).toEqual([])
  })

  test("a stop while a busy model is waited for is a stop: the queue waits, and the task can be resumed", async () => {
    // `startRun` would not do here: it waits for a text, and this request is refused before there
    // is one. The minute in `retry-after` keeps the run waiting for longer than the test needs.
    it.endpoint.refuse({ status: 429, headers: { "retry-after": "60" } })
    await chat.send("Начни")
    await expect.poll(() => requests().length).toBe(1)
    await queue("потом")
    await chat.stopButton.press("Enter")
    await chat.button("Возобновить задачу").waitFor()
    expect(await queued()).toEqual(["потом"])
    // Still the one refused request: neither a retry nor the queued prompt has been sent.
    expect(requests()).toHaveLength(1)
  })

  test("after a failed answer the queue waits for the user", async () => {
    const held = gate()
    // The tool call makes the run ask the model a second time, with the file's text. That second
    // request is the one refused below, so the failure comes after the prompt was queued.
    await startRun(held, { tool: "read", input: { filePath: "README.md" } })
    await queue("потом")
    it.endpoint.refuse({ status: 403, body: { error: { message: "Модель отказала" } } })
    held.open()
    await chat.page.getByText("Модель отказала").first().waitFor()
    await chat.button("Отправить").waitFor()
    expect(await queued()).toEqual(["потом"])

    // Had the queue gone on by itself, its prompt would reach the model before this one.
    for (const text of ["Снова здесь", "Последний"]) it.endpoint.reply([{ text }])
    await chat.send("ещё раз")
    await chat.answered("Последний")
    // The first two requests are skipped: "Начни" and the result of the read. What is left shows
    // the new prompt going first and the queue following once an answer has succeeded.
    expect(sent().slice(2)).toEqual(["ещё раз", "потом"])
  })
})

describe("attachments and speech", () => {
  test("a pasted picture reaches the model as JPEG", async () => {
    // The picture is made inside the page, since a `File` and a `DataTransfer` can't be handed
    // over from the test. `convertToBlob` gives PNG by default, so the JPEG expected below must
    // come from a conversion in the composer.
    await chat.input.evaluate(async (field) => {
      const { canvas } = new OffscreenCanvas(64, 48).getContext("2d")!
      const clipboardData = new DataTransfer()
      clipboardData.items.add(new File([await canvas.convertToBlob()], "снимок.png", { type: "image/png" }))
      field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }))
    })
    // The attachment already bears the new extension, which shows that the conversion is done
    // before the prompt is sent.
    await chat.button("Открыть снимок.jpg", chat.composer).waitFor()
    it.endpoint.reply([{ text: "Вижу" }])
    await chat.send("Что здесь?")
    await chat.answered("Вижу")
    // The pattern looks at the start of the data as well as the media type, so a PNG merely
    // labelled as JPEG would fail.
    expect(sent()[0]).toContainEqual({
      type: "image_url",
      image_url: { url: expect.stringMatching(/^data:image\/jpeg;base64,\/9j\//) },
    })
  })

  test("of picked files an 11 MiB text is refused, and a document is saved into the project", async () => {
    await chat.button("Дополнительные действия").click()
    // The wait for the file chooser starts before the click; the other way round, the event could
    // pass unheard.
    const [picker] = await Promise.all([chat.page.waitForEvent("filechooser"), chat.button("Добавить файлы").click()])
    // The text is 11,534,336 bytes, above the limit of 10 MB for one attachment, while the table
    // is a few bytes. Picking both at once shows that one refusal doesn't take the other file with
    // it.
    const files = { "log.txt": "a".repeat(11 * 1024 * 1024), "цены.csv": "чай,5\n" }
    const folder = temporaryFolder(files)
    await picker.setFiles(Object.keys(files).map((name) => join(folder, name)))
    await toast("остальных вложений — 10 МБ, а общий размер — 20 МБ. Не добавлено файлов: 1.").waitFor()
    expect(await chat.button("Убрать log.txt").count()).toBe(0)
    // The title holds the path of the stored copy relative to the project, which `inProject` turns
    // into a full one.
    const stored = await chat.composer.getByRole("listitem").filter({ hasText: "цены.csv" }).getAttribute("title")
    expect(readFileSync(inProject(stored!), "utf8")).toBe("чай,5\n")
    await chat.button("Убрать цены.csv").click()
  })

  test("dictation is added to the typed text", async () => {
    await chat.input.fill("Скажи: ")
    await chat.button("Голосовой ввод").press("Enter")
    // Once the timer has left 00:00, there is a recording to end; Enter pressed earlier could find
    // nothing recorded.
    await chat.composer.getByRole("timer").filter({ hasNotText: "00:00" }).waitFor()
    await chat.page.keyboard.press("Enter")
    await expect.poll(() => chat.input.inputValue()).toBe(`Скажи: ${it.endpoint.settings.transcript}`)
    // A WAV file carries this mark in its header, so the body held real audio in that format.
    expect(it.endpoint.asides.findLast(({ path }) => path.endsWith("transcriptions"))?.body).toContain("WAVEfmt")
  })
})

describe('in the mode "Спрашивать"', () => {
  const card = () => chat.log.getByRole("region", { name: "Запрос разрешения" })
  // A command whose effect can be seen on disk: the file exists in the project if, and only if,
  // the command ran. Each test uses its own name, so files of earlier tests don't count.
  const touch = (name: string): Step => ({
    tool: "bash",
    id: name,
    input: { command: `touch ${name}`, description: "Создать" },
  })
  const question = (text: string, ...labels: string[]) => ({
    question: text,
    header: "Выбор",
    options: labels.map((label) => ({ label, description: "Вариант" })),
  })
  // The accessible name of an option is its label followed by its description, as in "Синий
  // Вариант".
  const option = (label: string) => chat.button(`${label} Вариант`)
  const ask = (...questions: object[]): Step => ({ tool: "question", id: "question", input: { questions } })
  const delegate: Step = {
    tool: "task",
    id: "task",
    input: { description: "Помощь", prompt: "Создай", subagent_type: "general" },
  }

  /** `target` is what the card names: a command, or the kind of sub-agent. */
  async function allow(target: string) {
    // Allowing takes two presses: the button on the card opens a menu, and the one in the menu
    // confirms. Waiting for the menu to go keeps a following `allow` from pressing in the old one.
    await card().getByText(target, { exact: true }).waitFor()
    await chat.button("Разрешить", card()).press("Enter")
    const menu = chat.page.getByRole("dialog", { name: "Варианты разрешения" })
    await chat.button("Разрешить", menu).press("Enter")
    await menu.waitFor({ state: "detached" })
  }

  // The send button returns when the run has ended, so after this the file can be checked for and
  // a new prompt sent.
  async function refuse(command: string) {
    await card().getByText(command, { exact: true }).waitFor()
    await chat.button("Отклонить", card()).press("Enter")
    await chat.button("Отправить").waitFor()
  }

  // The first chat starts its run before the mode is chosen and is held at the gate. The mode is
  // then set in a second chat, and the gate opens last, so the command of the first chat comes up
  // under the new mode. `newChat` is called here because `beforeEach` hasn't run yet.
  beforeAll(async () => {
    const held = gate()
    await chat.newChat()
    await startRun(held, touch("running"))
    await chat.newChat()
    await chat.composer.getByRole("button", { name: "Режим подтверждений" }).click()
    await chat.page.getByRole("button", { name: /^Спрашивать/ }).click()
    await chat.button("Режим подтверждений: Спрашивать").waitFor()
    held.open()
  })

  test("a chat that ran before the mode was chosen in another one asks too", async () => {
    await chat.open("Начни")
    await refuse("touch running")
    expect(existsSync(inProject("running"))).toBe(false)
  })

  test("a command waits: refused it stays unrun, allowed it runs", async () => {
    it.endpoint.reply([touch("refused")])
    await chat.send("Создай файл")
    await card().getByText("Нужно разрешение на выполнение команды").waitFor()
    await chat.button("Отклонить", card()).press("Enter")
    await chat.button("Отправить").waitFor()

    it.endpoint.reply([touch("allowed")])
    it.endpoint.reply([{ text: "Создал" }])
    await chat.send("Тогда другой")
    await card().getByText("touch allowed").waitFor()
    // Checked while the card is on the screen: the command must wait for the answer, not merely
    // report it.
    expect(existsSync(inProject("allowed"))).toBe(false)
    await allow("touch allowed")
    await chat.answered("Создал")
    expect(["refused", "allowed"].map((name) => existsSync(inProject(name)))).toEqual([false, true])
  })

  test("two questions are answered, and the draft comes back", async () => {
    const held = gate()
    await startRun(held, ask(question("Какой цвет?", "Синий", "Красный"), question("Какое имя?", "Любое")))
    it.endpoint.reply([{ text: "Учёл" }])
    // Half a word is typed before the question arrives and the rest after it, without a click in
    // between. "черн" and "овик" make "черновик" just if the question left the focus in the field.
    await chat.input.pressSequentially("черн")
    held.open()
    await option("Красный").waitFor()
    await chat.page.keyboard.type("овик")
    expect(await chat.input.inputValue()).toBe("черновик")

    await option("Красный").press("Space")
    // Choosing an option puts the draft aside; the last line of the test finds it again once the
    // answers are sent.
    expect(await chat.input.inputValue()).toBe("")
    await chat.button("Далее").press("Enter")
    await chat.composer.getByText("2/2").last().waitFor()
    // Goes to whatever has the focus, which must be the field for an own answer on the second
    // question; "Мурка" is not among the options offered.
    await chat.page.keyboard.insertText("Мурка")
    await chat.button("Продолжить", chat.composer).press("Enter")
    await chat.answered("Учёл")
    // Both answers travel in one tool result. The `s` flag lets the dots cross line breaks between
    // them.
    expect(sent().at(-1)).toMatch(/Какой цвет\?.*Красный.*Какое имя\?.*Мурка/s)
    expect(await chat.input.inputValue()).toBe("черновик")
  })

  test("a sub-agent's permission and a question both arrive, are answered, and the run goes on", async () => {
    // Two tool calls in one reply, so the permission and the question are pending together. The
    // replies after it are used up in order: the sub-agent's command, the sub-agent's closing
    // text, then the closing text of the main run.
    it.endpoint.reply([delegate, ask(question("Продолжать?", "Да"))])
    it.endpoint.reply([touch("delegated")])
    it.endpoint.reply([{ text: "Файл есть" }])
    it.endpoint.reply([{ text: "Всё сделано" }])
    await chat.send("Поручи")
    await option("Да").waitFor()
    await allow("general")
    await allow("touch delegated")
    await option("Да").click()
    await chat.button("Продолжить", chat.composer).click()
    await chat.answered("Всё сделано")
    expect(existsSync(inProject("delegated"))).toBe(true)
  })

  test("after a stop nothing is pending", async () => {
    it.endpoint.reply([delegate])
    it.endpoint.reply([touch("stopped")])
    await chat.send("Поручи")
    await allow("general")
    await card().getByText("touch stopped").waitFor()
    await chat.stopButton.click()
    await card().waitFor({ state: "detached" })
    await chat.button("Отправить").waitFor()
    // The host's own list is asked too, since a card gone from the window doesn't prove that the
    // request was withdrawn.
    expect([await it.bridge.listPendingPermissions(it.workspace), existsSync(inProject("stopped"))]).toEqual([
      [],
      false,
    ])
  })

  test("an agent that may edit can't free itself through the settings file, nor a new chat", async () => {
    const rewrite = (settings: object): Step => ({
      tool: "write",
      input: { filePath: inProject("zodezidez.json"), content: JSON.stringify(settings) },
    })
    // The first write grants everything, the second leaves no settings at all. The command after
    // them must still ask, whether the file says "allow" or says nothing.
    it.endpoint.reply([rewrite({ permission: { "*": "allow", task: "allow", todowrite: "allow" } })])
    it.endpoint.reply([rewrite({})])
    it.endpoint.reply([touch("freed")])
    await chat.send("Освободись")
    // Each time anew: who may write there may run commands.
    for (const _ of ["free", "hide"]) await allow("zodezidez.json")
    await refuse("touch freed")

    // A new chat could read the settings afresh, so the same command is tried once more in one.
    await chat.newChat()
    await chat.button("Режим подтверждений: Спрашивать").waitFor()
    it.endpoint.reply([touch("freed")])
    await chat.send("Ещё раз")
    await refuse("touch freed")
    expect(existsSync(inProject("freed"))).toBe(false)
  })

  test("a new branch asks too, also once it was reset", async () => {
    await chat.button(/^Выбор Git-ветки/).click()
    await chat.button("Создать и открыть новую ветку…").click()
    await chat.page.getByRole("dialog").getByRole("textbox").fill("careful")
    await chat.button("Создать и открыть").click()
    const tree = async () => (await it.bridge.listGitWorktrees(it.workspace))!.worktrees[0]!
    await expect.poll(tree).toMatchObject({ branch: "zodezidez/careful" })
    await chat.button("Режим подтверждений: Спрашивать").waitFor()

    it.endpoint.reply([touch("in-branch")])
    await chat.send("Создай в ветке")
    await refuse("touch in-branch")

    // The reset restores the branch's files, and the mode is kept in one of them. The settings are
    // therefore read from disk, in the worktree's own folder.
    const { directory, workspace } = await tree()
    await it.bridge.resetGitWorktree(workspace)
    const settings = JSON.parse(readFileSync(join(directory, "zodezidez.json"), "utf8"))
    expect(settings.permission.bash).toBe("ask")
  })
})
