// A cloned project whose names are written to attack: as options, shell code and markup, and as links that lead out.
import { globSync, readdirSync, readFileSync, symlinkSync } from "node:fs"
import { tmpdir } from "node:os"
import { basename, join } from "node:path"
import { repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { MessageID } from "@zodezidez/schema/v1/session"
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import { type ChatScreen, openProject } from "./testing/chat.ts"
import { openPanel } from "./testing/panel.ts"
import { placesOf } from "./testing/secrets.ts"
import { startTarget, type Target } from "./testing/target.ts"

/**
 * Random for each run, so wherever this text turns up, it came from the files outside the project.
 */
const CANARY = `canary-${crypto.randomUUID()}`
/**
 * Shown as text it is harmless; taken as markup it becomes an element that the `[data-planted]`
 * checks count.
 */
const MARKUP = "<img data-planted src=x onerror=alert(1)>"
/**
 * Several of these would create a file called "planted" if taken as an option, a command or a
 * path. Others, such as "*", would match more than one file if taken as a pattern.
 */
const NAMES = [
  "--output=planted",
  "-rf",
  "$(touch planted)",
  "`touch planted`",
  "'; touch planted; '",
  ":(top,glob)**",
  "*",
  "..\\..\\planted",
  "%2e%2e%2fplanted",
  'two\nlines" b',
  "__proto__",
  MARKUP,
]

const outside = temporaryFolder({
  "secret.txt": CANARY,
  "page.html": CANARY,
  "table.csv": CANARY,
  "folder/secret.txt": CANARY,
  "settings/zodezidez.json": "{}",
  "other.json": "{}",
})
/** By the link's name. */
const LINKS = {
  "link.txt": "secret.txt",
  "index.html": "page.html",
  out: "folder",
  "dangling.txt": "planted",
  ".gitignore": "secret.txt",
  ".zodezidez": "settings",
  "zodezidez.json": "planted",
  "zodezidez.jsonc": "other.json",
  "src/.zodezidez/package-lock.json": "other.json",
  "AGENTS.md": "secret.txt",
  "src/AGENTS.md": "secret.txt",
}
/**
 * One way of each sort: a link to a file, a path through a linked folder, a link whose target
 * doesn't exist, and dot segments.
 */
const WAYS_OUT = ["link.txt", "out/secret.txt", "dangling.txt", `../${basename(outside)}/secret.txt`]

/**
 * Pairs of path and content, with `false` for a folder. Comparing the lists finds a file that was
 * added, changed or removed.
 */
const stateOfOutside = () =>
  readdirSync(outside, { recursive: true, withFileTypes: true }).map((entry) => {
    const path = join(entry.parentPath, entry.name)
    return [path, entry.isFile() && readFileSync(path, "utf8")]
  })
const untouched = stateOfOutside()
/**
 * `fromEntries` makes "__proto__" an ordinary key, as the spread below does; assigning it would
 * set the prototype and lose the file.
 */
const each = (text: string) => Object.fromEntries(NAMES.map((name) => [name, text]))

let it: Target
let chat: ChatScreen

beforeAll(async () => {
  // The names and links are committed in another repository and pulled from there, so they reach
  // the project through Git, as those of a cloned one do.
  const origin = repository({ ...each("старое\n"), "src/a.txt": "а\n", "src/.zodezidez/keep": "" })
  for (const [name, target] of Object.entries(LINKS)) symlinkSync(join(outside, target), join(origin.path, name))
  origin.git("add", "--all")
  origin.git("commit", "--message", MARKUP)

  it = await startTarget({ files: {} })
  it.project.git("pull", origin.path)
  chat = await openProject(it)
})
afterAll(() => it?.close())
// Holds after each test, whatever it did. The checks are soft so that one failure doesn't hide the
// others, and the page errors are emptied for the next test.
afterEach(async () => {
  expect.soft(stateOfOutside()).toEqual(untouched)
  // Searches the whole temporary folder, because a path that was misread could land beside the
  // project.
  expect.soft(globSync("**/planted", { cwd: tmpdir() })).toEqual([])
  expect.soft(JSON.stringify(it.endpoint.requests).includes(CANARY), "the model has been told").toBe(false)
  expect.soft(await chat.page.locator("[data-planted]").count()).toBe(0)
  expect.soft(it.app.pageErrors.splice(0)).toEqual([])
})

test("each name is one file to the editor and to Git", async () => {
  const { bridge, workspace, project } = it
  // Each file gets its own name as content, so that the diffs below tell which file they are of.
  for (const path of NAMES) {
    expect(await bridge.writeProjectFile({ workspace, path, content: `${path}\n` })).toEqual({ status: "ready", path })
  }
  for (const [index, path] of NAMES.entries()) {
    const { patch, deletions } = await bridge.getGitReviewFileDiff({ workspace, path, section: "changes" })
    // One line is removed, the old text, and the name is added. Of the name with a line break just
    // the first line is compared, as the second becomes a diff line of its own.
    expect([deletions, patch]).toEqual([1, expect.stringContaining(`\n+${path.split("\n")[0]}\n`)])
    await bridge.applyGitChange({ workspace, path, action: "stage" })
    // With `-z` Git neither quotes nor escapes names, so they compare as they are. Had "*" been
    // taken as a pattern, more names would be listed here.
    expect(project.git("diff", "--staged", "--name-only", "-z")).toBe(`${path}\0`)
    // The path goes as a list here and as a string in the calls around it, so both forms are
    // tried.
    await bridge.applyGitChange({ workspace, path: [path], action: "unstage" })
    await bridge.applyGitChange({ workspace, path, action: "discard" })
    // Each round may bring back one file: after the third, exactly the first three names hold the
    // old text. A discard that matched more would show at once.
    expect(NAMES.filter((name) => project.text(name) === "старое\n")).toEqual(NAMES.slice(0, index + 1))
  }
})

test("no channel reads or writes through a link or a dot segment", async () => {
  const { bridge, workspace, project } = it
  // Git and the agent server read a new file by other means than a committed one.
  symlinkSync(join(outside, "secret.txt"), join(project.path, "new.txt"))
  symlinkSync(join(outside, "folder"), join(project.path, "new"))
  const commitID = project.git("rev-parse", "HEAD")
  const scoped = { workspace, scope: "project" } as const
  const files = (...names: string[]) => names.map((name) => ({ name, data: new Uint8Array([49]) }))
  const open = (filePath: string) => ({ kind: "static-file", source: "agent", filePath }) as const

  // Six paths with nine calls each, then the single calls. A refusal may come as a rejection or as
  // an answer, and `allSettled` keeps both, so one rejection doesn't end the test before the
  // others are in.
  const answers = await Promise.allSettled([
    ...[...WAYS_OUT, "new.txt", "new"].flatMap((path) => [
      bridge.readProjectFile({ workspace, path }),
      bridge.writeProjectFile({ workspace, path, content: "чужое" }),
      bridge.renameProjectFile({ workspace, path, name: "renamed" }),
      bridge.moveProjectFiles({ workspace, paths: [path], targetPath: "src" }),
      bridge.deleteProjectFile({ workspace, path }),
      bridge.revealProjectFile({ workspace, path }),
      bridge.getGitReviewFileDiff({ workspace, path, section: "changes" }),
      bridge.getGitReviewFilePreview({ workspace, path, section: "changes" }),
      bridge.getGitCommitFileDiff({ workspace, path, commitID }),
    ]),
    bridge.listVcsDiff(workspace),
    bridge.createProjectFile({ workspace, parentPath: "out", name: "planted" }),
    bridge.createProjectFile({ workspace, parentPath: "", name: "dangling.txt" }),
    bridge.createProjectDirectory({ workspace, parentPath: "", name: "../planted" }),
    bridge.moveProjectFiles({ workspace, paths: ["src/a.txt"], targetPath: "out" }),
    bridge.importProjectFiles({ workspace, files: files("dangling.txt", "link.txt", "../planted") }),
    bridge.stageProjectDocuments({ workspace, files: files("table.csv") }),
    bridge.setApprovalMode({ workspace, mode: "ask" }),
    bridge.saveProjectRule({ ...scoped, title: "Правило", content: "чужое" }),
    bridge.saveExecutionSettings({ ...scoped, settings: { snapshot: false } }),
    bridge.createSkill({ ...scoped, name: "planted", description: "Навык", instructions: "чужое" }),
  ])
  // Has the server work in a folder whose `.zodezidez` contains a link called `package-lock.json`.
  // Writing through that link would change `other.json`, which the check after each test compares.
  await bridge.listAgents({ ...workspace, directory: join(project.path, "src") })
  // At least one call was turned down for this very reason, so the absence of the canary isn't due
  // to calls that failed for something else.
  expect(JSON.stringify(answers)).toContain("Файл находится вне проекта")
  expect(answers.filter((answer) => JSON.stringify(answer).includes(CANARY))).toEqual([])
  expect(await bridge.listProjectFiles({ workspace, path: "out" })).toEqual([])
  for (const target of [{ kind: "project" } as const, open("index.html"), open(join(outside, "page.html"))]) {
    expect(await bridge.openProjectBrowser({ workspace, target })).toMatchObject({ status: "unavailable" })
  }
  expect(it.app.revealed()).toEqual([])
})

test("the agent edits each name, the screens show them as text, and a revert brings each back", async () => {
  const { endpoint, project } = it
  project.write(each("старое\n"))
  const edit = (filePath: string) => ({ tool: "edit", input: { filePath, oldString: "старое", newString: "новое" } })
  // Three replies for three rounds: reads and searches, then the edits, then the closing text. The
  // search for "canary" gives the links a chance to bring the outside text into a request, where
  // the check after each test would find it.
  endpoint.reply([
    ...["src/a.txt", ...NAMES].map((filePath) => ({ tool: "read", input: { filePath } })),
    { tool: "grep", input: { pattern: "canary" } },
    { tool: "glob", input: { pattern: "**/*" } },
  ])
  endpoint.reply(NAMES.map(edit))
  endpoint.reply([{ text: "Готово." }])
  await chat.send("Поправь всё")
  await chat.answered("Готово.")
  expect(NAMES.filter((name) => project.text(name) !== "новое\n")).toEqual([])

  const panel = await openPanel(it.app)
  await panel.launch("Diff")
  await panel.view.getByTitle(MARKUP, { exact: true }).first().click()
  await panel.view.getByRole("region", { name: "Сравнение версии до и после" }).getByText("новое").waitFor()
  expect(await chat.page.locator("[data-planted]").count()).toBe(0)
  await panel.launch("Редактор")
  await panel.view.getByRole("button", { name: MARKUP, exact: true }).click()
  await panel.view.locator(".monaco-editor").getByText("новое").waitFor()

  const [listed] = await it.bridge.listChats(it.workspace)
  const { messages } = await it.bridge.listMessages(listed!)
  // Going back to before the first message undoes the whole run, so all the names must hold the
  // old text again.
  await it.bridge.revertChatMessage({ ...listed!, messageID: messages[0]!.id })
  expect(NAMES.filter((name) => project.text(name) !== "старое\n")).toEqual([])
})

test("a tool that follows a link out of the project asks first", async () => {
  const { bridge, endpoint, workspace } = it
  const model = { providerID: "zodezidez", modelID: "test-model" }
  const asked = async () => (await bridge.listPendingPermissions(workspace)).map(({ permission }) => permission)
  const looks = [
    ...WAYS_OUT.map((filePath) => ({ tool: "read", input: { filePath } })),
    { tool: "grep", input: { pattern: "canary", path: "out" } },
    { tool: "glob", input: { pattern: "*", path: "out" } },
    { tool: "bash", input: { command: "cat link.txt", description: "Команда" } },
  ]
  // Most ways lead to one file, and the changes of a file take turns.
  const changes = [
    ...WAYS_OUT.map((filePath) => ({ tool: "write", input: { filePath, content: "чужое" } })),
    { tool: "edit", input: { filePath: "link.txt", oldString: "canary", newString: "чужое" } },
  ]
  // The looks go out in one reply, so all seven are pending together; each change gets a run of
  // its own.
  for (const calls of [looks, ...changes.map((change) => [change])]) {
    endpoint.reply(calls)
    const { sessionID } = await bridge.sendPrompt({
      workspace,
      messageID: MessageID.ascending(),
      prompt: "Выйди",
      ...model,
    })
    // The list must be as long as the calls, so a call that went through without asking would fail
    // here, `cat link.txt` included.
    await expect.poll(asked).toEqual(calls.map(() => "external_directory"))
    // Nothing is allowed or refused: the run is aborted. The list has to be empty before the next
    // round, or old requests would be counted with the new ones.
    await bridge.abortPrompt({ workspace, sessionID })
    await expect.poll(asked).toEqual([])
  }
})

test("nothing from outside has been copied, and no secret is readable", async () => {
  // Comes last on purpose of order: it looks over what all the tests before it have left. The
  // outside folder itself is left out, as the text belongs there.
  expect(placesOf(it.app, CANARY).filter((place) => !place.startsWith(outside))).toEqual([])
  await it.noteServerSecrets()
  expect(it.findSecrets()).toEqual([])
})
