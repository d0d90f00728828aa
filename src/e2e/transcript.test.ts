// A conversation as the user sees it, in the real window over the real host and agent server. The model is scripted.
import { execFileSync } from "node:child_process"
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest"
import { type ChatScreen, openProject } from "./testing/chat.ts"
import { gate, type SignedInApp, type Step, startSignedIn } from "./testing/signed-in.ts"

const NOTES = Buffer.from("\uFEFFпервая\r\nвторая\r\nбез конца строки")

let it: SignedInApp
let chat: ChatScreen

beforeAll(async () => {
  it = await startSignedIn({ files: { "a.txt": "альфа\n", "b.txt": "бета\n", "c.txt": "гамма\n", "notes.txt": NOTES } })
  chat = await openProject(it)
})
afterAll(() => it?.close())
beforeEach(() => chat.newChat())
afterEach(() => expect(it.app.pageErrors.splice(0).join("\n")).toBe(""))

const call = (tool: string, input: object): Step => ({ tool, input })
const paragraphs = (word: string, count: number) =>
  Array.from({ length: count }, (_, index) => `${word} ${index}.\n\n`).join("")
const oneLine = (text: string) => text.replace(/\s+/g, " ").trim()
const lastAnswer = async () => oneLine(await chat.answers.last().innerText())

/** A chat is titled by its first prompt. */
async function history(title: string) {
  const listed = (await it.bridge.listChats(it.workspace)).find((chat) => chat.title === title)
  if (!listed) throw new Error(`No chat is titled ${title}`)
  return (await it.bridge.listMessages(listed)).messages.map(({ text }) => text)
}

async function ask(prompt: string, answer: string, shown = answer) {
  it.endpoint.reply([{ text: answer }])
  await chat.send(prompt)
  await chat.answered(shown)
}

test("a first prompt shows at once, its answer grows, and both keep their rows when the history arrives", async () => {
  const [start, middle] = [gate(), gate()]
  it.endpoint.reply([start, { text: "Здрав" }, middle, { text: "ствуйте" }])
  await chat.input.fill("Привет")
  // Read in the frame after the key: no answer of the host can have come by then.
  const shownAtOnce = await chat.input.evaluate(async (field) => {
    field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }))
    await new Promise(requestAnimationFrame)
    await new Promise(requestAnimationFrame)
    return document.querySelector("[data-user-message-surface]")?.textContent?.trim()
  })
  expect(shownAtOnce).toBe("Привет")
  const promptRow = await chat.prompts.elementHandle()
  await chat.log.getByText("Работаю...").waitFor()

  start.open()
  await expect.poll(lastAnswer).toBe("Здрав")
  const answerRow = await chat.answers.elementHandle()
  middle.open()
  await chat.answered("Здравствуйте")

  expect(await history("Привет")).toEqual(["Привет", "Здравствуйте"])
  expect([await chat.prompts.count(), await chat.answers.count()]).toEqual([1, 1])
  for (const row of [promptRow, answerRow]) expect(await row?.evaluate((element) => element.isConnected)).toBe(true)
})

test("an answer is markdown with a table and coloured code, in which nothing runs or is fetched", async () => {
  const requested: string[] = []
  chat.page.on("request", (request) => requested.push(request.url()))
  const code = "const attempts = 4  \n\n\nconst delay = 1"
  const answer = [
    "| Код | Действие |\n|---|---|\n| 503 | Повторить |",
    `\`\`\`ts\n${code}\n\`\`\``,
    "<script>globalThis.ran = true</script>",
    "[ссылка](javascript:alert(1)) ![схема](http://127.0.0.1:9/tracker.png)",
    "Конец.",
  ]
  await ask("Покажи", answer.join("\n\n"), "Конец.")

  await chat.answers.getByRole("cell", { name: "Повторить" }).waitFor()
  const colours = () =>
    chat.answers.locator("pre span").evaluateAll((spans) => new Set(spans.map((it) => getComputedStyle(it).color)).size)
  await expect.poll(colours).toBeGreaterThan(2)
  expect(await chat.answers.locator("pre").textContent()).toBe(code)
  expect(await lastAnswer()).toContain("<script>globalThis.ran = true</script>")
  expect(await chat.answers.getByRole("link", { name: "ссылка" }).getAttribute("href")).toBe("#")
  expect(await chat.answers.locator("img, script").count()).toBe(0)
  expect(requested.filter((url) => url.includes("tracker"))).toEqual([])
})

