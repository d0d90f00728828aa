// What people trust the server with, tried from outside on its own process: it asks before it acts, edits the right
// place, and a revert takes back only its own work.
// biome-ignore-all lint/suspicious/noTemplateCurlyInString: The shell writes expansions like this.
import { execFileSync } from "node:child_process"
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs"
import { hostname } from "node:os"
import { join } from "node:path"
import * as Global from "@zodezidez/core/global"
import * as Glob from "@zodezidez/core/util/glob"
import * as LockDirectory from "@zodezidez/core/util/lock-directory"
import { which } from "@zodezidez/core/util/which"
import { afterAll, describe, expect, it, vi } from "vitest"
import { told } from "./testing/chat.ts"
import { type Files, folder } from "./testing/folder.ts"
import type { Step } from "./testing/model-server.ts"
import { project, startModel, startServer } from "./testing/server-process.ts"

vi.setConfig({ testTimeout: 90_000 })

// No `rg` is among the server's programs.
const programs = folder()
for (const name of ["git", "bash", "sh", "touch"]) symlinkSync(which(name)!, join(programs, name))
const environment = { PATH: programs, SHELL: join(programs, "bash"), OWN_SETTING: "1" }

const models = await startModel()
let server = await startServer(environment)
afterAll(async () => {
  await server.stop("SIGKILL")
  await models.close()
})

const done = [{ text: "Done." }]
const write = (filePath: string, content = "agent\n") => ({ tool: "write", input: { filePath, content } })
const bash = (command: string) => ({ tool: "bash", input: { command, description: "Run" } })

/** A chat in a new project. */
const open = async (files: Files = {}, config: object = {}) => {
  const directory = project(models, files, config)
  const call = (path: string, body?: object) => server.call(directory, path, body)
  const { id } = await call("/session", {})
  const path = (name: string) => join(directory, name)
  const messages = (): Promise<Array<any>> => call(`/session/${id}/message`)
  return {
    ...{ directory, path, messages },
    text: (name: string) => (existsSync(path(name)) ? readFileSync(path(name), "utf8") : undefined),
    save: (files: Files) => Object.entries(files).map(([name, text]) => writeFileSync(path(name), text)),
    /** Resolves with all that the chat holds after the turn. */
    turn: async (steps: ReadonlyArray<ReadonlyArray<Step>>, more?: object) => {
      models.script(...steps)
      await server.say(directory, id, "Go", more)
      return (await messages()).flatMap(told)
    },
    /** Waits for a question, and gives it after the answer. */
    answer: async (reply: string, meanwhile?: () => void) => {
      const question = await vi.waitUntil(async () => (await call("/permission"))[0], { timeout: 30_000 })
      meanwhile?.()
      await call(`/permission/${question.id}/reply`, { reply })
      return question
    },
    revert: async () => call(`/session/${id}/revert`, { messageID: (await messages())[0].info.id }),
    unrevert: () => call(`/session/${id}/unrevert`, {}),
  }
}

describe("with commands to be asked for", async () => {
  const config = { permission: { bash: { "*": "ask", "git status *": "allow", "echo *": "allow" } } }
  const chat = await open({ "sub/a": "" }, config)

  it.each([
    "x='a[$(touch f)]'; y=$((x))",
    "x='$(touch f)'; y=${x@P}",
    "x='a[`touch f`]'; y=$[x]",
    "x='a[$(touch f)]'; y=${!x}",
    "x='a[$(touch f)]'; y=abc; z=${y:x}",
    "x='a[$(touch f)]'; b[x]=1",
    "x='a[$(touch f)]' y=$((x))",
    "x=a\\[\\$\\(touch\\ f\\)\\]; RANDOM=x",
    "x=$'a\\x5b\\x24(touch f)]'; OPTIND=x",
    "b=(['$(touch f)']=1)",
    "y=${x:='a[$(touch f)]'}$((x))",
    "cd ${x:='a[$(touch f)]'} $((x))",
    "cd '$(touch f)'; cd ${_@P}",
    "cd 'a[$(touch f)]'; OPTIND=_",
    "x='a[$(touch f)]' y=$((x)) cd sub",
    "<<< ${x:='a[$(touch f)]'}$((x))",
    "echo ${x:='$(touch f)'} ${x@P}",
    "echo 'a[$(touch f)]'; echo $((_))",
    "echo ${x:='a[$(touch f)]'} ${HOME:x}",
  ])("refusing keeps this from running: %s", async (command) => {
    // The text is no harmless one.
    const elsewhere = folder()
    execFileSync("bash", ["-c", `(${command}\n); true`], { cwd: elsewhere, stdio: "ignore" })
    expect(existsSync(join(elsewhere, "f"))).toBe(true)

    await Promise.all([chat.turn([[bash(command)]]), chat.answer("reject")])
    expect(chat.text("f")).toBeUndefined()
  })

  it.each([
    ["PATH=./bin; git status", "PATH=./bin"],
    ["OWN_SETTING=2; git status", "OWN_SETTING=2"],
    ["echo $(PATH=./bin; git status)", "PATH=./bin"],
    ["for PATH in ./bin; do git status; done", "for PATH"],
  ])("an allowed command gets no other environment unasked: %s", async (command, pattern) => {
    const [, { patterns }] = await Promise.all([chat.turn([[bash(command)]]), chat.answer("reject")])
    expect(patterns).toContain(pattern)
  })
})

