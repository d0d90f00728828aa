// What the window says when the agent server can't read one of its files, and that it recovers with the file.
import { mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import { afterAll, beforeAll, expect, it } from "vitest"
import { type SignedInApp, startSignedIn } from "./testing/signed-in.ts"
import { addProject, button, sidebarOf } from "./testing/window.ts"

let signedIn: SignedInApp
beforeAll(async () => {
  signedIn = await startSignedIn()
  await addProject(signedIn.app, signedIn.project.path)
})
afterAll(() => signedIn?.close())

/**
 * The texts of all notices at once: comparing the whole list with one entry also proves that the
 * message wasn't shown twice.
 */
const toasts = () => signedIn.app.page.getByRole("region", { name: "Уведомления" }).locator("p").allInnerTexts()
const projectRow = () => sidebarOf(signedIn.app).getByText(basename(signedIn.project.path), { exact: true })

const notUnderstood = (file: string) => `Файл настроек должен быть корректным JSONC-объектом: ${file}`
/** A folder in the file's place. */
const FOLDER = "папка"
/**
 * Each fault is the text to write and the message expected for a given path. In the second the
 * string is left open on the second line of the file, hence "строка 2".
 */
const faults = [
  ['{ "mcpServers": {} }', (file: string) => `Не удалось прочитать настройки ${file}: неизвестный ключ «mcpServers»`],
  ['{\n  "model": "a/b', (file: string) => `${notUnderstood(file)}, строка 2`],
  [FOLDER, notUnderstood],
] as const
const damage = (file: string, text: string) => (text === FOLDER ? mkdirSync(file) : writeFileSync(file, text))

it.each(faults)("one message names the user's settings: %s", async (text, describe) => {
  const { app, restart } = signedIn
  const file = join(app.home, ".config/zodezidez/zodezidez.jsonc")
  mkdirSync(dirname(file), { recursive: true })
  damage(file, text)
  // The restart makes the server meet the damaged file while starting.
  await restart()
  await sidebarOf(app).getByText(describe(file)).waitFor()
  expect(await toasts()).toEqual([`Ошибка. ${describe(file)}`])

  // `recursive` is needed for the case where a folder stands in the file's place. There is no
  // second restart: the project must come back by itself.
  rmSync(file, { recursive: true })
  await projectRow().waitFor()
})

it.each(faults)("one message names a project's settings: %s", async (text, describe) => {
  const { project, restart } = signedIn
  const file = join(project.path, "zodezidez.json")
  damage(file, text)
  await restart()
  await projectRow().click()
  await expect.poll(toasts).toEqual([`Ошибка. ${describe(file)}`])
  // The next case uses the same path, and `mkdirSync` would fail on a file left there.
  rmSync(file, { recursive: true })
})

it("one message names a damaged database", async () => {
  const { app, restart } = signedIn
  // The host is stopped first, so that nothing holds the database open or writes it again while
  // its files are replaced.
  await app.host.stop()
  const folder = join(app.home, ".local/share/zodezidez")
  const files = readdirSync(folder).filter((name) => name.includes(".db"))
  for (const name of files) rmSync(join(folder, name))
  const file = join(folder, files[0]!)
  writeFileSync(file, "garbage ".repeat(100))
  await restart()
  const retry = button(app, "Повторить подключение")
  const message = `Не удалось прочитать базу данных ${file}: file is not a database`
  await expect.poll(() => retry.locator("..").textContent()).toContain(message)
  // The message stands next to the retry button, so a notice would say it twice.
  expect(await toasts()).toEqual([])
  // Nobody presses the button: it must go away once the file is gone.
  rmSync(file)
  await retry.waitFor({ state: "detached" })
})
