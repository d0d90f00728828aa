// The files tab in the real window, over a real folder in which the agent works too.
import { existsSync, readdirSync, readFileSync } from "node:fs"
import { basename, join } from "node:path"
import { repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import { type ChatScreen, openProject } from "./testing/chat.ts"
import { filesTabOf } from "./testing/files-tab.ts"
import { openPanel, type Panel } from "./testing/panel.ts"
import { type SignedInApp, startSignedIn } from "./testing/signed-in.ts"
import { addProject, sidebarOf } from "./testing/window.ts"

/**
 * Not valid UTF-8, as 0xf0 cannot follow 0xcf there. The refusal test compares the file with these
 * same bytes.
 */
const WINDOWS_1251 = Buffer.from([0xcf, 0xf0, 0xe8, 0xe2, 0xe5, 0xf2])
const LINES = Array.from({ length: 200 }, (_, index) => `строка ${index + 1}`).join("\n")
/**
 * The 300 files in `many` make the tree far longer than the window. Numbering from 1000 gives the
 * names equal length, so they sort by number.
 */
const FILES = {
  "a.txt": "альфа",
  "b.txt": "бета",
  "c.txt": "гамма",
  "code.ts": "const retryDelay: number = 'not a number'\n",
  "legacy.txt": WINDOWS_1251,
  "long.txt": LINES,
  "marked.txt": "\uFEFFодин\r\nдва\r\n",
  "mixed.txt": "один\r\nдва\nтри\r\n",
  "README.MDX": "# Заголовок\n",
  "mark.svg": '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"/>',
  "src/inner.txt": "внутри",
  ...Object.fromEntries(Array.from({ length: 300 }, (_, index) => [`many/${1000 + index}.txt`, `${index}`])),
}

/**
 * Tabs, edits and files on disk carry over from test to test. An edit left unsaved in one is often
 * what a later one starts from, so the tests cannot be reordered or run alone.
 */
let it: SignedInApp
let chat: ChatScreen
let panel: Panel
let files: ReturnType<typeof filesTabOf>

beforeAll(async () => {
  // The light scheme is fixed here because the theme test expects the light background before it
  // switches.
  it = await startSignedIn({ files: FILES, colorScheme: "light", size: { width: 1600, height: 900 } })
  chat = await openProject(it)
  panel = await openPanel(it.app)
  files = filesTabOf(panel)
  await panel.launch("Редактор")
})
afterAll(() => it?.close())
// Empties the list as it checks, so one error does not fail the tests that follow.
afterEach(() => expect(it.app.pageErrors.splice(0)).toEqual([]))

const press = (key: string) => it.app.page.keyboard.press(key)
const onDisk = (name: string) => readFileSync(join(it.project.path, name), "utf8")
const exists = (name: string) => existsSync(join(it.project.path, name))
const shows = (text: string) => it.app.page.getByText(text).first().waitFor()

async function answer(question: string, button: string) {
  const dialog = it.app.page.locator("[aria-modal=true]").filter({ hasText: question })
  await chat.button(button, dialog).last().click()
  // Returning only once the dialog is gone keeps the next click or key from landing on it.
  await dialog.waitFor({ state: "detached" })
}

/**
 * The replies are queued as read, edit, closing words. Waiting for the words means that the file
 * on disk has changed by the time this returns. `oldString` must match the disk, not the unsaved
 * text of a tab.
 */
async function letAgentEdit(filePath: string, oldString: string, newString: string) {
  it.endpoint.reply([{ tool: "read", input: { filePath } }])
  it.endpoint.reply([{ tool: "edit", input: { filePath, oldString, newString } }])
  it.endpoint.reply([{ text: `Написал ${newString}.` }])
  await chat.send("Поправь")
  await chat.answered(`Написал ${newString}.`)
}

async function typeName(name: string, key = "Enter") {
  // The name field opens in the tree and takes the focus itself; typing sooner would go elsewhere.
  await files.tree.locator("input:focus").waitFor()
  await it.app.page.keyboard.insertText(name)
  await press(key)
}

test("the editor is fetched with the first file, speaks Russian, completes words and follows the theme", async () => {
  const fetched: string[] = []
  // Recording starts before a file is opened, so a request for the editor's engine cannot be
  // missed. The missing global below shows that the tree alone does not load it.
  it.app.page.on("request", (request) => fetched.push(request.url()))
  await files.row("code.ts").waitFor()
  expect(await it.app.page.evaluate(() => "MonacoEnvironment" in globalThis)).toBe(false)
  await files.open("code.ts")
  expect(fetched.join()).toContain("prepared-engine")

  // `toFixed` is a method of numbers, so the completion must know the declared type of
  // `retryDelay`.
  await files.append("retryDelay.toFi")
  await press("Control+Space")
  await panel.view.locator(".suggest-widget").getByText("toFixed").first().waitFor()
  // `code.ts` assigns a string to a number, which a type check would underline. The editor is
  // expected not to report it.
  expect(await files.editor.locator(".squiggly-error").count()).toBe(0)
  // Closes the list of suggestions, so that the next keys reach the editor.
  await press("Escape")
  await press("Control+f")
  await files.editor.getByRole("textbox", { name: "Найти" }).waitFor()

  const ground = (part = files.editor) => part.evaluate((element) => getComputedStyle(element).backgroundColor)
  expect(await ground()).toBe("rgb(250, 250, 250)")
  await it.app.page.emulateMedia({ colorScheme: "dark" })
  // Polled, since the editor repaints some time after the scheme has changed.
  await expect.poll(() => ground()).toBe("rgb(30, 30, 30)")
  await files.editor.click({ button: "right" })
  expect(await ground(panel.view.locator(".monaco-menu-container > .monaco-scrollable-element"))).toBe(
    "rgb(60, 60, 60)",
  )
  await press("Escape")
})

test("a suggestion is taken on Tab or when it was walked to, and otherwise Enter makes a line", async () => {
  await files.open("long.txt")
  // Three rounds: Tab takes the suggestion, Enter takes it after an arrow key, and Enter alone
  // does not. The expected text is therefore "моя строка!" twice, then "моя строк" with the "!" on
  // a line of its own.
  for (const keys of [["Tab"], ["ArrowDown", "Enter"], ["Enter"]]) {
    await files.append("\nмоя стро")
    // The last letter is typed as a real key, because inserted text sends no key events and might
    // open no suggestions.
    await it.app.page.keyboard.type("к")
    await panel.view.locator(".suggest-widget").getByText("строка").first().waitFor()
    for (const key of keys) await press(key)
    await it.app.page.keyboard.insertText("!")
  }
  await expect.poll(files.text).toMatch(/моя строка!\nмоя строка!\nмоя строк\n!$/)
  // The edits are given up, as a later test needs this file unchanged.
  await panel.close("long.txt")
  await answer("Отменить изменения?", "Отменить изменения")
})

test("with three files edited, Ctrl+S saves the focused one and no other", async () => {
  // Each gets a "!" but only `b.txt` is saved. The edits left in `a.txt` and `c.txt` are used by
  // the conflict and rename tests.
  for (const name of ["a.txt", "b.txt", "c.txt"]) {
    await files.open(name)
    await files.append("!")
  }
  await panel.tab("b.txt").click()
  await files.editor.click()
  await press("Control+s")
  await files.saveButton.waitFor({ state: "detached" })
  expect(["a.txt", "b.txt", "c.txt"].map(onDisk)).toEqual(["альфа", "бета!", "гамма"])
})

test("a save over the agent's change asks first, and so does closing a tab with edits", async () => {
  await panel.tab("a.txt").click()
  // The tab holds "альфа!" unsaved while the disk goes from "альфа" to "омега", so the save below
  // would overwrite the agent's work.
  await letAgentEdit("a.txt", "альфа", "омега")
  await files.editor.click()
  await press("Control+s")
  await shows("Файл изменён на диске")
  // Typed on after the save.
  for (const key of ["Space", "Enter"]) await press(key)
  // A Space or Enter meant for the text could press a button of the dialog that has just opened.
  // Had it confirmed, the disk would hold "альфа!" and not "омега".
  await answer("Файл изменён на диске", "Отмена")
  expect([onDisk("a.txt"), await files.text()]).toEqual(["омега", "альфа!"])

  await panel.close("a.txt")
  // Cancelling has to leave both the tab and its edit, which the next save then writes over the
  // agent's version on purpose.
  await answer("Отменить изменения?", "Отмена")
  await files.saveButton.click()
  await answer("Файл изменён на диске", "Перезаписать")
  await files.saveButton.waitFor({ state: "detached" })
  expect(onDisk("a.txt")).toBe("альфа!")
  // With its edit saved, the tab closes without a question.
  await panel.close("a.txt")
  await panel.tab("a.txt").waitFor({ state: "detached" })
})

test("a document without edits follows the agent, and keeps its cursor and its scroll", async () => {
  await files.open("long.txt")
  await files.editor.click()
  await press("Control+End")
  await expect.poll(files.text).toContain("строка 200")
  await letAgentEdit("long.txt", "строка 199", "замена 199")
  await expect.poll(files.text).toContain("замена 199")
  expect(await files.saveButton.count()).toBe(0)

  await files.editor.getByRole("textbox").focus()
  await it.app.page.keyboard.insertText("!")
  await press("Control+s")
  await expect.poll(() => onDisk("long.txt")).toMatch(/замена 199\nстрока 200!$/)
  // Leaves an edit in the tab, so the agent's next change to the disk must not replace the text.
  await it.app.page.keyboard.insertText("?")
  await letAgentEdit("long.txt", "строка 198", "замена 198")
  await files.editor.getByRole("textbox").focus()
  // Undo returns to the saved text, which counts as no edit, and so the save button goes.
  await press("Control+z")
  await files.saveButton.waitFor({ state: "detached" })
  await press("Control+y")
  await expect.poll(files.text).toMatch(/строка 198\nзамена 199\nстрока 200!\?$/)
  await press("Control+z")
  await expect.poll(files.text, { timeout: 9000 }).toMatch(/замена 198\nзамена 199\nстрока 200!$/)
})

test("beside a chat with messages, Ctrl+F in the editor searches the file alone", async () => {
  await files.editor.click()
  await press("Control+f")
  // The focus condition matters: the editor's own search field must take the keys, and the chat's
  // must not open at all.
  await files.editor.getByRole("textbox", { name: "Найти" }).and(it.app.page.locator(":focus")).waitFor()
  expect(await chat.page.getByPlaceholder("Найти в чате").count()).toBe(0)
  await press("Escape")
})

test("a file that is not UTF-8 is refused, and no byte of it changes", async () => {
  await files.open("legacy.txt")
  await files.append("!")
  await press("Control+s")
  await shows("Файл не в кодировке UTF-8")
  // Read without an encoding, so the comparison is of bytes.
  expect(readFileSync(join(it.project.path, "legacy.txt"))).toEqual(WINDOWS_1251)
  await panel.close("legacy.txt")
  await answer("Отменить изменения?", "Отменить изменения")
})

test("a save keeps the byte order mark and the line ends, and mixed line ends are no edit", async () => {
  await files.open("marked.txt")
  await files.append("три")
  await press("Control+s")
  // Node keeps the byte order mark when it decodes UTF-8, so it is visible in this string, as are
  // the `\r\n` pairs.
  await expect.poll(() => onDisk("marked.txt")).toBe("\uFEFFодин\r\nдва\r\nтри")

  await files.open("mixed.txt")
  // An editor that evens out mixed line ends changes the text by merely opening it. That
  // difference must not count as an edit, neither now nor after "Отменить" below.
  expect(await files.saveButton.count()).toBe(0)
  await files.append("!")
  await chat.button("Отменить", panel.view).click()
  await files.saveButton.waitFor({ state: "detached" })
})

test("markdown and drawings open on their previews, which show the edits of the source", async () => {
  await files.open("README.MDX")
  await panel.view.getByRole("heading", { name: "Заголовок" }).waitFor()
  await chat.button("Показать исходник", panel.view).click()
  // Not saved, so the heading found in the preview has to come from the editor's text and not from
  // the disk.
  await files.append("## Раздел")
  await chat.button("Показать превью", panel.view).click()
  await panel.view.getByRole("heading", { name: "Раздел" }).waitFor()

  await files.open("mark.svg")
  const drawing = panel.view.locator("img[alt='mark.svg']")
  // The width stays 0 until the picture has loaded and been decoded; 40 is the one written in the
  // file.
  await expect.poll(() => drawing.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(40)
  await chat.button("Увеличить изображение").click()
  await chat.button("Уменьшить изображение").waitFor()
})

test("the tab follows its file through a rename, a move and a deletion, and the old name is free", async () => {
  // Still carries the "!" from the test with three edited files, which has to survive the rename
  // and the move.
  await panel.tab("c.txt").click()
  await files.choose("Переименовать", "c.txt")
  // `b.txt` exists, so the rename must be refused and `c.txt` keep its name; the next attempt
  // starts from it.
  await typeName("b.txt")
  await shows("Файл или папка с таким именем уже существует")
  // The rename is made in another tab, the move in the file's own.
  await files.open("a.txt")
  await files.choose("Переименовать", "c.txt")
  await typeName("d.txt")
  await panel.tab("d.txt").click()
  await files.row("d.txt").dragTo(files.row("src"))
  await chat.button("src", panel.view.locator("header")).waitFor()
  await files.saveButton.click()
  // The edit arrives at the new path, so the tab followed its file both times.
  await expect.poll(() => onDisk("src/d.txt")).toBe("гамма!")

  await files.choose("Новый файл")
  await typeName("c.txt")
  await files.open("c.txt")
  // The new file takes the name its predecessor had. Empty text shows that nothing of the old
  // document was kept under that name.
  expect(await files.text()).toBe("")
  await files.choose("Удалить файл", "c.txt")
  await answer("Файл «c.txt» будет удалён", "Удалить файл")
  await panel.tab("Файлы").waitFor()
  expect(exists("c.txt")).toBe(false)
})

test("a folder is made at the end of a long folder, which goes as a whole while the search hides most of it", async () => {
  await files.choose("Новая папка", "src")
  // Escape gives the folder up. Its absence is checked after the second folder has appeared, by
  // when a wrongly made one would be there as well.
  await typeName("never", "Escape")
  await files.choose("Новая папка", "many")
  await typeName("made")
  await expect.poll(() => exists("many/made")).toBe(true)
  expect(exists("src/never")).toBe(false)
  // The folder holds more than 300 entries, so a count below 100 means that the tree draws just a
  // part of its rows.
  expect(await files.tree.getByRole("button").count()).toBeLessThan(100)

  // A folder is deleted only as it was listed.
  await files.search.fill("made")
  // The new folder has to be in the listing before the search narrows it, or the deletion would
  // not be of the folder as listed.
  await files.row("made").waitFor()
  await files.search.fill("1150")
  // "1150" leaves two rows, the folder and `1150.txt`. Deleting now must still take the hundreds
  // of files that the search hides.
  await expect.poll(() => files.tree.getByRole("button").count()).toBe(2)
  await files.choose("Удалить папку", "many")
  await answer("Папка «many» будет удалена", "Удалить папку")
  await expect.poll(() => exists("many")).toBe(false)
  await files.search.fill("нет такого")
  await shows("Ничего не найдено.")
  await files.search.fill("")
  // The rows below would still move up under the pointer of the next test.
  await files.row("src").waitFor()
  await files.row("many").waitFor({ state: "detached" })
})

test("dropped files are imported without overwriting, but no folder, and no rows of another project", async () => {
  const { page } = it.app
  const outside = temporaryFolder({ "folder/inner.txt": "", "b.txt": "извне", "dropped.txt": "извне" })
  // Three entries are dropped: a folder, a `b.txt` that the project already has, and a new file.
  // This gives one added and two not added, and the project's `b.txt` keeps "бета!".
  const data = { items: [], files: readdirSync(outside).map((name) => join(outside, name)), dragOperationsMask: 1 }
  const { x, y } = (await files.tree.boundingBox())!
  // A script in the page cannot give a drop real paths from the disk, so the drag is sent through
  // the browser's debugging protocol.
  const devTools = await page.context().newCDPSession(page)
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await devTools.send("Input.dispatchDragEvent", { type, x: x + 20, y: y + 20, data })
  }
  await shows("Добавлено файлов: 1.")
  await shows("Не добавлено файлов: 2.")
  expect(["b.txt", "dropped.txt"].map(onDisk)).toEqual(["бета!", "извне"])

  // Imitates rows dragged from the tree of another project. The path exists in this project too,
  // so only the project mark tells the two apart; ignoring it would move the wrong file.
  await files.tree.evaluate((tree) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.setData("text/plain", 'ruvoz-uveruri-vizur:["src/inner.txt"]')
    dataTransfer.setData("application/x-velto-project", "other")
    tree.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }))
  })
  await shows("Не удалось определить файлы для переноса.")
  expect(exists("src/inner.txt")).toBe(true)
})