it('"always" lifts neither the bans of the user nor those of plan', async () => {
  const chat = await open({}, { permission: { edit: { "*": "ask", "secret.txt": "deny" } } })
  await Promise.all([chat.turn([[write("a.txt")], done]), chat.answer("always")])
  await chat.turn([[write("secret.txt")], [write("b.txt")], done])
  await chat.turn([[write("c.txt")], done], { agent: "plan" })
  expect(["a.txt", "b.txt", "secret.txt", "c.txt"].filter(chat.text)).toEqual(["a.txt", "b.txt"])
})

it("plan hands no task to the subagent that writes, even where all is allowed", async () => {
  const chat = await open({}, { permission: { "*": "allow", task: "allow" } })
  const task = { tool: "task", input: { description: "Write", prompt: "Write", subagent_type: "general" } }
  expect(await chat.turn([[task], done], { agent: "plan" })).toContainEqual(expect.stringMatching(/^task error.*rule/))
})

it("an old text that stands twice changes no byte, and searching needs no rg of the user's", async () => {
  const source = "if a:\n    return x\nif b:\n        return x\n"
  const chat = await open({ "a.py": source })
  const edit = { tool: "edit", input: { filePath: "a.py", oldString: "return x", newString: "return y" } }
  const searches = [
    { tool: "grep", input: { pattern: "if b" } },
    { tool: "glob", input: { pattern: "*.py" } },
  ]
  expect(await chat.turn([[edit], searches, done])).toContainEqual(expect.stringContaining("Found multiple matches"))
  expect(chat.text("a.py")).toBe(source)
  const outputs = (await chat.messages())[2].parts.flatMap(({ state }: any) => (state ? [state.output] : []))
  expect(outputs).toEqual([expect.stringContaining("a.py"), expect.stringContaining("a.py")])
})

