import { execFileSync } from "node:child_process"
import { existsSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import * as Database from "@zodezidez/core/database"
import { eventually } from "@zodezidez/core/testing/eventually"
import { SqliteConnection } from "@zodezidez/sqlite-query/connection"
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest"
import { isStep, told } from "../../testing/chat.ts"
import { folder } from "../../testing/folder.ts"
import * as ModelServer from "../../testing/model-server.ts"
import { serve } from "../../testing/server.ts"

const models = await ModelServer.start()
afterAll(() => models.close())
const { request } = await serve()

let directory: string
beforeAll(() => {
  const provider = { local: { options: { baseURL: models.url, apiKey: "secret" }, models: { m: {} } } }
  const command = { slow: { template: "!`touch begun; until [ -e go ]; do sleep 0.05; done; echo Go`" } }
  directory = folder({
    "zodezidez.json": JSON.stringify({ model: "local/m", permission: { bash: "ask" }, provider, command }),
    "sum.sh": "echo $(($1 - $2))\n",
    "inner/a.txt": "",
    "test.sh": '[ "$(sh sum.sh 1 2)" = 3 ] && echo all passed\n',
  })
  execFileSync("git", ["init", "-q"], { cwd: directory })
})

/** Gives the status with the answer, if there is one. */
const call = async (method: string, path: string, body?: unknown) => {
  const response = await request(path, {
    method,
    headers: { "content-type": "application/json", "x-zodezidez-directory": encodeURIComponent(directory) },
    ...(body !== undefined && { body: typeof body === "string" ? body : JSON.stringify(body) }),
  })
  const text = await response.text()
  const isJson = response.headers.get("content-type")?.startsWith("application/json")
  return { status: response.status, headers: response.headers, body: isJson ? JSON.parse(text) : text }
}
const create = async () => `/session/${(await call("POST", "/session")).body.id}`
const text = (text: string) => ({ parts: [{ type: "text", text }] })
const reply = (...steps: ReadonlyArray<ModelServer.Step>) => models.reply(steps, { matches: isStep })

/** Follows the project's events until the test ends; gives what was heard of one type. */
const listen = async () => {
  const client = new AbortController()
  const { body } = await request(`/event?directory=${encodeURIComponent(directory)}`, { signal: client.signal })
  const frames: Array<any> = []
  const read = async () => {
    let rest = ""
    for await (const text of body!.pipeThrough(new TextDecoderStream())) {
      const lines = (rest + text).split("\n\n")
      rest = lines.pop()!
      frames.push(...lines.map((line) => JSON.parse(line.slice("data: ".length))))
    }
  }
  const ended = read().catch(() => {})
  onTestFinished(() => {
    client.abort()
    return ended
  })
  return (type: string) => frames.flatMap((frame) => (frame.type === type ? [frame.properties] : []))
}

it("has a conversation in which the agent reads, edits, asks, runs the tests and answers", async () => {
  const filePath = join(directory, "sum.sh")
  reply({ text: "Let me look." }, { tool: "read", input: { filePath } })
  reply({ tool: "edit", input: { filePath, oldString: "$1 - $2", newString: "$1 + $2" } })
  reply({ tool: "bash", input: { command: "sh test.sh", description: "Run the tests" } })
  reply({ text: "It adds now." })

  const heard = await listen()
  const { body: session } = await call("POST", "/session")
  const path = `/session/${session.id}`
  expect(await call("POST", `${path}/prompt_async`, text("Mend the sum."))).toMatchObject({ status: 204, body: "" })

  const asked = await eventually(() => heard("permission.asked")[0] ?? expect.fail())
  expect(asked).toMatchObject({ sessionID: session.id, permission: "bash", patterns: ["sh test.sh"] })
  expect((await call("GET", "/permission")).body).toEqual([asked])
  expect((await call("GET", "/session/status")).body).toEqual({ [session.id]: { type: "busy" } })
  expect((await call("POST", `/permission/${asked.id}/reply`, { reply: "once" })).body).toBe(true)
  await eventually(() => expect(heard("session.idle")).not.toEqual([]))

  const { body: messages } = await call("GET", `${path}/message`)
  expect(messages.flatMap(told)).toEqual([
    "Mend the sum.",
    "Let me look.",
    "read completed",
    "edit completed",
    "bash completed",
    "It adds now.",
  ])
  expect(messages.at(-2).parts.find(({ type }: any) => type === "tool").state.output).toContain("all passed")
  expect(readFileSync(filePath, "utf8")).toBe("echo $(($1 + $2))\n")
  const shown = heard("message.part.updated").map(({ part }) => part)
  for (const part of messages.flatMap(({ parts }: any) => parts)) expect(shown).toContainEqual(part)
})

it("the agent's question gets the user's answer", async () => {
  const path = await create()
  const options = [{ label: "Yes", description: "Do it" }]
  reply({ tool: "question", input: { questions: [{ question: "Shall I?", header: "Go", options }] } })
  reply({ text: "So be it." })
  const prompt = call("POST", `${path}/message`, text("Ask me"))
  const [asked] = await eventually(async () => {
    const { body } = await call("GET", "/question")
    expect(body).toHaveLength(1)
    return body
  })
  expect((await call("POST", `/question/${asked.id}/reply`, { answers: [["Yes"]] })).body).toBe(true)
  expect(told((await prompt).body)).toEqual(["So be it."])
  const { messages } = models.requests.findLast(isStep)!.body
  expect(messages.at(-1)).toMatchObject({ role: "tool", content: expect.stringContaining("Yes") })
})

describe("what is not there", () => {
  const missing = (what: string) => ({ status: 404, body: { name: "NotFoundError", data: { message: what } } })

  it.each([
    ["GET", ""],
    ["DELETE", ""],
    ["PATCH", "", { title: "x" }],
    ["GET", "/children"],
    ["GET", "/message"],
    ["GET", "/message?limit=2"],
    ["POST", "/fork"],
    ["POST", "/prompt_async", text("Hi")],
    ["POST", "/summarize", { providerID: "local", modelID: "m" }],
    ["POST", "/unrevert"],
  ])("%s /session/ses_x%s", async (method, path, body?) => {
    expect(await call(method, `/session/ses_x${path}`, body)).toMatchObject(missing("Session not found: ses_x"))
  })

  it("is no reason to refuse an abort", async () => {
    expect(await call("POST", "/session/ses_x/abort")).toMatchObject({ status: 200, body: true })
  })

  it("may be a message, a permission or a question", async () => {
    const path = await create()
    expect(await call("GET", `${path}/message/msg_x`)).toMatchObject(missing("Message not found: msg_x"))
    const permission = { _tag: "PermissionNotFoundError", requestID: "per_x" }
    expect(await call("POST", `${path}/permissions/per_x`, { response: "once" })).toMatchObject({
      status: 404,
      body: { ...permission, message: "Permission request not found: per_x" },
    })
    expect(await call("POST", "/question/que_x/reject")).toMatchObject({
      status: 404,
      body: { _tag: "QuestionNotFoundError", requestID: "que_x", message: "Question request not found: que_x" },
    })
  })
})

it("a session that can't be deleted is not taken for one that is gone", async () => {
  const path = await create()
  const database = new DatabaseSync(Database.path())
  database.exec("create trigger stuck before delete on session begin select raise(abort, 'stuck'); end")
  expect(await call("DELETE", path)).toMatchObject({ status: 500, body: { name: "UnknownError" } })
  database.exec("drop trigger stuck")
  database.close()
  expect(await call("DELETE", path)).toMatchObject({ status: 200, body: true })
  expect((await call("GET", path)).status).toBe(404)
})

it("a new session or fork needs no body, but no broken one passes", async () => {
  const path = await create()
  for (const target of ["/session", `${path}/fork`]) {
    expect((await call("POST", target)).status).toBe(200)
    expect((await call("POST", target, " \n")).status).toBe(200)
    expect(await call("POST", target, "{")).toMatchObject({ status: 400, body: { name: "BadRequest" } })
    expect((await call("POST", target, { messageID: "x", parentID: "x" })).status).toBe(400)
  }
  expect((await call("POST", "/session", { title: "Mine" })).body.title).toBe("Mine")
})

it("a session is never put where nobody can reach it", async () => {
  const { status } = await call("POST", "/session", { title: "Lost", workspaceID: "wrk_x" })
  expect(status).toBe(500)
  expect((await call("GET", "/session?search=Lost")).body).toEqual([])
})

it("lists the project's sessions, or those of the directory that the address names", async () => {
  const title = "In the list"
  const inner = `/session?directory=${encodeURIComponent(join(directory, "inner"))}`
  const [first, second] = [await call("POST", "/session", { title }), await call("POST", inner, { title })]
  const listed = async (path: string) => (await call("GET", `${path}&search=${title}`)).body.map(({ id }: any) => id)
  expect((await listed("/session?")).sort()).toEqual([first.body.id, second.body.id].sort())
  expect(await listed(inner)).toEqual([second.body.id])
  expect(await listed(`${inner}&scope=project`)).toHaveLength(2)
  expect(await listed("/session?limit=0")).toEqual([])
  expect((await call("GET", "/session?roots=yes")).status).toBe(400)
})

it("changes add up, also those that arrive together", async () => {
  const path = await create()
  const { body: before } = await call("GET", path)
  const { body: renamed } = await call("PATCH", path, { title: "New" })
  expect(renamed).toEqual({ ...before, title: "New" })

  const rules = ["a", "b", "c", "d"].map((pattern) => ({ permission: "edit", pattern, action: "allow" }))
  await Promise.all(rules.map((rule) => call("PATCH", path, { permission: [rule] })))
  const { body: after } = await call("GET", path)
  expect(after.permission).toHaveLength(rules.length)
  expect(after.permission).toEqual(expect.arrayContaining(rules))
})

it("refuses an archive time that could not be read back", async () => {
  const path = await create()
  for (const archived of [9007199254740994, -1e300]) {
    expect((await call("PATCH", path, { time: { archived } })).status).toBe(400)
  }
  await call("PATCH", path, { time: { archived: Number.MAX_SAFE_INTEGER } })
  expect((await call("GET", path)).body.time.archived).toBe(Number.MAX_SAFE_INTEGER)
})

describe("messages come in pages", () => {
  const said = (body: any) => body.flatMap(told).join("")
  let path: string
  beforeAll(async () => {
    path = await create()
    for (const each of "12345") await call("POST", `${path}/message`, { ...text(each), noReply: true })
  })

  it("that lead from one to the next", async () => {
    let next = `${path}/message?limit=2&directory=${encodeURIComponent(directory)}`
    const pages: Array<string> = []
    while (next) {
      const { body, headers } = await call("GET", next)
      pages.push(said(body))
      next = /^<(.+)>; rel="next"$/.exec(headers.get("link") ?? "")?.[1] ?? ""
      if (next) expect(new URL(next).searchParams.get("before")).toBe(headers.get("x-next-cursor"))
    }
    expect(pages).toEqual(["45", "23", "1"])
  })

  it("unless all are wanted", async () => {
    const { headers } = await call("GET", `${path}/message?limit=1`)
    const { body, headers: plain } = await call("GET", `${path}/message?limit=0&before=${headers.get("x-next-cursor")}`)
    expect(said(body)).toBe("12345")
    expect(plain.has("link")).toBe(false)
  })

  it.each(["?before=x", "?limit=2&before=x", "?limit=-1"])("but not for %s", async (query) => {
    expect(await call("GET", `/session/ses_x/message${query}`)).toMatchObject({
      status: 400,
      body: { name: "BadRequest" },
    })
  })
})

it("a session at work refuses what would disturb it, until it is stopped", async () => {
  const heard = await listen()
  const path = await create()
  reply({ text: "Let me think." }, { pause: Number.POSITIVE_INFINITY })
  const prompt = call("POST", `${path}/message`, text("Go"))
  const [user, answer] = await eventually(async () => {
    const { body } = await call("GET", `${path}/message`)
    // The text is stored once it is complete.
    expect(body.flatMap(told)).toEqual(["Go", ""])
    return body
  })
  expect(answer.info.time.completed).toBeUndefined()

  const busy = { status: 409, body: { _tag: "SessionBusyError", message: expect.stringMatching(/^Session is busy: /) } }
  const model = { providerID: "local", modelID: "m" }
  expect(await call("POST", `${path}/summarize`, model)).toMatchObject(busy)
  expect(await call("POST", `${path}/shell`, { agent: "build", command: "true" })).toMatchObject(busy)
  expect(await call("POST", `${path}/revert`, { messageID: user.info.id })).toMatchObject(busy)
  expect(await call("DELETE", `${path}/message/${user.info.id}`)).toMatchObject(busy)

  expect((await call("POST", `${path}/abort`)).body).toBe(true)
  expect((await prompt).body.info).toMatchObject({ id: answer.info.id, error: { name: "MessageAbortedError" } })
  expect((await call("DELETE", `${path}/message/${user.info.id}`)).body).toBe(true)
  await eventually(() => expect(heard("session.idle")).not.toEqual([]))
  expect(heard("session.error")).toHaveLength(1)
})

describe("work that is stopped before it begins asks no model, and can be resumed:", () => {
  async function session() {
    const heard = await listen()
    const path = await create()
    await call("POST", `${path}/message`, { ...text("Go"), noReply: true })
    const steps = models.requests.filter(isStep).length
    return {
      path,
      async hasWaited(...statuses: ReadonlyArray<string>) {
        const changes = () => heard("session.status").filter(({ sessionID }) => path.endsWith(sessionID))
        await eventually(() => expect(changes().map(({ status }) => status.type)).toEqual(statuses))
        expect(models.requests.filter(isStep)).toHaveLength(steps)
        reply({ text: "Done." })
        await call("POST", `${path}/resume`)
        await eventually(async () => {
          const { body } = await call("GET", `${path}/message`)
          expect(told(body.at(-1))).toEqual(["Done."])
        })
      },
    }
  }

  it.each([
    ["prompt_async", text("Go on")],
    ["resume", undefined],
  ])("%s, which its own stop has overtaken", async (route, body) => {
    const { path, hasWaited } = await session()
    expect((await call("POST", `${path}/abort?run=early`)).body).toBe(true)
    expect((await call("POST", `${path}/${route}?run=early`, body)).status).toBe(204)
    // Nobody hears of an end before the run has come.
    await hasWaited("busy", "idle")
  })

  it("a command whose text is still being made", async () => {
    const { path, hasWaited } = await session()
    const command = call("POST", `${path}/command`, { command: "slow", arguments: "" })
    await eventually(() => expect(existsSync(join(directory, "begun"))).toBe(true))
    await call("POST", `${path}/abort`)
    writeFileSync(join(directory, "go"), "")
    expect((await command).status).toBe(200)
    await hasWaited("idle", "busy", "idle")
  })
})

it("an answer that nobody writes any more is shown as ended", async () => {
  const path = await create()
  reply({ text: "Well, " })
  const { body: answer } = await call("POST", `${path}/message`, text("Go"))
  const database = new DatabaseSync(Database.path())
  database.prepare("update message set data = json_remove(data, '$.time.completed') where id = ?").run(answer.info.id)
  database.close()

  const ended = { time: { completed: expect.any(Number) } }
  expect((await call("GET", `${path}/message`)).body.at(-1).info).toMatchObject(ended)
  expect((await call("GET", `${path}/message?limit=1`)).body[0].info).toMatchObject(ended)
  expect((await call("GET", `${path}/message/${answer.info.id}`)).body.info).toMatchObject(ended)
})

it("sums its history up when asked to", async () => {
  const path = await create()
  await call("POST", `${path}/message`, { ...text("Hello"), noReply: true })
  reply({ text: "They said hello." })
  expect((await call("POST", `${path}/summarize`, { providerID: "local", modelID: "m" })).body).toBe(true)
  const { body } = await call("GET", `${path}/message`)
  expect(body.at(-1)).toMatchObject({ info: { summary: true }, parts: expect.anything() })
  expect(told(body.at(-1))).toEqual(["They said hello."])
})

it("a prompt that fails in the background is heard of once", async () => {
  const heard = await listen()
  const path = await create()
  expect((await call("POST", `${path}/prompt_async`, { ...text("Hi"), agent: "nobody" })).status).toBe(204)
  await eventually(() => expect(heard("session.error")).not.toEqual([]))
  reply({ text: "Hello" })
  await call("POST", `${path}/message`, text("Hi"))
  expect(heard("session.error")).toMatchObject([
    { error: { name: "UnknownError", data: { message: expect.stringContaining("nobody") } } },
  ])
})

it("a prompt for which the disk has no room is refused, and works later", async () => {
  const path = await create()
  const statements = vi.spyOn(SqliteConnection.prototype, "arrays")
  await call("GET", "/session")
  const database = statements.mock.contexts[0] as SqliteConnection
  statements.mockRestore()
  const prompt = { ...text("long ".repeat(200_000)), noReply: true }

  database.records("PRAGMA max_page_count = 1")
  const refusal = { status: 500, body: { data: { message: "database or disk is full" } } }
  expect(await call("POST", `${path}/prompt_async`, prompt)).toMatchObject(refusal)
  database.records("PRAGMA max_page_count = 1000000000")
  expect((await call("GET", `${path}/message`)).body).toEqual([])
  expect((await call("POST", `${path}/prompt_async`, prompt)).status).toBe(204)
  expect((await call("GET", `${path}/message`)).body).toHaveLength(1)
})

it("a folder that has become a repository since is one for the model, the branch, worktrees and reverts", async () => {
  const fresh = folder({ "zodezidez.json": readFileSync(join(directory, "zodezidez.json"), "utf8"), "a.txt": "mine" })
  const query = `?directory=${encodeURIComponent(fresh)}`
  const { id } = (await call("POST", `/session${query}`)).body
  const path = `/session/${id}`
  const isIdle = async () => expect((await call("GET", `/session/status${query}`)).body).toEqual({})
  const { body: terminal } = await call("POST", `/pty${query}`, { command: "cat" })

  expect((await call("GET", `/vcs${query}`)).body).toEqual({})

  execFileSync("git", ["init", "-q", "-b", "main"], { cwd: fresh })
  expect((await call("GET", `/vcs${query}`)).body).toEqual({ branch: "main" })
  execFileSync("git", ["commit", "-q", "--allow-empty", "-m", "first"], { cwd: fresh })
  reply({ tool: "write", input: { filePath: join(fresh, "a.txt"), content: "theirs" } })
  reply({ text: "Done." })
  expect((await call("POST", `${path}/prompt_async${query}`, text("Write it"))).status).toBe(204)
  await eventually(() => expect(readFileSync(join(fresh, "a.txt"), "utf8")).toBe("theirs"))
  await eventually(isIdle)
  const [{ info: prompt }] = (await call("GET", `${path}/message${query}`)).body
  expect((await call("POST", `${path}/revert${query}`, { messageID: prompt.id })).status).toBe(200)
  expect(readFileSync(join(fresh, "a.txt"), "utf8")).toBe("mine")
  expect((await call("GET", `/pty${query}`)).body).toEqual([terminal])

  expect(JSON.stringify(models.requests.findLast(isStep))).toContain("Is directory a git repo: yes")
  expect((await call("GET", `/vcs${query}`)).body).toEqual({ branch: "main", default_branch: "main" })
  const { body: beside } = await call("POST", `/experimental/worktree${query}`, { name: "beside" })
  expect(beside.branch).toBe("zodezidez/beside")
  const project = await call("GET", `/project/current?directory=${encodeURIComponent(beside.directory)}`)
  expect(project.body.worktree).toBe(fresh)
  expect((await call("GET", `/session${query}`)).body).toMatchObject([{ id }])
})

it("a part is changed only where it belongs", async () => {
  const path = await create()
  const { body } = await call("POST", `${path}/message`, { ...text("Helo"), noReply: true })
  const [part] = body.parts
  const target = `${path}/message/${part.messageID}/part/${part.id}`
  expect((await call("PATCH", target, { ...part, text: "Hello" })).body.text).toBe("Hello")
  expect((await call("PATCH", target, { ...part, id: "prt_x" })).status).toBe(400)
  expect((await call("GET", `${path}/message`)).body.flatMap(told)).toEqual(["Hello"])
  expect((await call("DELETE", target)).body).toBe(true)
  expect((await call("GET", `${path}/message`)).body[0].parts).toEqual([])
})