test("each end of a run brings the files that nobody watches, and a row dropped on the editor writes nothing", async () => {
  const letAgentMake = (name: string) =>
    it.endpoint.reply([{ tool: "bash", input: { command: `touch ${name}`, description: "Журнал" } }])
  await files.open("b.txt")
  // Dropped text would normally be inserted at the pointer. The last check of this test finds
  // "бета!" unchanged.
  await files.row("a.txt").dragTo(files.editor)
  // Logs are not watched in any project, and outside Git no file is.
  letAgentMake("made.log")
  it.endpoint.reply([{ text: "Создал." }])
  await chat.send("Создай")
  await files.row("made.log").waitFor()
  // The only reply queued for the second prompt, so the run fails after the command. The file
  // still has to show up in the tree.
  letAgentMake("failed.log")
  // The model refuses the step that follows.
  await chat.send("Создай ещё")
  await files.row("failed.log").waitFor()
  expect(await files.text()).toBe("бета!")
})

test("a crumb's menu opens a file by keyboard, and the chat takes the text with its edits", async () => {
  await panel.view.locator("header [aria-haspopup=menu]").last().click()
  const focused = it.app.page.getByRole("menu", { name: /^Содержимое/ }).locator(":focus")
  // The menu starts on its first entry, the folder. Up from there wraps round to the last one,
  // `README.MDX`.
  await expect.poll(() => focused.getAttribute("title")).toBe("src")
  await press("ArrowUp")
  await expect.poll(() => focused.getAttribute("title")).toBe("README.MDX")
  await press("Enter")
  await panel.view.getByRole("heading", { name: "Раздел" }).waitFor()

  await files.choose("Добавить в контекст", "README.MDX")
  it.endpoint.reply([{ text: "Вижу." }])
  await chat.send("Посмотри")
  await chat.answered("Вижу.")
  // The section was never saved, so the model got the text from the editor and not from the disk.
  expect(JSON.stringify(it.endpoint.requests)).toContain("## Раздел")
})