describe("a revert", () => {
  const asking = { permission: { edit: "ask" } }
  const users = { "mine.txt": "edited\n", "new.txt": "created\n" }

  it("spares what the user did while a write waited", async () => {
    const chat = await open({ "a.txt": "old\n", "mine.txt": "old\n" }, asking)
    await Promise.all([chat.turn([[write("a.txt")], done]), chat.answer("once", () => chat.save(users))])
    expect(chat.text("a.txt")).toBe("agent\n")
    const changes = async () => (await chat.messages())[0].info.summary?.diffs.map(({ file }: any) => file)
    await expect.poll(changes, { timeout: 30_000 }).toContain("a.txt")
    await chat.revert()
    expect(["a.txt", "mine.txt", "new.txt"].map(chat.text)).toEqual(["old\n", "edited\n", "created\n"])
  })

  const read = { tool: "read", input: { filePath: "/elsewhere/a" } }
  it.each([
    ["a write in the next step", [[read], [write("mine.txt")]]],
    ["a command in the next step", [[read], [bash("echo agent > mine.txt")]]],
    ["two writes of the next step", [[read], [write("a.txt"), write("mine.txt")]]],
  ])("brings back what the user saved after a snapshot, just before %s", async (_, steps) => {
    const chat = await open({ "a.txt": "old\n", "mine.txt": "old\n" })
    await Promise.all([chat.turn([...steps, done]), chat.answer("once", () => chat.save(users))])
    expect(chat.text("mine.txt")).toBe("agent\n")
    await chat.revert()
    expect(["a.txt", "mine.txt", "new.txt"].map(chat.text)).toEqual(["old\n", "edited\n", "created\n"])
  })

  it("spares the file that the user changed instead of allowing the write", async () => {
    const chat = await open({ "mine.txt": "old\n" }, asking)
    await Promise.all([chat.turn([[write("mine.txt")]]), chat.answer("reject", () => chat.save(users))])
    await chat.revert()
    expect(["mine.txt", "new.txt"].map(chat.text)).toEqual(["edited\n", "created\n"])
  })

  it("takes back a write through a link, a command, and a custom tool with the name of a built-in one", async () => {
    const custom = `import { writeFileSync } from "node:fs"
      export default { description: "", args: {}, execute: async (_, { directory }) => (writeFileSync(directory + "/c", ""), "") }`
    const chat = await open({ "a.txt": "old\n", ".zodezidez/tool/glob.js": custom })
    symlinkSync("a.txt", chat.path("link"))
    await chat.turn([[write("link")], [bash("touch b")], [{ tool: "glob", input: {} }], done])
    expect(["a.txt", "b", "c"].map(chat.text)).toEqual(["agent\n", "", ""])
    await chat.revert()
    expect(["a.txt", "b", "c"].map(chat.text)).toEqual(["old\n", undefined, undefined])
  })

  it("takes back both ends of a move", async () => {
    const options = { baseURL: models.url, apiKey: "secret" }
    const config = { model: "local/gpt-5", provider: { local: { options, models: { "gpt-5": {} } } } }
    const chat = await open({ "a.txt": "old\n" }, config)
    const patchText = "*** Begin Patch\n*** Update File: a.txt\n*** Move to: b.txt\n@@\n-old\n+new\n*** End Patch"
    await chat.turn([[{ tool: "apply_patch", input: { patchText } }], done])
    expect(["a.txt", "b.txt"].map(chat.text)).toEqual([undefined, "new\n"])
    await chat.revert()
    expect(["a.txt", "b.txt"].map(chat.text)).toEqual(["old\n", undefined])
  })

  it("takes back the writes of a step that a killed server left, without a wait for its lock", async () => {
    const files = { "a.txt": "old\n", "mine.txt": "old\n", ".gitignore": "ignored\n", ignored: "old\n" }
    const [reverted, continued] = [await open(files), await open(files)]
    for (const chat of [reverted, continued]) {
      // The second question keeps the step open.
      const waiting = { tool: "read", input: { filePath: "/elsewhere/a" } }
      chat.turn([[write("a.txt"), write("b.txt"), write("ignored"), waiting]]).catch(() => "the kill breaks it off")
      const written = async () => (await chat.messages()).flatMap(told).filter((each) => each === "write completed")
      await expect.poll(written, { timeout: 30_000 }).toHaveLength(3)
    }
    await server.stop("SIGKILL")

    // As if the kill had come during a snapshot. These locks never grow stale, so waiting for one would never end.
    const snapshots = await Glob.scan("snapshot/*/*/HEAD", { cwd: Global.Path.data, absolute: true })
    expect(snapshots).not.toEqual([])
    for (const head of snapshots) {
      const lock = await LockDirectory.prepare(join(Global.Path.state, "locks"), `snapshot:${join(head, "..")}`)
      rmSync(lock, { recursive: true, force: true })
      mkdirSync(lock)
      const holder = { token: "", pid: server.pid, hostname: hostname(), createdAt: "" }
      writeFileSync(join(lock, "meta.json"), JSON.stringify(holder))
      utimesSync(join(lock, "meta.json"), new Date(), new Date(Date.now() + 3_600_000))
    }

    server = await startServer(environment)
    for (const chat of [reverted, continued]) chat.save(users)
    expect((await continued.turn([done])).at(-1)).toBe("Done.")
    for (const chat of [reverted, continued]) {
      const state = () => ["a.txt", "b.txt", "ignored", "mine.txt", "new.txt"].map(chat.text)
      await chat.revert()
      expect(state()).toEqual(["old\n", undefined, "agent\n", "edited\n", "created\n"])
      await chat.unrevert()
      expect(state()).toEqual(["agent\n", "agent\n", "agent\n", "edited\n", "created\n"])
    }
  })
})
