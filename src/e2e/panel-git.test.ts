// The Git changes tab in the real window, over real Git. The model is scripted.
import { rmSync } from "node:fs"
import { basename, join } from "node:path"
import { at, repository, temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import { seriousViolations } from "./testing/axe.ts"
import { type ChatScreen, openProject } from "./testing/chat.ts"
import { openPanel, type Panel } from "./testing/panel.ts"
import { type SignedInApp, startSignedIn } from "./testing/signed-in.ts"
import { addProject, runCommand } from "./testing/window.ts"

const lines = Array.from({ length: 600 }, (_, index) => `step_${index + 1}()`)
/**
 * U+FEFF encodes to the byte order mark FF FE, followed by two bytes per UTF-16 code unit. The
 * diff test later expects this file to be labelled UTF-16LE.
 */
const utf16 = (text: string) => Buffer.from(`\uFEFF${text}`, "utf16le")

let it: SignedInApp
let chat: ChatScreen
let panel: Panel
const origin = at(temporaryFolder())

beforeAll(async () => {
  const files = { "notes.txt": "первая\n", "long.py": `${lines.join("\n")}\n`, "wide.txt": utf16("old text") }
  it = await startSignedIn({ files })
  // The identity goes into the repository's own config, so that a commit made from the window does
  // not depend on the Git settings of the machine.
  it.project.git("config", "user.name", "Test")
  it.project.git("config", "user.email", "test@example.com")
  origin.git("init", "--quiet", "--bare")
  // The remote is bare and still empty, so the push in the first test has to create the branch
  // there.
  it.project.git("remote", "add", "origin", origin.path)
  chat = await openProject(it)
  panel = await openPanel(it.app)
  await panel.launch("Diff")
})
// splice(0) empties the list as it reads it, so an error is charged to the test that caused it and
// not to the ones after.
afterEach(() => expect(it.app.pageErrors.splice(0).join("\n")).toBe(""))
afterAll(() => it?.close())

const column = () => panel.view.getByRole("region", { name: "Изменённые файлы" })
/**
 * The title has to equal the path as a whole, otherwise a longer path that contains this one would
 * match too.
 */
const row = (path: string) => column().getByTitle(path, { exact: true })
const message = () => panel.view.getByRole("textbox", { name: "Сообщение коммита" })
const diff = () => panel.view.getByRole("region", { name: "Сравнение версии до и после" })
const press = (name: string) => chat.button(name).first().click()

test("the agent's changes appear by themselves, and are committed past a failing hook and pushed", async () => {
  // Starting from the empty state proves that the rows awaited below come from the agent's turn.
  await column().getByText("Изменений не найдено.").waitFor()
  // The four replies make up one turn: each of the three tool calls leads to another model
  // request, and the plain text ends it.
  it.endpoint.reply([{ tool: "read", input: { filePath: "notes.txt" } }])
  it.endpoint.reply([{ tool: "edit", input: { filePath: "notes.txt", oldString: "первая", newString: "вторая" } }])
  it.endpoint.reply([{ tool: "write", input: { filePath: "added.txt", content: "новый\n" } }])
  it.endpoint.reply([{ text: "Готово." }])
  await chat.send("Поправь заметки")
  await chat.answered("Готово.")
  await row("notes.txt").waitFor()
  await row("added.txt").waitFor()

  const hooks = join(it.project.path, ".git/hooks")
  // Git skips a hook that is not executable, hence the mode 0o755. Exit code 1 makes Git abort the
  // commit, and the line on stderr is what the error message must carry.
  writeFiles(hooks, { "pre-commit": "#!/bin/sh\necho 'линтер недоволен' >&2\nexit 1\n" }, 0o755)
  // A look that began during the turn may have seen half of it, and nothing is staged that the user has not seen.
  await press("Обновить изменения")
  await expect.poll(() => chat.button("Обновить изменения").first().isEnabled()).toBe(true)
  await message().fill("Правки агента")
  // Nothing is staged yet, so this press leads to a question, which the next press answers by
  // staging and committing together.
  await press("Создать коммит")
  await press("Добавить и создать коммит")
  expect(await chat.page.getByText(/^Ошибка\. ./).textContent()).toContain("линтер недоволен")
  // Not by role: the question is still open, and hides the page behind it.
  await panel.root.getByText("Staged Changes").waitFor()
  // A failed commit must leave the typed message in place, so that the retry below needs no
  // typing.
  expect(await panel.root.getByPlaceholder("Сообщение коммита").inputValue()).toBe("Правки агента")

  // With the hook gone, the button of the question that is still open is pressed a second time and
  // now goes through.
  rmSync(join(hooks, "pre-commit"))
  await press("Добавить и создать коммит")
  await column().getByText("Изменений не найдено.").waitFor()
  expect(await message().inputValue()).toBe("")
  await press("Отправить коммиты")
  await chat.page.getByText("Коммиты отправлены").waitFor()
  // --all makes the log independent of the branch that the bare repository's HEAD names. The two
  // file names prove that the untracked added.txt went into the same commit as the edited
  // notes.txt.
  expect(origin.git("log", "--all", "-1", "--format=%s", "--name-only")).toBe("Правки агента\n\nadded.txt\nnotes.txt")
  await column().getByTitle("Нет непушенных коммитов").waitFor()
})

test("the tab follows its project while the chat is in another one, also after a saved setting", async () => {
  await runCommand(it.app, "Показать боковую панель")
  await addProject(it.app, repository({ "other.txt": "" }).path)
  await panel.view
    .getByRole("button", { name: /^Выбор проекта/ })
    .getByText(basename(it.project.path))
    .waitFor()
  // The setting is saved at the end of the first round, so the second round proves that the tab
  // still notices a new branch and a new file afterwards.
  for (const name of ["first", "second"]) {
    it.project.git("switch", "--quiet", "-c", name)
    it.project.write({ [`${name}.txt`]: "новый\n" })
    await row(`${name}.txt`).waitFor()
    await panel.view.getByRole("button", { name: `Выбор Git-ветки: ${name}` }).waitFor()
    await it.bridge.setApprovalMode({ workspace: it.workspace, mode: "ask" })
  }
})

test("a change of indentation is marked at its own line, side by side from 760 px", async () => {
  // with() returns a copy and leaves the shared array alone. Four leading spaces are the whole
  // difference, so a diff that ignored leading whitespace would mark nothing.
  it.project.write({ "long.py": `${lines.with(499, `    ${lines[499]}`).join("\n")}\n` })
  await press("Обновить изменения")
  const modified = diff().locator(".editor.modified")
  const markedNumbers = () =>
    modified.evaluate((editor) => {
      const marks = [...editor.querySelectorAll(".view-overlays .line-insert")]
      // The editor draws its marks and its line numbers in separate layers without a link between
      // them, so they are paired by their top edge: a mark level with the number 500 yields
      // ["500"].
      const tops = marks.map((mark) => mark.getBoundingClientRect().top)
      const numbers = [...editor.querySelectorAll(".line-numbers")]
      return numbers.filter((number) => tops.includes(number.getBoundingClientRect().top)).map((n) => n.textContent)
    })
  await expect.poll(markedNumbers).toEqual(["500"])

  // The limit is crossed in both directions: 760 gives two sides, 759 one, and 760 has to bring
  // the second side back.
  for (const width of [760, 759, 760]) {
    await diff().evaluate((element, px) => element.style.setProperty("width", `${px}px`), width)
    await expect.poll(() => diff().locator(".side-by-side").count()).toBe(width === 760 ? 1 : 0)
  }
  // Without this the inline width would stay and falsify the width measured in a later test.
  await diff().evaluate((element) => element.style.removeProperty("width"))
})

test("the diff follows the chosen file, and UTF-16 is shown as text", async () => {
  it.project.write({ "notes.txt": "третья\n", "wide.txt": utf16("wide text") })
  await press("Обновить изменения")
  // Chosen again and again: the watcher's reload may come at any time, and goes back to the first file.
  const textAfterChoosing = async (path: string, text: string) => {
    await row(path).click()
    // The wait is limited to five seconds, so that a choice undone by a reload fails this try
    // instead of holding up the poll.
    await panel.view.getByText(text).waitFor({ timeout: 5000 })
    return panel.view.innerText()
  }
  // step_500 is the changed line of long.py, so its absence shows that the other file's diff is
  // gone.
  await expect.poll(() => textAfterChoosing("notes.txt", "третья")).not.toContain("step_500")
  await expect.poll(() => textAfterChoosing("wide.txt", "wide text")).toContain("UTF-16LE · Working-copy version")
})

test("the tab is accessible, and in the smallest window its diff has the panel's whole width", async () => {
  it.project.write({ "notes.txt": "четвёртая\n" })
  await press("Обновить изменения")
  await row("notes.txt").click()
  await diff().waitFor()
  expect(await seriousViolations(chat.page, [".monaco-diff-editor"])).toEqual([])
  await chat.page.setViewportSize({ width: 760, height: 560 })
  await expect.poll(async () => (await panel.view.boundingBox())!.width).toBeLessThan(400)
  // With the panel under 400 px and the diff over 340, less than 60 px are left for anything
  // beside the diff.
  await expect.poll(async () => (await diff().boundingBox())!.width).toBeGreaterThan(340)
  // Half of a small screen.
  await chat.page.setViewportSize({ width: 683, height: 560 })
  await expect.poll(async () => (await panel.view.boundingBox())!.x).toBeLessThan(330)
  const { x, width } = (await chat.button("Закрыть").boundingBox())!
  // The right edge of the button has to lie inside the 683 px window, or the panel could not be
  // closed.
  expect(x + width).toBeLessThanOrEqual(683)
  await chat.page.setViewportSize({ width: 1368, height: 860 })
})

test("a window that shrinks at once never squeezes the chat below the width that it ends with", async () => {
  const width = async () => (await chat.composer.boundingBox())!.width
  // The shrinking has to start from a settled wide layout, and the window was enlarged just
  // before.
  await expect.poll(async () => (await panel.view.boundingBox())!.width).toBeGreaterThan(700)
  // The handle keeps the array alive in the page, where the observer goes on filling it. A plain
  // evaluate would return a copy taken before the window shrinks.
  const widths = await chat.composer.evaluateHandle((composer) => {
    const seen: number[] = []
    // The observer reports once when it starts and then after each layout that changes the size,
    // so it also catches a short squeeze that polling would miss. The first report keeps the list
    // from being empty.
    new ResizeObserver(() => seen.push(composer.getBoundingClientRect().width)).observe(composer)
    return seen
  })
  await chat.page.setViewportSize({ width: 760, height: 560 })
  await expect.poll(async () => (await panel.view.boundingBox())!.width).toBeLessThan(400)
  await expect.poll(width).toBeGreaterThan(340)
  expect(Math.min(...(await widths.jsonValue()))).toBeGreaterThan(340)
  await chat.page.setViewportSize({ width: 1368, height: 860 })
})

test("a damaged index is shown as a failure", async () => {
  // This ruins the repository for whatever follows, so the test has to stay last.
  it.project.write({ ".git/index": "damaged" })
  await panel.view.getByRole("alert").getByText("index").waitFor()
  // A failed look must not pass for a project without changes.
  expect(await panel.view.innerText()).not.toContain("Изменений не найдено.")
})