test("another project takes the tab only once its edits are given up", async () => {
  const other = repository({ "other.txt": "" })
  await addProject(it.app, other.path)
  const chooseOther = async () => {
    await panel.view.locator("header").getByRole("button").first().click()
    await it.app.page.locator(".dropdown-menu").getByText(basename(other.path)).last().click()
  }
  await chooseOther()
  await answer("Отменить изменения?", "Отмена")
  // Cancelling leaves the old project with its document and its unsaved section.
  await panel.view.getByRole("heading", { name: "Раздел" }).waitFor()

  await chooseOther()
  await answer("Отменить изменения?", "Отменить изменения")
  await files.row("other.txt").waitFor()
  await panel.view.getByText("Выберите файл справа").waitFor()
  // Giving the edit up must not write it: the disk still has the text the project was made with.
  expect(onDisk("README.MDX")).toBe(FILES["README.MDX"])
})

test("every way out asks before it drops an edit, and the window's own button then closes the app", async () => {
  const { page, host } = it.app
  await files.open("other.txt")
  await files.append("!")
  // The wait is registered before the closing starts, and the closing is not awaited, because the
  // question has to be answered meanwhile.
  const question = page.waitForEvent("dialog")
  // As the window manager does it.
  void page.close({ runBeforeUnload: true })
  // Dismissing the browser's question keeps the page open, so the other ways out can be tried on
  // the same edit.
  await (await question).dismiss()

  await sidebarOf(it.app)
    .getByRole("button", { name: /Свой сервер моделей/ })
    .click()
  await chat.button("Выйти").click()
  await answer("Отменить изменения?", "Отмена")
  const close = () => chat.button("Закрыть").click()
  await close()
  await answer("Отменить изменения?", "Отмена")
  // Three attempts to leave were cancelled and the edit is still there.
  expect(await files.text()).toBe("!")

  await close()
  // Pressed directly and not through `answer`, which would wait for the dialog to go while the
  // whole window is closing. The app ends here, so this test has to be the last.
  await chat.button("Отменить изменения").click()
  expect(await host.exited).toBe(0)
})
