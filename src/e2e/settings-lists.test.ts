// Modes, MCP servers, rules and skills in the real window: a change is looked for in its file, and in what the model is
// told next, without a restart.
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { repository, writeFiles } from "@zodezidez/core/testing/git-repository"
import { MessageID } from "@zodezidez/schema/v1/session"
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import { curatedSkillIDs } from "../bridge/records/skills.ts"
import {
  manualRecord,
  remoteRecord,
  type ScriptedRegistry,
  startRegistry,
} from "../main/agent-settings/testing/registry.ts"
import { parseSettings } from "../main/config-files/config-file.ts"
import { seriousViolations } from "./testing/axe.ts"
import { type ChatScreen, openProject } from "./testing/chat.ts"
import { closeSettings, openSettings } from "./testing/settings.ts"
import { type SignedInApp, type Step, startSignedIn } from "./testing/signed-in.ts"

const GLOBAL_FOLDER = ".config/zodezidez"
const STDIO_SERVER = join(import.meta.dirname, "../../packages/zodezidez/src/testing/mcp/stdio-server.ts")

let it: SignedInApp
let chat: ChatScreen
let registry: ScriptedRegistry
/**
 * Numbers the answers and questions across all tests, so that waiting for a text cannot be
 * satisfied by an earlier turn.
 */
let turns = 0

const button = (name: string) => chat.button(name)
const field = (name: string) => chat.page.getByRole("textbox", { name, exact: true })
const screen = () => chat.page.locator("main[aria-label=Настройки]")
const row = (text: string) => screen().getByRole("listitem").filter({ hasText: text })
const openTab = (name: string) => chat.page.getByRole("tab", { name }).click()
const globalFolder = () => join(it.app.home, GLOBAL_FOLDER)
/**
 * Read from disk at each call, so an expectation sees what has been saved and not what the window
 * shows.
 */
const configIn = (folder: string): any => parseSettings(readFileSync(join(folder, "zodezidez.json"), "utf8")).config
/**
 * At least one request must have been made before, or there is no body to read.
 */
const lastRequest = () => JSON.stringify(it.endpoint.requests.at(-1)!.body)
const expectAccessible = async () => expect(await seriousViolations(chat.page)).toEqual([])

/** Presses a button that sends a form or answers a dialog, and waits until that has gone. */
async function finishWith(name: string) {
  await button(name).click()
  // Some buttons belong to a form in the settings and others to a dialog, so either counts.
  // Waiting for it to be detached keeps the next step from acting on a form that is still closing.
  await screen().locator("form").or(chat.page.getByRole("dialog")).first().waitFor({ state: "detached" })
}

/** Leaves the settings, has the agent take a turn with the given tool call, and answers its last request. */
async function nextRequest(toolCall?: Step) {
  const answer = `Ответ ${++turns}.`
  // The button that leads back to the chat tells whether the settings are open, so callers need
  // not close them first.
  if (await button("К чату").isVisible()) await closeSettings(it.app)
  // The tool call is queued before the text. The last request then comes after the tool has run
  // and carries its result, which callers look for.
  if (toolCall) it.endpoint.reply([toolCall])
  it.endpoint.reply([{ text: answer }])
  await chat.send("Дальше")
  await chat.answered(answer)
  return lastRequest()
}

beforeAll(async () => {
  // Together with the docs entry this makes 29 records, more than the 24 that the registry list
  // shows at first.
  const fillers = Array.from({ length: 28 }, (_, index) => manualRecord(`io.test/filler-${index}`))
  registry = await startRegistry([remoteRecord("io.test/docs", { title: "<b>Справочник</b>" }), ...fillers])
  it = await startSignedIn({
    env: registry.env,
    files: { "zodezidez.json": "{}" },
    // Written before the app starts, so that the agent's tool calls in these tests do not stop to
    // ask for permission.
    prepare: ({ home }) => writeFiles(home, { [`${GLOBAL_FOLDER}/zodezidez.json`]: '{ "permission": "allow" }' }),
  })
  chat = await openProject(it)
})
afterEach(() => expect(it.app.pageErrors).toEqual([]))
afterAll(async () => {
  // Either may be missing if the setup failed halfway. The app goes first, since it is the one
  // that talks to the registry.
  await it?.close()
  registry?.close()
})

