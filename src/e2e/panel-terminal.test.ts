// Terminal tabs in the real window, over a real shell.
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest"
import { type ChatScreen, openProject } from "./testing/chat.ts"
import { openPanel, type Panel } from "./testing/panel.ts"
import { type SignedInApp, startSignedIn } from "./testing/signed-in.ts"
import { terminalOf } from "./testing/terminal.ts"

let it: SignedInApp
let chat: ChatScreen
let panel: Panel
let terminal: ReturnType<typeof terminalOf>

beforeAll(async () => {
  it = await startSignedIn({ colorScheme: "light" })
  chat = await openProject(it)
  panel = await openPanel(it.app, "bottom")
  terminal = terminalOf(panel)
})
afterAll(() => it?.close())
afterEach(() => expect(it.app.pageErrors.splice(0)).toEqual([]))

/**
 * stty prints rows before columns, so "24 80" becomes [24, 80] and index 1 is the width.
 */
const size = async () => (await terminal.ask("$(stty size)")).split(" ").map(Number) as [number, number]

test("the bottom panel starts with a shell in the project, whose size follows the panel and survives hiding", async () => {
  expect(await terminal.ask("$PWD")).toBe(it.project.path)
  await expect.poll(async () => (await size())[1]).toBeGreaterThan(100)
  const [, wide] = await size()

  await it.app.page.setViewportSize({ width: 1000, height: 860 })
  await expect.poll(async () => (await size())[1]).toBeLessThan(wide - 40)
  const narrow = await size()
  // The height that the shell is told has to equal the number of rows on the screen.
  expect(narrow[0]).toBe(await terminal.rows.count())

  // The trap notes each resize signal in a variable of this shell, so that a needless resize can
  // be found out later.
  await terminal.run("resized=no; trap resized=yes WINCH")
  await panel.launch("Терминал")
  // The new tab runs a shell of its own, where the variable is not set.
  expect(await terminal.ask("$resized")).toBe("")
  await panel.tabs.first().click()
  expect(await size()).toEqual(narrow)
  // Still "no": hiding the terminal and showing it again sent the shell no resize signal.
  expect(await terminal.ask("$resized")).toBe("no")
})

test("a change of theme recolours an open terminal", async () => {
  const colour = () => terminal.rows.first().evaluate((row) => getComputedStyle(row).color)
  expect(await colour()).toBe("rgb(39, 39, 42)")
  await it.app.page.emulateMedia({ colorScheme: "dark" })
  await expect.poll(colour).toBe("rgb(245, 245, 245)")
})

test("a hidden terminal takes more output than the host sends unacknowledged, and a flood can be interrupted", async () => {
  // The shell waits for the file go, so that the output starts after the tab is hidden. seq writes
  // about 1.29 million characters and would block if they were no longer taken, and then done
  // would not be written. The endless yes after it is the flood to interrupt.
  await terminal.run("until [ -e go ]; do sleep 0.1; done; seq 200000; echo yes > done; yes")
  await panel.tabs.last().click()
  // -s asks for a file with content, because the shell creates done before echo has written to it.
  await terminal.run("touch go; until [ -s done ]; do sleep 0.1; done")
  expect(await terminal.ask("$(cat done)")).toBe("yes")

  await panel.tabs.first().click()
  await terminal.line(/^y\s*$/).waitFor()
  await terminal.input.press("Control+c")
  await terminal.line(/[$#%]\s*$/).waitFor()
  // 130 is 128 plus 2, the number of the interrupt signal, so it was Ctrl+C that ended yes.
  expect(await terminal.ask("$?")).toBe("130")
})

test("Ctrl+Shift+C copies the selection, and Ctrl+F is the program's, not the chat's", async () => {
  it.endpoint.reply([{ text: "Ответ." }])
  await chat.send("Привет")
  await chat.answered("Ответ.")
  // cat -v prints control characters in readable form, so a Ctrl+F that reaches the program shows
  // up as ^F.
  await terminal.run("clear; echo copied; cat -v")
  // A double click selects the word under it. The line has to begin with the word, which rules out
  // the typed command.
  await terminal.line(/^copied/).dblclick({ position: { x: 10, y: 8 }, force: true })
  await terminal.input.press("Control+Shift+C")
  await expect.poll(() => it.app.page.evaluate(() => navigator.clipboard.readText())).toBe("copied")

  await terminal.input.press("Control+f")
  await terminal.line("^F").waitFor()
  expect(await chat.page.getByPlaceholder("Найти в чате").count()).toBe(0)
  // Ends cat, so that the shell takes commands again in the tests below.
  await terminal.input.press("Control+c")
})

test("the Git tab shows what a command has staged, which no file tells", async () => {
  const side = await openPanel(it.app)
  await side.launch("Diff")
  it.project.write({ "new.txt": "новый\n" })
  await side.view.getByTitle("new.txt", { exact: true }).waitFor()
  // git add changes the index and no file of the working tree, so the tab has to notice the
  // staging by other means than the project's files.
  await terminal.run("git add new.txt")
  await side.view.getByText("Staged Changes").waitFor()
})

test("an exit is told with its code, and closing a tab ends its shell", async () => {
  await terminal.run("exit 3")
  await terminal.line("[процесс завершился с кодом 3]").waitFor()

  await panel.tabs.last().click()
  const shell = Number(await terminal.ask("$$"))
  // Signal 0 is not delivered but tests whether the process exists: the call returns true while it
  // does and throws ESRCH once it is gone.
  const signal = () => process.kill(shell, 0)
  expect(signal()).toBe(true)
  await panel.close("Терминал")
  await vi.waitFor(() => expect(signal).toThrow("ESRCH"), 30_000)
})