test("the view follows a growing answer until the user scrolls up, and again from the button", async () => {
  const [second, third] = [gate(), gate()]
  const parts = ["Первый", "Второй", "Третий"].map((word) => ({ text: paragraphs(word, 50) })) as [Step, Step, Step]
  it.endpoint.reply([parts[0], second, parts[1], third, parts[2]])
  await chat.send("Расскажи")
  await expect.poll(lastAnswer).toContain("Первый 49.")
  await expect.poll(chat.distanceFromEnd).toBeLessThanOrEqual(2)

  await chat.scroller.hover()
  await chat.page.mouse.wheel(0, -300)
  await expect.poll(chat.distanceFromEnd).toBeGreaterThanOrEqual(299)
  const offset = () => chat.scroller.evaluate((list) => list.scrollTop)
  const left = await offset()
  second.open()
  await expect.poll(lastAnswer).toContain("Второй 49.")
  await expect.poll(chat.distanceFromEnd).toBeGreaterThan(1000)
  expect(await offset()).toBeCloseTo(left, -1)

  await chat.button("Прокрутить вниз").click()
  third.open()
  await chat.answered("Третий 49.")
  await expect.poll(chat.distanceFromEnd).toBeLessThanOrEqual(2)
})

test("reads, a command and a failed edit fold into one sentence that opens into their payloads", async () => {
  it.endpoint.reply(["a.txt", "b.txt", "c.txt"].map((filePath) => call("read", { filePath })))
  it.endpoint.reply([call("bash", { command: "echo вывод-$((6*7))", description: "Эхо" })])
  it.endpoint.reply([call("edit", { filePath: "a.txt", oldString: "такого нет", newString: "и не будет" })])
  await ask("Осмотрись", "Осмотрелся.")

  await chat.answers.getByRole("button", { name: "Прочитал 3 файла и выполнил команду" }).click()
  const closed = chat.answers.getByRole("button", { expanded: false })
  await closed.first().waitFor()
  while (await closed.count()) await closed.first().press("Enter")
  for (const payload of ["альфа", "гамма", "вывод-42", "Не удалось изменить", "oldString"])
    await expect.poll(lastAnswer).toContain(payload)
})

test("a sub-agent's card shows what it is doing", async () => {
  const held = gate()
  it.endpoint.reply([call("task", { description: "Разведка", prompt: "Найди бету", subagent_type: "general" })])
  it.endpoint.reply([call("read", { filePath: "b.txt" })])
  it.endpoint.reply([held, { text: "Бета найдена" }])
  it.endpoint.reply([{ text: "Помощник справился." }])
  await chat.send("Поручи")

  const card = chat.answers.locator("[data-subtask-progress]")
  await card.getByRole("button", { expanded: false }).first().click()
  await expect.poll(() => card.innerText()).toMatch(/^Читаю файл\s+b\.txt\s+Прочитал\s+b\.txt/)
  held.open()
  await chat.answered("Помощник справился.")
  await expect.poll(() => card.innerText()).toContain("Бета найдена")
})

test("Ctrl+F finds a word in any case far out of view, and steps round", async () => {
  await ask("Где Жираф?", paragraphs("Вступление", 80), "Вступление 79.")
  await ask("Дальше", `${paragraphs("До", 60)}Тут ЖИРАФ.\n\n${paragraphs("После", 60)}`, "После 59.")
  await ask("И ещё", paragraphs("Заключение", 80), "Заключение 79.")
  await expect.poll(() => chat.prompts.getByText("Где Жираф?").count()).toBe(0)

  const inView = () =>
    chat.log.locator("[data-chat-search-target] [data-chat-search-match]").evaluate((match) => {
      const { x, y, height } = match.getBoundingClientRect()
      return document.elementFromPoint(x + 2, y + height / 2) === match && match.textContent
    })
  await chat.page.keyboard.press("Control+f")
  await chat.page.keyboard.type("жираф")
  for (const [counter, word] of [
    ["1/2", "Жираф"],
    ["2/2", "ЖИРАФ"],
    ["1/2", "Жираф"],
  ] as const) {
    await chat.log.getByText(counter).waitFor()
    await expect.poll(inView).toBe(word)
    await chat.page.keyboard.press("Enter")
  }
  await chat.page.keyboard.press("Escape")
  await expect.poll(() => chat.log.locator("[data-chat-search], [data-chat-search-match]").count()).toBe(0)
  expect(await chat.input.evaluate((field) => field === document.activeElement)).toBe(true)
})

