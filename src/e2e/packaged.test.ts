// The app as a user gets it: unpacked from its archive, far from the checkout, and worked through its window.
import { createHash, generateKeyPairSync, sign } from "node:crypto"
import { copyFileSync, existsSync, readdirSync, readFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { repository, writeFiles } from "@zodezidez/core/testing/git-repository"
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from "vitest"
import { version } from "../../scripts/build/paths.ts"
import { oldestNode } from "../../scripts/oldest-node/path.ts"
import { hasSshd, NO_SSHD, startTestHost } from "../main/ssh/testing/test-host.ts"
import { type ScriptedEndpoint, startEndpoint, submitSignInForm } from "../main/testing/endpoint.ts"
import { type App, hasAppWindow, joinWindow, NO_APP_WINDOW, startApp } from "./testing/app.ts"
import { type ChatScreen, chatScreen } from "./testing/chat.ts"
import { filesTabOf } from "./testing/files-tab.ts"
import { createInstalledMachine, type InstalledMachine } from "./testing/installed.ts"
import { openPanel } from "./testing/panel.ts"
import { bridgeOf } from "./testing/signed-in.ts"
import { startSite } from "./testing/site.ts"
import { terminalOf } from "./testing/terminal.ts"
import { addProject, enterWindow } from "./testing/window.ts"

/**
 * Built once and shared by the tests below, while `endpoint` and `app` are replaced by each
 * `start`.
 */
let machine: InstalledMachine
let endpoint: ScriptedEndpoint
let app: App

/** There is no key store here, so every start begins with it. */
async function signIn(app: App) {
  // Counting first makes the wait below take the address opened by this click. With one address
  // opened earlier it waits for index 1, so a sign-in after a restart does not submit the old
  // form.
  const before = app.openedUrls().length
  await app.page.getByRole("button", { name: "Войти", exact: true }).click()
  const form = await vi.waitUntil(() => app.openedUrls()[before], 60_000)
  await submitSignInForm(form, { address: endpoint.url, key: endpoint.settings.key })
  await enterWindow(app)
  return chatScreen(app.page)
}

async function openNewProject(chat: ChatScreen, name: string, files: Record<string, string>) {
  const directory = join(machine.home, name)
  writeFiles(directory, files)
  // Comes after the files are written by the test process and before commands run on the machine;
  // the SSH test keeps the same order for its key.
  machine.handOver()
  const git = (...args: string[]) => machine.run(directory, "git", ...args)
  git("init", "--quiet")
  git("add", "--all")
  git("commit", "--quiet", "--message", "Начало")
  await addProject(app, directory)
  // The model's name in the composer tells that the project is ready for a prompt.
  await chat.composer.getByText("test-model").waitFor({ state: "attached" })
  return { git, text: (file: string) => readFileSync(join(directory, file), "utf8") }
}

/** Announces the archive as it was packaged, and answers the settings by which an app finds it. */
async function startFeed() {
  // The pair is made anew for each feed, and the app learns the public half through its
  // environment.
  const { publicKey, privateKey } = generateKeyPairSync("ed25519")
  const archive = readFileSync(machine.archive)
  const sha256 = createHash("sha256").update(archive).digest("hex")
  // What is signed is the version, a line break and the hex digest, so neither the number nor the
  // archive can be exchanged alone. The algorithm is `null` because Ed25519 does its own hashing.
  const signature = sign(null, Buffer.from(`${version}\n${sha256}`), privateKey).toString("base64")
  const latest = JSON.stringify({ version, file: "app.tar.gz", sha256, signature })
  // Any address but `/latest.json` gets the archive, so the `file` name in the announcement is not
  // checked here.
  const feed = await startSite(({ url }, response) => response.end(url === "/latest.json" ? latest : archive))
  onTestFinished(feed.close)
  return { RADAD_UPDATE_URL: feed.url, RADAD_UPDATE_KEY: String(publicKey.export({ type: "spki", format: "pem" })) }
}

async function start(env = {}) {
  endpoint = await startEndpoint()
  onTestFinished(() => endpoint.close())
  app = await startApp({ machine, env })
  // Vitest runs these callbacks in reverse order, so the hosts end before the endpoint closes. The
  // machine is asked for its hosts because after an update the running one is no longer
  // `app.host`. Waiting for none keeps the next test from meeting an old host.
  onTestFinished(async () => {
    for (const pid of machine.hosts()) process.kill(pid)
    await vi.waitUntil(() => machine.hosts().length === 0, 60_000)
  })
  return signIn(app)
}

describe.skipIf(!hasAppWindow)(hasAppWindow ? "the packaged app" : NO_APP_WINDOW, { timeout: 300_000 }, () => {
  beforeAll(async () => {
    machine = await createInstalledMachine()
    // Git needs an author for the commits, and the log check further down expects this name.
    writeFiles(machine.home, { ".gitconfig": "[user]\nname = Анна\nemail = anna@example.com\n" })
  })
  afterAll(() => machine?.remove())

  test("holds its native packages, and the licences of what each of its builds contains", () => {
    // Run by the packaged runtime in the app's folder, so the bare names resolve from there. A
    // package that is missing or built for another platform fails its import and with it the
    // command.
    const load = `await Promise.all(["@napi-rs/keyring", "@parcel/watcher", "sharp"].map((name) => import(name)))`
    machine.run(machine.appFolder, "runtime/node", "--input-type=module", "--eval", load)

    const licences = readFileSync(join(machine.appFolder, "LICENSES.txt"), "utf8")
    // An entry starts with a line of eighty `=`, and the first word of the next line is its name.
    const names = [...licences.matchAll(/^={80}\n(\S+)/gm)].map(([, name]) => name)
    const held = [
      "Node.js",
      "ssh2",
      "cborg",
      "effect",
      "tree-sitter-bash",
      "svelte",
      "@shikijs/langs",
      "@fontsource/inter",
    ]
    expect(names).toEqual(expect.arrayContaining(held))
    // `arrayContaining` puts up with extra names, so one that must be absent needs a check of its
    // own.
    expect(names).not.toContain("vite")
  })

  test("does a day's work, and has the chat after a restart", async () => {
    let chat = await start()
    const project = await openNewProject(chat, "Мой магазин", { "price.txt": "цена: 100\n" })
    await chat.composer.getByRole("button", { name: "Режим подтверждений" }).click()
    await chat.page.getByRole("button", { name: /^Спрашивать/ }).click()
    await chat.button("Режим подтверждений: Спрашивать").waitFor()
    // Waits for the card that names the target, which ties each approval to its step. The menu has
    // to be gone before returning, or the next call could press a button of the old one.
    async function allow(target: string) {
      const card = chat.log.getByRole("region", { name: "Запрос разрешения" })
      const menu = chat.page.getByRole("dialog", { name: "Варианты разрешения" })
      await card.getByText(target).first().waitFor()
      await chat.button("Разрешить", card).click()
      await chat.button("Разрешить", menu).click()
      await menu.waitFor({ state: "detached" })
    }
    const edit = (oldString: string, newString: string) =>
      endpoint.reply([{ tool: "edit", input: { filePath: "price.txt", oldString, newString } }])

    // Asks two things of the agent's shell. The match below wants a user id that does not start
    // with 0, so not root, and a dot right after "node: ", which means that no `node` was found on
    // the path.
    const command = `echo "user $(id -u), node: $(command -v node)."`
    // The replies are served in the order they are queued: search, command, edit, closing words.
    // The approvals below must follow the same order.
    endpoint.reply([{ tool: "grep", input: { pattern: "цена" } }])
    endpoint.reply([{ tool: "bash", input: { command, description: "Проверка" } }])
    edit("100", "200")
    endpoint.reply([{ text: "Цена поднята." }])
    await chat.send("Подними цену")
    await allow("цена")
    await allow("id -u")
    await allow("price.txt")
    await chat.answered("Цена поднята.")
    // The last request carries the conversation so far, so it shows what the tools reported back
    // to the model.
    const told = JSON.stringify(endpoint.requests.at(-1)?.body)
    expect(told).toContain("цена: 100")
    expect(told).toMatch(/user [1-9]\d*, node: \./)

    const side = await openPanel(app)
    await side.launch("Diff")
    const diff = side.view.getByRole("region", { name: "Сравнение версии до и после" })
    await diff.locator(".editor.modified").getByText("200").waitFor()

    await side.launch("Редактор")
    const files = filesTabOf(side)
    await files.open("price.txt")
    await files.append("скидка: 5\n")
    await files.saveButton.click()
    await expect.poll(() => project.text("price.txt")).toBe("цена: 200\nскидка: 5\n")

    const terminal = terminalOf(await openPanel(app, "bottom"))
    // The line was just saved by the editor; reading it here shows that the shell works in the
    // project's folder.
    expect(await terminal.ask("$(tail -n 1 price.txt)")).toBe("скидка: 5")
    // `grep -c` prints the number of matching lines, so "0" means that no variable of the shell
    // holds this text.
    expect(await terminal.ask("$(env | grep -c Мои)")).toBe("0")

    await side.tabs.first().click()
    await side.view.getByRole("textbox", { name: "Сообщение коммита" }).fill("Новая цена")
    await chat.button("Создать коммит").first().click()
    await chat.button("Добавить и создать коммит").click()
    await side.view.getByText("Изменений не найдено.").first().waitFor()
    expect(project.git("log", "-1", "--format=%an: %s")).toBe("Анна: Новая цена")

    // This edit follows the commit. Undoing it must return the file to 200 with the discount line
    // kept, and take its prompt out of the chat.
    edit("200", "900")
    endpoint.reply([{ text: "Теперь дорого." }])
    await chat.send("Ещё выше")
    await allow("price.txt")
    await chat.answered("Теперь дорого.")
    expect(project.text("price.txt")).toContain("900")
    await chat.button("Откатить последнее действие").press("Enter")
    await chat.button("Откатить действие").click()
    await expect.poll(() => chat.prompts.allInnerTexts()).toEqual(["Подними цену"])
    expect(project.text("price.txt")).toBe("цена: 200\nскидка: 5\n")
    expect(app.pageErrors).toEqual([])

    // The window goes before the press is acknowledged.
    await chat.button("Закрыть").evaluate((close: HTMLElement) => void setTimeout(() => close.click()))
    // The restart waits for the host's own orderly end, as the chat has to be found again
    // afterwards.
    expect(await app.host.exited).toBe(0)
    await app.restart()
    chat = await signIn(app)
    await chat.open("Подними цену")
    await chat.answered("Цена поднята.")
    // The undone prompt must not come back with the stored chat.
    expect(await chat.prompts.allInnerTexts()).toEqual(["Подними цену"])
  })

  test("updates itself from a signed feed, and comes back as the new version", async () => {
    // The installed copy plays an older release, so that the feed can serve the very archive that was packaged.
    writeFiles(machine.appFolder, { "package.json": '{"version":"0.0.1"}', "of-the-old-version": "" })
    const old = await start(await startFeed())
    await openNewProject(old, "Заметки", { "notes.txt": "" })
    await old.button(`Скачать обновление версии ${version}`).click()
    await old.button(`Перезапустить и установить обновление версии ${version}`).click({ timeout: 120_000 })
    // The old host ends by itself to make way for the update; nobody kills it here.
    expect(await app.host.exited).toBe(0)

    // The new host has inherited the old one's output.
    await app.host.printed(/is open.*is open/s)
    // The old page went with the old process. The new window is found through the same user data,
    // and the copy of `app` keeps the other members for the sign-in.
    const { page } = await joinWindow(app.userData, {})
    const updated = { ...app, page }
    const chat = await signIn(updated)
    // The feed still announces the version that is now installed, so there must be nothing left to
    // offer.
    await expect.poll(() => bridgeOf(updated).getUpdateStatus()).toEqual({ status: "idle" })
    // The archive has no such file, so its absence shows that the folder was replaced and not
    // unpacked over.
    expect(existsSync(join(machine.appFolder, "of-the-old-version"))).toBe(false)
    // Neither a download nor a backup of the old folder may stay beside the app.
    expect(readdirSync(dirname(machine.appFolder))).toEqual(["zodez-idez"])

    await chat.composer.getByText("test-model").waitFor({ state: "attached" })
    endpoint.reply([{ text: "Я обновился." }])
    await chat.send("Ты здесь?")
    await chat.answered("Я обновился.")
  })

  test.skipIf(!hasSshd)(`brings its agent server to an SSH host (${NO_SSHD})`, async () => {
    // The remote side runs on `oldestNode`, so the server brought there has to work on it.
    const host = await startTestHost({ node: oldestNode })
    onTestFinished(host.close)
    const privateKeyPath = join(machine.home, "ssh-key")
    copyFileSync(host.privateKeyPath, privateKeyPath)
    machine.handOver()
    await start()
    const bridge = bridgeOf(app)
    const answer = await bridge.connectSshWorkspace({ ...host.fields(repository().path), privateKeyPath })
    // Puts the whole answer into the failure message, and narrows the type for the lines that read
    // `workspace`.
    if (answer.status !== "ready") throw new Error(JSON.stringify(answer))
    expect(await bridge.listChats({ kind: "ssh", workspaceID: answer.workspace.workspaceID })).toEqual([])
    // Connecting and listing must share one server on the host.
    expect(host.servers()).toHaveLength(1)
  })
})