test("a mode is stored, offered by the chat and obeyed, until it is deleted", async () => {
  // The id is made from the name: written in Latin letters, in lower case, with a hyphen for the
  // space.
  const id = "proverka-izmeneniy"
  // There is no description here on purpose: once the field has been emptied, the key has to be
  // gone from the file, and an empty string would fail the comparison.
  const stored = { name: "Проверка изменений", prompt: "Ищи ошибки в каждой строке" }
  const selector = chat.composer.getByRole("button", { name: "Агент:" })
  const offer = chat.page.locator(".dropdown-menu").getByText(stored.name)

  await openSettings(it.app, "Режимы Вельто")
  await row("Ревью").waitFor()
  await button("Добавить").click()
  await field("Название").fill(stored.name)
  await field("Описание").fill("Лишнее описание")
  await field("Инструкция режима").fill(stored.prompt)
  await expectAccessible()
  await finishWith("Сохранить режим")
  await button("Изменить Проверка изменений").click()
  await field("Описание").fill("")
  await finishWith("Сохранить режим")
  await row(stored.name).getByText(stored.prompt).waitFor()
  // The whole section is compared, so editing the mode must not have left a second entry behind.
  expect(configIn(globalFolder()).mode).toEqual({ [id]: stored })

  await closeSettings(it.app)
  await selector.click()
  await offer.click()
  expect(await nextRequest()).toContain(stored.prompt)

  await openSettings(it.app, "Режимы Вельто")
  await button("Удалить Проверка изменений").click()
  await finishWith("Удалить режим")
  await chat.page.getByText("Пока нет пользовательских режимов").waitFor()
  // The section itself may disappear together with its last mode, hence the optional access.
  expect(configIn(globalFolder()).mode?.[id]).toBeUndefined()
  // The deleted mode was still the one chosen in the chat, and its prompt must nevertheless not be
  // sent.
  expect(await nextRequest()).not.toContain(stored.prompt)
  await selector.click()
  // Waits for an entry that is sure to be there, as a count of zero would also be true of a menu
  // that has not opened yet.
  await chat.page.locator(".dropdown-menu").getByText("План", { exact: true }).waitFor()
  expect(await offer.count()).toBe(0)
  await chat.page.keyboard.press("Escape")
})

test("a mode that is named like an agent of the server's own takes no one's place", async () => {
  await openSettings(it.app, "Режимы Вельто")
  for (const name of ["План", "Summary"]) {
    await button("Добавить").click()
    await field("Название").fill(name)
    await field("Инструкция режима").fill(`Работай как ${name}`)
    await finishWith("Сохранить режим")
  }
  // The names would give the ids plan and summary, which the server's own agents have, so the new
  // modes get a number at the end instead of overriding them.
  expect(Object.keys(configIn(globalFolder()).mode)).toEqual(["plan-2", "summary-2"])
  await closeSettings(it.app)
  await chat.composer.getByRole("button", { name: "Агент:" }).click()
  await chat.page.locator(".dropdown-menu").getByText("Summary").click()
  expect(await nextRequest()).toContain("Работай как Summary")

  await openSettings(it.app, "Режимы Вельто")
  // The modes are stored in the global config that the whole run shares, so they are removed
  // again.
  for (const name of ["План", "Summary"]) {
    await button(`Удалить ${name}`).click()
    await finishWith("Удалить режим")
  }
})

// The folders are passed as functions, because the home and the project do not exist until
// beforeAll has run, while this table is read when the tests are collected.
test.each([
  ["global", "Все проекты", globalFolder],
  ["project", "Этот проект", () => it.project.path],
] as const)("a %s MCP server is added, switched and deleted, and keeps its secret", async (scope, label, folder) => {
  const secret = `secret-of-${scope}`
  // The model sees a tool under the server's name, an underscore and the tool's own name, as in
  // global_environment. The server is therefore named after the scope.
  const tool = `${scope}_environment`
  const offersTool = () => JSON.stringify(it.endpoint.requests.at(-1)!.body.tools).includes(tool)
  async function manage() {
    await openSettings(it.app, "MCP")
    await openTab("Редактировать MCP")
    await button(label).click()
  }
  async function add(name: string, entry: object) {
    await button("Добавить").click()
    // The entry is pasted in the common mcpServers form, with env, and not in the form in which
    // the config file keeps it.
    await field("Конфигурация MCP").fill(JSON.stringify({ mcpServers: { [name]: entry } }))
    await finishWith("Добавить MCP")
  }
  async function switchTo(enabled: boolean, status: string) {
    await manage()
    await button(`Изменить ${scope}`).click()
    // The stored variables are not shown when the server is edited. The field is saved empty, and
    // that must not erase them, which the config check further down proves.
    expect(await field("Переменные окружения").inputValue()).toBe("")
    await chat.page.getByRole("checkbox", { name: "Включён" }).setChecked(enabled)
    await expectAccessible()
    await finishWith("Сохранить")
    await row(STDIO_SERVER).getByText(status, { exact: true }).waitFor()
  }

  await manage()
  // process.execPath starts the server with the same runtime as the tests, so nothing has to be
  // found on the PATH.
  await add(scope, { command: process.execPath, args: [STDIO_SERVER], env: { TOKEN: secret } })
  await row(STDIO_SERVER).getByText("Подключён", { exact: true }).waitFor()
  // A server that cannot start has to be listed with its error, while the working one beside it
  // stays in use.
  await add("broken", { command: "no-such-program" })
  await row("no-such-program").getByText("Ошибка подключения").waitFor()
  // The list that the window receives must not contain the secret either, whatever the form shows.
  expect(JSON.stringify(await it.bridge.listMcpServers({ workspace: it.workspace, scope }))).not.toContain(secret)

  await switchTo(false, "Отключён в конфигурации")
  // Without a restart, the tool has to be missing from the very next request.
  await nextRequest()
  expect(offersTool()).toBe(false)

  await switchTo(true, "Подключён")
  // By now the form has been saved twice with the empty field, and the secret is still there,
  // under environment instead of env.
  expect(configIn(folder()).mcp[scope].environment).toEqual({ TOKEN: secret })
  // The tool is really called, and its result comes back in the request. The secret in it shows
  // that the server process was given the variable.
  expect(await nextRequest({ tool, input: {} })).toContain(secret)
  expect(offersTool()).toBe(true)

  await manage()
  for (const name of ["broken", scope]) {
    await button(`Удалить ${name}`).click()
    await finishWith("Удалить сервер")
  }
  await chat.page.getByText("В этой области нет MCP-серверов").waitFor()
  // A missing section and an empty one both count as having no servers left.
  expect(configIn(folder()).mcp ?? {}).toEqual({})
})