test("a revert, by keyboard, brings an edited file back byte for byte", async () => {
  const notes = () => readFileSync(join(it.project.path, "notes.txt"))
  await ask("Начнём", "Начали.")
  it.endpoint.reply([call("read", { filePath: "notes.txt" })])
  it.endpoint.reply([call("edit", { filePath: "notes.txt", oldString: "вторая", newString: "другая" })])
  await ask("Замени", "Заменил.")
  expect(notes().toString()).toContain("другая")

  await chat.button("Откатить последнее действие").press("Enter")
  await chat.button("Откатить действие").press("Enter")
  await expect.poll(() => chat.prompts.allInnerTexts()).toEqual(["Начнём"])
  expect(notes()).toEqual(NOTES)
})

test("an edited prompt replaces its turn, with its files, and a held Enter confirms nothing", async () => {
  const folder = temporaryFolder({ "сбой.log": "строка сбоя\n", "цены.csv": "чай,5\n" })
  await chat.button("Дополнительные действия").click()
  const [picker] = await Promise.all([chat.page.waitForEvent("filechooser"), chat.button("Добавить файлы").click()])
  await picker.setFiles(["сбой.log", "цены.csv"].map((name) => join(folder, name)))
  await chat.button("Убрать сбой.log").waitFor()
  await ask("Старый вопрос", "Старый ответ.")
  const shown = () => chat.prompts.allInnerTexts().then((texts) => texts.map(oneLine))
  expect(await shown()).toEqual(["сбой.log цены.csv Старый вопрос"])

  it.endpoint.reply([{ text: "Новый ответ." }])
  await chat.button("Редактировать сообщение").press("Enter")
  await chat.log.getByPlaceholder("Измените сообщение").fill("Новый вопрос")
  for (let repeat = 0; repeat < 30; repeat++) await chat.page.keyboard.down("Enter")
  await chat.page.keyboard.up("Enter")
  await chat.button("Только сообщения").click()
  await chat.answered("Новый ответ.")
  expect(await shown()).toEqual(["сбой.log цены.csv Новый вопрос"])
  expect(await history("Старый вопрос")).toEqual(["Новый вопрос", "Новый ответ."])
  const request = JSON.stringify(it.endpoint.requests.at(-1)?.body.messages)
  for (const text of ["строка сбоя", "цены.csv"]) expect(request).toContain(text)
})

test("a chat that streamed while another was open shows every word once", async () => {
  const [away, back] = [gate(), gate()]
  it.endpoint.reply([{ text: "раз " }, away, { text: "два " }, { text: "три " }, back, { text: "четыре" }])
  await chat.send("Считай")
  await expect.poll(lastAnswer).toBe("раз")

  await chat.newChat()
  away.open()
  await ask("Отвлекись", "Отвлёкся.")
  expect(await chat.log.innerText()).not.toContain("два")

  await chat.open("Считай")
  await expect.poll(lastAnswer).toBe("раз два три")
  back.open()
  await chat.answered("раз два три четыре")
  expect(await lastAnswer()).toMatch(/^раз два три четыре \d\d:\d\d$/)
  expect(await history("Считай")).toEqual(["Считай", "раз два три четыре"])
})

test("when the agent server is killed during a run, the page says so, reconnects and answers the next prompt", async () => {
  it.endpoint.reply([{ text: "Начинаю" }, gate()])
  await chat.send("Первый")
  await expect.poll(lastAnswer).toBe("Начинаю")

  // The screen may be gone again before a poll would see it.
  const outage = await chat.page.evaluateHandle(() => {
    const seen = { retryOffered: false }
    const look = () => (seen.retryOffered ||= !!document.body.textContent?.includes("Повторить подключение"))
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true })
    return seen
  })
  const server = execFileSync("pgrep", ["-P", String(it.app.host.process.pid), "-f", "sidecar.js"])
  process.kill(Number(server), "SIGKILL")
  await expect.poll(() => outage.jsonValue()).toEqual({ retryOffered: true })
  await chat.page.getByText("Повторить подключение").waitFor({ state: "detached" })
  await chat.stopButton.waitFor({ state: "detached" })

  await ask("Второй", "Снова на связи.")
  expect(await chat.prompts.allInnerTexts()).toEqual(["Первый", "Второй"])
})
