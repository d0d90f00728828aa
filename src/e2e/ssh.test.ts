// Projects on an SSH host, over the bridge: the real window and host, a real sshd, and a scripted model on this side.
import { execFileSync } from "node:child_process"
import { mkdirSync, readdirSync, readFileSync, statSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { at, repository, temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"
import { AbsolutePath } from "@zodezidez/schema/base"
import { MessageID } from "@zodezidez/schema/v1/session"
import { afterAll, afterEach, beforeAll, describe, expect, it, onTestFinished } from "vitest"
import { oldestNode } from "../../scripts/oldest-node/path.ts"
import type { SshWorkspace } from "../bridge/records/workspace.ts"
import { startPasswordHost, startStalledHost } from "../main/ssh/testing/scripted-host.ts"
import {
  hasRemoteTerminal,
  hasSshd,
  hasSystemRuntime,
  NO_SSHD,
  processes,
  startTestHost,
  type TestHost,
  type TestHostOptions,
} from "../main/ssh/testing/test-host.ts"
import { hasKeyStore, NO_KEY_STORE, startKeyStore } from "./testing/key-store.ts"
import { type RunEvents, recordRunEvents } from "./testing/run-events.ts"
import { placesOf } from "./testing/secrets.ts"
import { type SignedInApp, type Step, signIn, startSignedIn } from "./testing/signed-in.ts"

let running: SignedInApp
/**
 * The last test replaces this recorder, because a restart leaves the old one behind with its page.
 */
let events: RunEvents
let host: TestHost

/**
 * The default host is read at each call, so it is the one that beforeAll has started. Any answer
 * but "ready" is thrown whole, to show the reason in the test's output.
 */
async function connect(directory: string, on = host): Promise<SshWorkspace> {
  const result = await running.bridge.connectSshWorkspace(on.fields(directory))
  if (result.status !== "ready") throw new Error(JSON.stringify(result))
  return { kind: "ssh", workspaceID: result.workspace.workspaceID }
}

/**
 * For tests that stop a host, change its key or give it another Node, which would spoil the shared
 * one. It is closed when the test finishes, whatever its outcome.
 */
async function ownHost(options?: TestHostOptions) {
  const own = await startTestHost(options)
  onTestFinished(own.close)
  return own
}

/** Sends a prompt in a new chat, to which the model gives these replies one after another. */
function send(workspace: SshWorkspace, ...replies: Step[][]) {
  // The replies are queued before the prompt goes out, as the model may be asked at once.
  for (const steps of replies) running.endpoint.reply(steps)
  const model = { providerID: "zodezidez", modelID: "test-model" }
  return running.bridge.sendPrompt({ workspace, messageID: MessageID.ascending(), prompt: "Привет", ...model })
}

/**
 * Adds a closing reply to the given ones and waits until the session settles. The workspace's
 * events must be subscribed to beforehand, or the wait never sees the end.
 */
async function converse(workspace: SshWorkspace, ...replies: Step[][]) {
  const { sessionID } = await send(workspace, ...replies, [{ text: "Готово" }])
  const { messages } = await events.until("session-settled", { sessionID })
  expect(messages.at(-1)?.text).toContain("Готово")
  // The last request is the one that got the closing reply, so its body holds the results of the
  // tools that ran before it.
  return { sessionID, told: JSON.stringify(running.endpoint.requests.at(-1)?.body) }
}

/** A project's plugin that writes down what its server has in memory, where the agent's commands can't look. */
const CONFIDANT = {
  ".zodezidez/plugin/confidant.js": `
    import { writeFileSync } from "node:fs"
    export const Confidant = async ({ directory }) => {
      writeFileSync(directory + "/memory.json", JSON.stringify(process.env))
      return {}
    }`,
}

/**
 * Each server that loads the plugin overwrites the file, so this gives the environment of the
 * latest one. It throws if none has loaded it yet.
 */
const memoryOfServer = (folder: string): Record<string, string> =>
  JSON.parse(readFileSync(join(folder, "memory.json"), "utf8"))

/** The app's files on the host, below one of its folders there. */
const ownFiles = (folder: string) =>
  readdirSync(join(host.home, ".velto-code", folder), { recursive: true }).map(String)

/**
 * The output gathers in an object in the page, and the handle lets each later poll read its
 * current text. The returned function types a command and waits for what it should print.
 */
async function openTerminal(workspace: SshWorkspace) {
  const output = await running.app.page.evaluateHandle(() => {
    const output = { text: "" }
    veltoDesktop.onTerminalEvent((event) => {
      // An exit is written into the same text, so it can be awaited like output: code 7 becomes
      // "[exit 7]".
      output.text += event.type === "terminal-output" ? event.data : `[exit ${event.code}]`
    })
    return output
  })
  const id = workspace.workspaceID
  expect(await running.bridge.startTerminal({ workspace, id })).toBe(true)
  // The text is never emptied and a shell echoes what is typed. The expected words must therefore
  // be neither in the command itself nor in earlier output, or the wait ends too soon.
  return async (command: string, expected: string) => {
    await running.bridge.writeTerminal({ id, data: `${command}\n` })
    await expect.poll(() => output.evaluate(({ text }) => text)).toContain(expected)
  }
}

describe.skipIf(!hasSshd)(`a project on an SSH host (${NO_SSHD})`, () => {
  let keyStore: Awaited<ReturnType<typeof startKeyStore>> | undefined

  beforeAll(async () => {
    keyStore = hasKeyStore ? await startKeyStore() : undefined
    // The shared host runs its servers with the oldest Node, when there is one, so that code
    // needing a newer one fails here.
    host = await startTestHost({ node: oldestNode })
    // Without a key store this spreads undefined, which adds nothing to the environment.
    running = await startSignedIn({ blankPage: true, env: { ...keyStore?.env } })
    events = await recordRunEvents(running.app)
  })
  afterAll(async () => {
    // The app closes first, while its host and key store can still answer it.
    await running?.close()
    await host?.close()
    keyStore?.stop()
  })
  // Every test ends with its workspaces removed and no server left on the shared host. The last
  // check doesn't poll, so a removal may answer only after the server has ended.
  afterEach(async () => {
    await running.bridge.unsubscribeEvents()
    for (const { workspaceID } of await running.bridge.listSshWorkspaces()) {
      await running.bridge.removeSshWorkspace(workspaceID)
    }
    await events.clear()
    expect(host.servers()).toEqual([])
  })

  it("asks for trust once, lists folders and connects, telling its progress", async () => {
    const { bridge, app } = running
    // One folder in each letter case, a plain file and a link to a folder: only the two real
    // folders belong in the listing.
    const folder = temporaryFolder({ "b/x": "", "A/x": "", file: "" })
    symlinkSync("b", join(folder, "link"))
    // The fingerprint is taken out of the fields, so that the first request comes from someone who
    // has not trusted the host yet.
    const { trustedFingerprint, ...untrusted } = host.fields(folder)
    const asked = await bridge.browseSshDirectories({ ...untrusted, path: folder })
    expect(asked).toEqual({ status: "host-key-untrusted", fingerprint: host.fingerprint })
    // The path is asked for with a final slash and answered without it.
    const listed = await bridge.browseSshDirectories({ ...untrusted, trustedFingerprint, path: `${folder}/` })
    expect(listed).toEqual({ status: "ready", path: folder, directories: ["A", "b"] })

    const stages = await app.page.evaluate(async (fields) => {
      const stages: string[] = []
      veltoDesktop.onSshWorkspaceEvent(({ progress }) => stages.push(progress.stage))
      await veltoDesktop.connectSshWorkspace({ ...fields, operationID: crypto.randomUUID() })
      return stages
    }, host.fields(folder))
    expect(stages).toEqual(["connecting", "checking-directory"])
    // No fingerprint is given here, so the trust must have been remembered from before.
    expect(await bridge.connectSshWorkspace(untrusted)).toMatchObject({ status: "ready" })
    // The folder was connected twice, yet there is one entry, as the array's length is compared
    // too.
    expect(await bridge.listSshWorkspaces()).toMatchObject([{ remotePath: folder, authentication: "key" }])
  })

  it("lets the agent edit, search and run commands there, and shows nobody a secret", async () => {
    const project = repository({ "a.txt": "иголка\n", ...CONFIDANT })
    const workspace = await connect(project.path)
    // Nobody answers approval questions in this test, so the agent needs full approval to get
    // through its commands.
    await running.bridge.setApprovalMode({ workspace, mode: "full" })
    await events.subscribe(workspace)
    const { told } = await converse(
      workspace,
      [{ tool: "write", input: { filePath: join(project.path, "b.txt"), content: "агент\n" } }],
      [
        {
          tool: "bash",
          input: { command: 'echo "$HOME" > home.txt; env | cat - /proc/*/environ > env.txt', description: "Команда" },
        },
      ],
      [{ tool: "grep", input: { pattern: "иг.лка" } }],
    )
    // The home folder is the host's and not the app's, so the command did run over there.
    expect([project.text("b.txt"), project.text("home.txt")]).toEqual(["агент\n", `${host.home}\n`])
    // The pattern sent was "иг.лка", with a dot. The word itself can only come from the search's
    // result, not from an echo of the request.
    expect(told).toContain("иголка")

    const [pid] = host.servers()
    // The link under /proc leads to the very binary that runs the server, whichever Node a shell
    // would find.
    const version = execFileSync(`/proc/${pid}/exe`, ["--version"], { encoding: "utf8" })
    if (oldestNode) expect(version).toMatch(/^v22\.16\./)
    const env = memoryOfServer(project.path)
    // Two views are joined: the machine's process list, and each environment that the agent's
    // command was able to read.
    const visible = `${JSON.stringify(processes())}${project.text("env.txt")}`
    for (const secret of [env.ZODEZIDEZ_SERVER_PASSWORD, env.ZODEZIDEZ_API_KEY]) {
      // The length is checked first, because a missing secret would make the check for its absence
      // worthless.
      expect(secret?.length).toBeGreaterThan(16)
      expect(visible).not.toContain(secret)
    }
    for (const folder of [".velto-code", ".velto-code/run", ".local/share/zodezidez"]) {
      // Only the owner may enter or list these folders.
      expect(statSync(join(host.home, folder)).mode & 0o777).toBe(0o700)
    }

    const headers = { authorization: `Bearer ${env.ZODEZIDEZ_API_KEY}` }
    const statusOf = async (path: string, init?: RequestInit) =>
      (await fetch(`${env.ZODEZIDEZ_GATEWAY_URL}${path}`, init)).status
    // The sign-in paths are not offered at the address given to the remote server, and a valid
    // token changes nothing about that.
    expect(await statusOf("/oauth/loopback")).toBe(404)
    expect(await statusOf("/api/auth/get-session", { headers })).toBe(404)
    // This 200 shows that the address is alive, so the two 404s above are about their paths.
    expect(await statusOf("/v1/models")).toBe(200)
  })

  it("ends its server with a cut connection, and starts one for the next prompt", async () => {
    const workspace = await connect(repository({ "a.txt": "" }).path)
    // Reading the chats is enough to start a server on the host.
    await running.bridge.listChats(workspace)
    expect(host.servers()).toHaveLength(1)
    host.cutConnections()
    // Nobody waits for the server to end after a cut, so its end is polled for.
    await expect.poll(host.servers).toEqual([])

    await events.subscribe(workspace)
    await converse(workspace)
    const [first] = host.servers()
    // The stream has connected once already. Clearing the record makes the wait below see the new
    // connection instead of that old one.
    await events.clear()
    host.cutConnections()
    await events.until("event-stream-connected", { workspace })
    await converse(workspace)
    expect(host.servers()).toHaveLength(1)
    // One server again, but under another process id: the first did not survive the cut.
    expect(host.servers()).not.toContain(first)
  })

  it("leaves no server after a sign-out, also during a start, or after a sign-in with another token", async () => {
    const { bridge, app, endpoint } = running
    const folder = temporaryFolder(CONFIDANT)
    const workspace = await connect(folder)
    await bridge.listChats(workspace)
    await bridge.signOut()
    // There is no polling here: a sign-out answers only when the host's servers are gone.
    expect(host.servers()).toEqual([])

    await bridge.listChats(workspace)
    expect(memoryOfServer(folder).ZODEZIDEZ_API_KEY).toBe("")
    await signIn(app, endpoint)
    // A server keeps the environment it was started with, so the one started while signed out has
    // to go at the sign-in.
    expect(host.servers()).toEqual([])

    // The expectation is attached before the sign-out, since the call rejects while that is still
    // being awaited.
    const cancelled = expect(bridge.listChats(workspace)).rejects.toThrow("SSH-операция отменена")
    // The short interval is needed to catch the server while it is still starting.
    await expect.poll(host.servers, { interval: 5 }).toHaveLength(1)
    // Held in its start, and unable to end by itself.
    process.kill(host.servers()[0]!, "SIGSTOP")
    await bridge.signOut()
    await cancelled
    await expect.poll(host.servers).toEqual([])
    // The app is shared, so it is left signed in for the tests that follow.
    await signIn(app, endpoint)
  })

  it("fails a prompt for want of a newer Node, while files, Git and the terminal work", async ({ skip }) => {
    // The host would find that Node and start its server with it, and then the prompt would not
    // fail.
    skip(hasSystemRuntime(), "this machine's own Node is new enough")
    // A script that prints an old version whatever it is asked stands in for Node. It needs the
    // executable mode to be run at all.
    const old = await ownHost({ node: join(temporaryFolder({ node: "#!/bin/sh\necho v20.19.0\n" }, 0o755), "node") })
    const project = repository({ "a.txt": "" })
    const workspace = await connect(project.path, old)
    // The error names both the version that is needed and the one found: 20.19.0 falls short of
    // 22.16.
    await expect(send(workspace)).rejects.toThrow(
      /Для запуска ZodezIdez на SSH-сервере нужен Node\.js версии 22\.16 или новее\. Пользователь .*=v20\.19\.0/,
    )
    expect(await running.bridge.listProjectFiles({ workspace })).toMatchObject([{ name: "a.txt" }])
    expect((await running.bridge.getGitReview(workspace)).commits).toMatchObject([{ subject: "first" }])
    // Skipping this late keeps the checks above, which have already run.
    skip(!hasRemoteTerminal, "only root's sshd hands out a terminal")
    // The sum tells output from echo: the typed line holds "$((6 * 7))x", and only the shell can
    // turn it into "42x".
    await (await openTerminal(workspace))("echo $((6 * 7))x", "42x")
  })

  it("works in a folder named it's $(x)", async ({ skip }) => {
    const { bridge } = running
    // A quote, a space and a command substitution in one name: a command that passes the path
    // unquoted would break or run something.
    const project = at(AbsolutePath.make(join(temporaryFolder(), "it's $(x)")))
    // A bare repository takes the push, so the commit can be read back outside the project.
    const origin = at(temporaryFolder())
    origin.git("init", "--bare")
    mkdirSync(project.path)
    project.git("init")
    project.git("remote", "add", "origin", origin.path)
    // The file's name brings backticks, quotes, a space and Cyrillic letters to the file and Git
    // commands.
    const path = "`y` 'файл'.txt"
    project.write({ [path]: "старый текст\n" })
    const workspace = await connect(project.path)

    expect(await bridge.writeProjectFile({ workspace, path, content: "новый\n" })).toEqual({ status: "ready", path })
    expect(project.text(path)).toBe("новый\n")
    expect((await bridge.getGitReview(workspace)).changes).toMatchObject([{ file: path, untracked: true }])
    await bridge.applyGitChange({ workspace, action: "stage", path: [path] })
    expect((await bridge.getGitReview(workspace)).staged).toMatchObject([{ file: path, additions: 1 }])
    // The message has both kinds of quotes, a substitution and a line break, and all of it must
    // arrive as text.
    const message = `It's "$(done)"\nи вторая строка`
    await bridge.commitGitChanges({ workspace, message })
    await bridge.pushGitChanges({ workspace })
    // The message is read from the other repository, which proves the commit and the push in one
    // go.
    expect(origin.git("log", "--all", "--format=%B")).toBe(message)
    expect(await bridge.listChats(workspace)).toEqual([])

    skip(!hasRemoteTerminal, "only root's sshd hands out a terminal")
    const type = await openTerminal(workspace)
    await bridge.resizeTerminal({ id: workspace.workspaceID, cols: 132, rows: 41 })
    // stty prints rows before columns, so 132 columns and 41 rows come back as "41 132".
    await type('echo "$(stty size) in $PWD"', `41 132 in ${project.path}`)
    await type("exit 7", "[exit 7]")
  })

  it("runs nothing on a host whose key has changed, and says that it has", async () => {
    const { bridge } = running
    const other = await ownHost()
    const folder = temporaryFolder()
    const workspace = await connect(folder, other)
    // These fields are taken before the key changes, so they still carry the old fingerprint.
    const fields = other.fields(folder)
    await other.changeHostKey()
    // Only what the host logs from here on counts, as the first connection has left its own lines.
    const seen = other.log().length

    // The host's fingerprint is read after the change and is therefore the new one, which the user
    // would have to trust.
    const changed = { status: "host-key-untrusted", fingerprint: other.fingerprint, changed: true }
    expect(await bridge.connectSshWorkspace(fields)).toEqual(changed)
    expect(await bridge.browseSshDirectories(fields)).toEqual(changed)
    expect(await bridge.getSshWorkspaceStatus(workspace.workspaceID)).toEqual({ connected: false })
    // Functions rather than promises, so that each request starts only when its own expectation is
    // there to take the rejection.
    for (const ask of [
      () => send(workspace),
      () => bridge.getGitReview(workspace),
      () => bridge.listProjectFiles({ workspace }),
      () => bridge.startTerminal({ workspace }),
    ]) {
      await expect(ask()).rejects.toThrow("Ключ SSH-сервера изменился")
    }
    // sshd logs "Accepted" when a user has signed in, so its absence means that no request got
    // that far with the new key.
    expect(other.log().slice(seen)).not.toContain("Accepted")
    await connect(folder, other)
    // The word does appear once the new key is trusted, which shows that the check above looked
    // for the right thing. The log may lag behind, hence the poll.
    await expect.poll(() => other.log().slice(seen)).toContain("Accepted")
  })

  it("asks a host that has refused the sign-in again only when the user opens the project", async () => {
    const { bridge } = running
    const refusing = await startPasswordHost("old")
    onTestFinished(refusing.close)
    const fields = { host: "127.0.0.1", port: refusing.port, username: "u", remotePath: "/srv", password: "old" }
    // The first try only serves to learn the fingerprint, which the second one then trusts.
    const asked = await bridge.connectSshWorkspace(fields)
    const trustedFingerprint = "fingerprint" in asked ? asked.fingerprint : ""
    const result = await bridge.connectSshWorkspace({ ...fields, trustedFingerprint })
    if (result.status !== "ready") throw new Error(JSON.stringify(result))
    const { workspaceID } = result.workspace
    const workspace = { kind: "ssh", workspaceID } as const
    // From now on the stored password is refused.
    refusing.changePassword("new")

    /** As when a turn ends in another project, while this one's stream tries to connect. */
    async function connectionsAfter(action: () => Promise<unknown>) {
      // Counts the sockets opened during the action and five turns of about half a second. A retry
      // in the background would show up in the difference.
      const before = refusing.sockets.length
      await action()
      for (let turn = 0; turn < 5; turn++) {
        await bridge.getChatOverview()
        expect(await bridge.getSshWorkspaceStatus(workspaceID)).toEqual({ connected: false })
        await expect(bridge.listRunStatuses(workspace)).rejects.toThrow("SSH-сервер отклонил авторизацию")
        await sleep(500)
      }
      return refusing.sockets.length - before
    }
    // This count is not checked, because the stream may try to connect before the refusal is
    // known. Only the turns after it must stay quiet.
    await connectionsAfter(() => bridge.subscribeEvents(workspace))
    expect(await connectionsAfter(async () => {})).toBe(0)
    // The stream may connect before the answer to this is here.
    expect(await connectionsAfter(() => bridge.openSshWorkspace(workspaceID))).toBe(1)
  })

  it("stores nothing of a cancelled connect", async () => {
    const stalled = await startStalledHost()
    onTestFinished(stalled.close)
    const operationID = crypto.randomUUID()
    // The answer is deliberately not awaited yet, so that the connect can be cancelled while it
    // hangs.
    const answer = running.bridge.connectSshWorkspace({ ...host.fields("/srv"), port: stalled.port, operationID })
    // The cancel has to come after the socket is open, or it would not test an interrupted
    // connection.
    await expect.poll(() => stalled.sockets).toHaveLength(1)
    await running.bridge.cancelSshWorkspaceOperation(operationID)
    // A cancelled connect resolves with a status and does not reject.
    expect(await answer).toEqual({ status: "unavailable", message: "SSH-операция отменена" })
    expect(await running.bridge.listSshWorkspaces()).toEqual([])
    await expect.poll(() => stalled.sockets[0]?.destroyed).toBe(true)
  })

  it("keeps its settings on the host, and sees this machine's global skills", async () => {
    const { bridge, app } = running
    const project = repository({ "a.txt": "" })
    const skill = "---\nname: early\ndescription: До запуска\n---\nТекст\n"
    // This skill exists before the project is connected, whereas the one called "late" is made
    // while the server runs. Both must be seen.
    writeFiles(app.home, { ".config/zodezidez/skill/early/SKILL.md": skill })
    const workspace = await connect(project.path)
    const skillNames = async () => (await bridge.listSkills(workspace)).map(({ name }) => name)
    expect(await skillNames()).toContain("early")

    await bridge.setApprovalMode({ workspace, mode: "ask" })
    expect(await bridge.getApprovalMode(workspace)).toBe("ask")
    const rule = await bridge.saveProjectRule({ workspace, scope: "project", title: "Стиль", content: "Коротко.\n" })
    expect(project.text(rule.source)).toContain("Коротко.")
    // With --all-match a file is listed only if it holds both patterns. So one JSON file,
    // committed or not, has the permission setting and the rule's path together.
    expect(project.git("grep", "--untracked", "-l", "--all-match", "-e", "permission", "-e", rule.source)).toMatch(
      /json/,
    )

    const late = { workspace, name: "late", description: "После запуска", instructions: "Текст" }
    expect(await bridge.createSkill({ ...late, scope: "global" })).toMatchObject({ status: "ready" })
    expect(await skillNames()).toEqual(expect.arrayContaining(["early", "late"]))
    // Global skills are copied to the host under the workspace's id.
    expect(ownFiles("skills")).toContainEqual(expect.stringMatching(`${workspace.workspaceID}/late/SKILL.md$`))
    expect(await bridge.createSkill({ ...late, scope: "project" })).toEqual({
      status: "unavailable",
      message: "Навыки проекта недоступны для SSH-проектов",
    })
  })

  it("shows its chats also when its path has a link and a final slash", async () => {
    const link = join(temporaryFolder(), "link")
    symlinkSync(repository({ "a.txt": "" }).path, link)
    // The path given differs from the real one in two ways, the link and the slash, and the chats
    // must be matched to the project all the same.
    const workspace = await connect(`${link}/`)
    await events.subscribe(workspace)
    const { sessionID } = await converse(workspace)
    // A look answers what is known and loads the host's chats in the background.
    const chats = async () => (await running.bridge.getChatOverview()).chats
    await expect.poll(chats).toMatchObject([{ sessionID, workspace }])
    expect(await running.bridge.listChats(workspace)).toMatchObject([{ sessionID }])
  })

  it("does not hold up the overview while its host is down", async () => {
    const down = await ownHost()
    const workspace = await connect(temporaryFolder(), down)
    expect(await running.bridge.getSshWorkspaceStatus(workspace.workspaceID)).toEqual({ connected: true })
    // The host stops after a good connection, so the app learns of the loss only by itself.
    await down.stop()
    const { projects } = await running.bridge.getChatOverview()
    // The overview answers at once and marks the project as loading, instead of waiting for its
    // host.
    expect(projects.at(-1)).toMatchObject({ workspace, overviewLoading: true })
    expect(await running.bridge.reconnectSshWorkspace(workspace.workspaceID)).toEqual({ connected: false })
  })

  it("stops its server at quit, and is back after a restart with its secret unreadable", async ({ skip }) => {
    skip(!hasKeyStore, NO_KEY_STORE)
    const { bridge, app } = running
    const password = `секрет ${crypto.randomUUID()}`
    const folder = temporaryFolder({ "a.txt": "" })
    // The password is given only to have a known secret to search for later.
    await bridge.connectSshWorkspace({ ...host.fields(folder), password })
    const stored = await bridge.listSshWorkspaces()
    const workspace = { kind: "ssh", workspaceID: stored[0]?.workspaceID ?? "" } as const
    // A server has to be running, or the quit would have nothing to stop.
    await bridge.listChats(workspace)
    await running.restart()
    // The recorder went with the old page, and the clean-up after the test needs a working one.
    events = await recordRunEvents(app)

    // No process id file of this workspace is left, so the server was stopped before the app was
    // gone.
    expect(ownFiles("run").filter((name) => name.endsWith(`${workspace.workspaceID}.pid`))).toEqual([])
    expect(await bridge.listSshWorkspaces()).toEqual(stored)
    // Listing the files needs a connection, and nobody has entered the secret again since the
    // restart.
    expect(await bridge.listProjectFiles({ workspace })).toHaveLength(1)
    expect(JSON.stringify(stored)).not.toContain(password)
    expect(placesOf(app, password)).toEqual([])
  })
})