test("the registry is retried, paged and searched, and an entry is installed with its required value", async () => {
  await openSettings(it.app, "Режимы Вельто")
  // Set before the MCP section is opened, so that its first load is the one that fails.
  registry.state.failure = "unreachable"
  const body = await openSettings(it.app, "MCP")
  await body.getByText("Не удалось связаться с Official MCP Registry").waitFor()
  registry.state.failure = undefined
  await button("Повторить").click()
  // The first page holds 24 of the 29 records, and the next press brings the remaining 5.
  await expect.poll(() => row("io.test").count()).toBe(24)
  await button("Показать ещё").click()
  await expect.poll(() => row("io.test").count()).toBe(29)
  // A part of the title in lower case is enough, and it fits one record out of 29.
  await field("Поиск расширений").fill("справ")
  await expect.poll(() => row("io.test").count()).toBe(1)
  await expectAccessible()

  await button("Установить").click()
  // The title from the registry contains tags, which have to appear as plain characters. Were they
  // taken as markup, the dialog's name would not have them and would not be found.
  const dialog = chat.page.getByRole("dialog", { name: "Установить «<b>Справочник</b>»" })
  // The record requires a value for this header, so installing has to wait until it is filled in.
  expect(await chat.button("Установить", dialog).isDisabled()).toBe(true)
  await dialog.getByLabel("Authorization").fill("my-key")
  await expectAccessible()
  await chat.page.keyboard.press("Enter")
  await row("https://127.0.0.1:9/mcp").getByRole("link", { name: "<b>Справочник</b>" }).click()
  // The link opens outside the window, so the app's list of opened addresses is looked at instead
  // of the page.
  await expect.poll(() => it.app.openedUrls().at(-1)).toContain("docs")
  // The slash of the registry name io.test/docs becomes a hyphen in the config key.
  expect(configIn(globalFolder()).mcp["io.test-docs"].headers).toEqual({ Authorization: "my-key" })
  await button("Удалить io.test-docs").click()
  await finishWith("Удалить сервер")
})

test("a project's rule reaches only its project, a global one all, a removed one none", async () => {
  const source = ".zodezidez/rurer-evevo/Тесты.md"
  const rules = [
    { scope: "Этот проект", title: "Тесты", text: "Всегда запускай тесты" },
    { scope: "Все проекты", title: "Стиль", text: "Отвечай стихами" },
  ]
  // Gives the titles of the rules whose text occurs in a request, in the order of the table: a
  // request with the second text alone gives ["Стиль"].
  const rulesIn = (request: string) => rules.filter(({ text }) => request.includes(text)).map(({ title }) => title)
  // This project is not opened in the window. It is addressed through the bridge, which leaves the
  // chat where it is.
  const other = { kind: "local", directory: repository({ "a.txt": "" }).path as string } as const
  async function otherProjectsRequest() {
    const prompt = { prompt: `Вопрос ${++turns}.`, providerID: "zodezidez", modelID: "test-model" }
    it.endpoint.reply([{ text: "Хорошо" }])
    await it.bridge.sendPrompt({ workspace: other, messageID: MessageID.ascending(), ...prompt })
    // The prompt may be accepted before the model is asked, so the numbered question is awaited in
    // the latest request. The length check covers the time in which there is no request to read.
    await expect.poll(() => it.endpoint.requests.length > 0 && lastRequest()).toContain(prompt.prompt)
    return lastRequest()
  }

  await openSettings(it.app, "Правила проекта")
  for (const { scope, title, text } of rules) {
    await button(scope).click()
    await button("Добавить").click()
    await field("Название").fill(title)
    await field("Инструкции").fill("Черновик")
    await finishWith("Добавить правило")
    await button("Редактировать").click()
    // The spaces at both ends have to be gone after saving, and the poll below waits for the
    // trimmed text to appear in the field.
    await field(`Текст правила ${title}`).fill(` ${text} `)
    await button("Сохранить").click()
    await expect.poll(() => field(`Текст правила ${title}`).inputValue()).toBe(text)
  }
  await expectAccessible()
  expect(it.project.text(source)).toContain("Всегда запускай тесты")
  // The project's config refers to the rule by its path relative to the project, and the text
  // itself stays in that file.
  expect(configIn(it.project.path).instructions).toEqual([source])
  expect(rulesIn(await nextRequest())).toEqual(["Тесты", "Стиль"])
  // The other project gets the global rule alone, which shows that the first one is bound to its
  // project.
  expect(rulesIn(await otherProjectsRequest())).toEqual(["Стиль"])

  await openSettings(it.app, "Правила проекта")
  for (const { scope, title } of rules) {
    await button(scope).click()
    await button(`Удалить ${title}`).click()
    await finishWith("Удалить правило")
  }
  // Deleting a rule removes its file as well as its effect on the requests.
  expect(existsSync(join(it.project.path, source))).toBe(false)
  expect(rulesIn(await nextRequest())).toEqual([])
  expect(rulesIn(await otherProjectsRequest())).toEqual([])
})

test("skills are installed, created, loaded by the agent, edited without a loss, and handed to the chat", async () => {
  await openSettings(it.app, "Навыки")
  for (const id of curatedSkillIDs) {
    await button(`Установить /${id}`).click()
    // The button for removal appears once the skill is installed, so the installations run one
    // after the other.
    await button(`Удалить /${id}`).waitFor()
  }
  await expectAccessible()
  await openTab("Пользовательские")
  await field("Имя").fill("release-notes")
  await field("Описание").fill("Заметки о выпуске")
  await field("Инструкции").fill("Перечисли изменения по важности")
  await finishWith("Создать навык")

  // The agent loads the skill by a tool call, so the returned request holds both the list of
  // available skills and the loaded instructions.
  const request = await nextRequest({ tool: "skill", input: { name: "release-notes" } })
  for (const name of [...curatedSkillIDs, "release-notes"]) expect(request).toContain(`<name>${name}</name>`)
  expect(request).toContain("Перечисли изменения по важности")

  const body = await openSettings(it.app, "Навыки")
  await openTab("Пользовательские")
  await button("Редактировать").click()
  const editor = field("Содержимое /release-notes")
  const read = await editor.inputValue()
  const file = "skill/release-notes/SKILL.md"
  // The file is changed behind the open editor, after its content was read, so that the save below
  // starts from an outdated version.
  writeFiles(globalFolder(), { [file]: `${read}Чужая строка` })
  await editor.fill(`${read}Моя строка`)
  await button("Сохранить").click()
  await body.getByText("Навык был изменён в другом месте. Загрузите актуальную версию.").waitFor()
  expect(await editor.inputValue()).toBe(`${read}Моя строка`)
  // The save was refused as a whole: the other text is still in the file, and the user's own is
  // still in the editor.
  expect(readFileSync(join(globalFolder(), file), "utf8")).toBe(`${read}Чужая строка`)
  await expectAccessible()

  await chat.page.keyboard.press("Escape")
  // Escape with an unsaved text raises a question first, and cancelling it must keep both the
  // editor and the draft.
  await button("Отмена").click()
  expect(await editor.inputValue()).toBe(`${read}Моя строка`)

  await openTab("Локальные")
  await chat.button("Инструкция", row("/web-perf")).click()
  await expectAccessible()
  await chat.button("Использовать", row("/web-perf")).click()
  // The draft is still unsaved, so going to the chat raises the question again, and this time the
  // changes are given up.
  await button("Отменить изменения").click()
  await body.waitFor({ state: "detached" })
  // The text is put into the input and not sent. The two line breaks at its end leave room for the
  // user's own task.
  expect(await chat.input.inputValue()).toBe("Используй навык «web-perf» для следующей задачи:\n\n")
})
