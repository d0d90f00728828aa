// Takes turns back over both APIs, in a project in which the user goes on working meanwhile. The server is a process of its
// own, since it is killed too.
import { existsSync, readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { writeFiles } from "@zodezidez/core/testing/git-repository"
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest"
import { openSession, until } from "../testing/event-session.ts"
import type { Files } from "../testing/folder.ts"
import type { Step } from "../testing/model-server.ts"
import { project, type ServerProcess, startModel, startServer } from "../testing/server-process.ts"

// Puts the same scenarios to both session APIs through one set of chat helpers. A scripted model
// has the agent write files and run commands in a project folder, the test changes files itself in
// between, and a revert has to undo the former and leave the latter. The tests share one model and
// one server process, so they must run one after another, and an answer has to be scripted before
// the request that draws it. Comparing the whole folder with the expected files also catches
// leftovers.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

/**
 * Replaced by the tests that kill the process. The helpers read this variable at call time, so a
 * chat opened before a kill goes on with the new server.
 */
let server: ServerProcess
let models: Awaited<ReturnType<typeof startModel>>
beforeAll(async () => {
  models = await startModel()
  server = await startServer()
})
afterAll(async () => {
  await server.stop()
  await models.close()
})

/**
 * Commands run unasked except for touch, which the tests use to stop a turn at a permission
 * question.
 */
const projectWith = (files: Files) => {
  const options = { baseURL: models.url, apiKey: "secret" }
  const local = { npm: "@ai-sdk/openai-compatible", options, models: { m: {} } }
  const permission = { bash: { "*": "allow", "touch *": "ask" } }
  return project(models, files, { provider: { local }, permission })
}

/**
 * Reads the top level only, and a subfolder would make the read throw. Names with a leading dot
 * are skipped, so the .go signal file never counts as a result.
 */
const filesOf = (directory: string) =>
  Object.fromEntries(
    readdirSync(directory)
      .filter((name) => !name.startsWith(".") && name !== "zodezidez.json")
      .map((name) => [name, readFileSync(join(directory, name), "utf8")]),
  )

const first = async (directory: string) => {
  const call = (path: string, body?: object) => server.call(directory, path, body)
  const { id } = await call("/session", {})
  const messages = (): Promise<Array<any>> => call(`/session/${id}/message`)
  return {
    write: (name: string, content: string): Step => ({
      tool: "write",
      input: { filePath: join(directory, name), content },
    }),
    say: (text: string) => server.say(directory, id, text),
    // The list isn't narrowed to this session: the first open question of the project is taken.
    asked: () => until(async () => (await call("/permission"))[0]),
    reply: (request: string, reply: string) => call(`/permission/${request}/reply`, { reply }),
    // One completed tool call anywhere in the session is enough, so this tells something only
    // while no earlier call has completed.
    hasRun: async () =>
      (await messages()).some(({ parts }) => parts.some(({ state }: any) => state?.status === "completed")),
    /** Gives the files that are named as not brought back. */
    revert: async (turn: number): Promise<Array<string> | undefined> => {
      // Turns are counted from 0 over the user's prompts, so turn 1 is the second prompt, whatever
      // messages lie between.
      const prompts = (await messages()).filter(({ info }) => info.role === "user")
      const { revert } = await call(`/session/${id}/revert`, { messageID: prompts[turn].info.id })
      return revert.unrestored?.map((file: string) => file.slice(directory.length + 1)).sort()
    },
    undo: () => call(`/session/${id}/unrevert`, {}),
    deleteFrom: async (turn: number) => {
      const all = await messages()
      const prompts = all.filter(({ info }) => info.role === "user")
      // Deletes from the newest message back to the prompt itself. The slice is a copy, so
      // reversing it leaves the list as it was.
      for (const { info } of all.slice(all.indexOf(prompts[turn])).reverse())
        await server.client(directory)("DELETE", `/session/${id}/message/${info.id}`)
    },
  }
}
type Chat = Omit<Awaited<ReturnType<typeof first>>, "deleteFrom">

const second = async (directory: string): Promise<Chat> => {
  // Looks the server up anew for each request, or the session would hold on to a killed process.
  const client = (place: string) => (method: string, path: string, body?: unknown) =>
    server.client(place)(method, path, body)
  const session = await openSession({ client }, directory)
  return {
    write: (path, content) => ({ tool: "write", input: { path, content } }),
    say: session.say,
    asked: () => session.asked("permission"),
    reply: (request, reply) => session.post(`/permission/${request}/reply`, { reply }),
    hasRun: async () =>
      (await session.messages()).some(({ content }) =>
        content?.some(({ state }: any) => state?.status === "completed"),
      ),
    // This API gives no names of files left alone, hence undefined, and the test that compares
    // names does so for the other API only.
    revert: async (turn) => {
      const prompts = (await session.messages()).filter(({ type }) => type === "user")
      expect(await session.post("/revert/stage", { messageID: prompts[turn].id })).toMatchObject({ status: 200 })
      return undefined
    },
    undo: () => session.post("/revert/clear"),
  }
}

const bash = (command: string) => ({ tool: "bash", input: { command, description: "Run" } })
/**
 * An answer without a tool call, which ends the turn.
 */
const done = [{ text: "Done" }]

describe.each([
  ["/session", first],
  ["/api/session", second],
])("%s", (path, open) => {
  it("takes back what tools did, not what the user did beside them", async () => {
    const directory = projectWith({ written: "1", ran: "1", mine: "1" })
    const chat = await open(directory)
    const go = Promise.withResolvers<void>()
    const { length } = models.requests
    // The answer stops after its first text until the promise resolves, so the user's write to
    // "mine" falls in the middle of the model's answer, before either command.
    models.script([{ text: "So" }, { until: go.promise }, bash("ls; echo 2 > ran"), bash("touch refused")])
    const turn = chat.say("Go")
    await until(() => models.requests.length > length)
    writeFiles(directory, { mine: "while it speaks" })
    go.resolve()
    const { id } = await chat.asked()
    // The question about touch may come while the first command still runs. Without this wait, the
    // writes below could fall within that command instead of after it.
    await until(chat.hasRun)
    writeFiles(directory, { made: "after the command", written: "while it asks" })
    await chat.reply(id, "reject")
    await turn
    await chat.revert(0)
    expect(filesOf(directory)).toEqual({
      written: "while it asks",
      ran: "1",
      mine: "while it speaks",
      made: "after the command",
    })
  })

  it("takes a command back without what other chats did meanwhile", async () => {
    const directory = projectWith({ ran: "1", theirs: "1", undone: "1" })
    const [chat, other] = [await open(directory), await open(directory)]
    // Written before the command starts and taken back while it runs, so "undone" goes from 2 to 1
    // during the command. Reverting the first chat must not count that as its own change and bring
    // the 2 back.
    models.script([other.write("undone", "2")], done)
    await other.say("Write")
    // Loops until .go exists, which keeps the command running while the other chat works.
    models.script([bash("echo 2 > ran; until [ -e .go ]; do sleep 0.1; done")])
    const turn = chat.say("Go")
    await until(() => filesOf(directory).ran === "2\n")
    await other.revert(0)
    models.script([other.write("theirs", "2"), other.write("back\\slash", "2")], done)
    await other.say("Write")
    // Both chats draw on one model, so this answer is scripted only once the other chat's turn is
    // over.
    models.script(done)
    writeFiles(directory, { ".go": "" })
    await turn
    await chat.revert(0)
    expect(filesOf(directory)).toEqual({ ran: "1", theirs: "2", "back\\slash": "2", undone: "1" })
    await other.revert(0)
    expect(filesOf(directory)).toEqual({ ran: "1", theirs: "1", undone: "1" })
  })

  it("takes back only what lies between two reverts", async () => {
    const directory = projectWith({ one: "1", two: "1" })
    const chat = await open(directory)
    for (const name of ["one", "two"]) {
      models.script([chat.write(name, "2"), chat.write(`${name} more`, "2")], done)
      await chat.say(name)
    }
    const after = filesOf(directory)
    await chat.revert(1)
    const work = { two: "mine", "two more": "mine" }
    writeFiles(directory, work)
    // Turn 1 is already taken back, so only the files of turn 0 change here: "one" returns to 1
    // and "one more" goes, while the user's "two" stays.
    await chat.revert(0)
    expect(filesOf(directory)).toEqual({ one: "1", ...work })
    // Moves the revert point forward again: turn 0 comes back and turn 1 stays out.
    await chat.revert(1)
    expect(filesOf(directory)).toEqual({ ...after, ...work })
    // Unlike the reverts, undoing restores the state after both turns even over the user's text in
    // "two" and "two more".
    await chat.undo()
    expect(filesOf(directory)).toEqual(after)
  })

  it("leaves what the agent has taken back itself, whatever the user makes of it", async () => {
    const directory = projectWith({ edited: "1", put: "1", other: "1" })
    const chat = await open(directory)
    models.script([bash("echo debug >> edited; echo 2 > put; echo 2 > other")], [chat.write("made", "2")], done)
    await chat.say("Debug")
    // printf adds no newline, so "edited" and "put" are again exactly the 1 they started with.
    // Over both turns only "other" has changed, and the revert has nothing to do with the user's
    // "put" and "made".
    models.script([bash("rm made; printf 1 > edited; printf 1 > put")], done)
    await chat.say("Clean up")
    writeFiles(directory, { made: "mine", put: "mine" })
    expect(await chat.revert(0)).toBeUndefined()
    expect(filesOf(directory)).toEqual({ edited: "1", put: "mine", other: "1", made: "mine" })
  })

  it("can take back again what a killed server was taking back, and undo it", async () => {
    const names = Array.from({ length: 60 }, (_, index) => `${index}`)
    const before = Object.fromEntries(names.map((name) => [name, "1"]))
    const directory = projectWith(before)
    const chat = await open(directory)
    models.script([bash("for file in [0-9]*; do echo 2 > $file; done; echo 2 > made")], done)
    await chat.say("Go")
    const after = filesOf(directory)
    // The kill breaks this request off, and without the catch its rejection would go unhandled.
    chat.revert(0).catch(() => {})
    // The missing file shows that the revert has begun. With 60 more files to restore, the kill
    // can land in the middle of it.
    await until(() => !existsSync(join(directory, "made")))
    await server.stop("SIGKILL")
    server = await startServer()
    await chat.revert(0)
    expect(filesOf(directory)).toEqual(before)
    // Has to lead back to the state after the turn, not to the half-restored one the second revert
    // started from.
    await chat.undo()
    expect(filesOf(directory)).toEqual(after)
  })

  it("takes back what a killed server was at, but for what the user has saved since", async () => {
    const directory = projectWith({ written: "1", ran: "1", removed: "1", both: "1", mine: "1" })
    const chat = await open(directory)
    // "made" is written last, so once it exists the other changes are done, and the sleep keeps
    // the command unfinished when the kill comes.
    const command = "echo 2 > ran; echo 2 > both; rm removed; echo 2 > made; exec sleep 5"
    models.script([chat.write("written", "2"), bash(command)])
    chat.say("Go").catch(() => {})
    await until(() => existsSync(join(directory, "made")))
    await server.stop("SIGKILL")
    const saved = { both: "saved", mine: "saved" }
    writeFiles(directory, saved)
    server = await startServer()
    const named = await chat.revert(0)
    expect(filesOf(directory)).toEqual({ written: "1", ran: "1", removed: "1", ...saved })
    // "mine" is named too, although the command never touched it: it was changed after the kill,
    // with the command still open.
    if (path === "/session") expect(named).toEqual(["both", "mine"])
  })

  it("takes back what a command did before the server was killed over a question, not what the user did then", async () => {
    const directory = projectWith({ ran: "1", mine: "1" })
    const chat = await open(directory)
    const command = "echo 2 > ran; for n in $(seq 1100); do echo > made$n; done"
    models.script([bash(command), bash("touch refused")])
    chat.say("Go").catch(() => {})
    await chat.asked()
    // Here the command has finished before the user's write and the kill, so its 1100 files must
    // go and "mine" must stay at 2.
    await until(chat.hasRun)
    writeFiles(directory, { mine: "2" })
    await server.stop("SIGKILL")
    server = await startServer()
    await chat.revert(0)
    expect(filesOf(directory)).toEqual({ ran: "1", mine: "2" })
  })
})

it("doesn't bring back files that were taken back before their messages were deleted", async () => {
  const directory = projectWith({ kept: "1" })
  const chat = await first(directory)
  models.script([chat.write("kept", "2")], done)
  await chat.say("Go")
  models.script([chat.write("made", "2")], done)
  await chat.say("Go on")
  await chat.revert(1)
  await chat.deleteFrom(1)
  // Reverts across the place where the deleted turn was: "kept" returns to 1, and "made" must not
  // reappear.
  await chat.revert(0)
  expect(filesOf(directory)).toEqual({ kept: "1" })
})

it("takes back what a subagent has written, not what the user did while it read", async () => {
  const directory = projectWith({ written: "1", mine: "1" })
  const chat = await first(directory)
  const go = Promise.withResolvers<void>()
  const { length } = models.requests
  const task = { description: "Look", prompt: "Look around", subagent_type: "general" }
  models.script(
    [{ tool: "task", input: task }],
    [chat.write("written", "2")],
    [{ until: go.promise }, { text: "Seen" }],
    done,
  )
  const turn = chat.say("Go")
  // The first request starts the task, the second has the subagent write, and the third is held
  // open. At three the write is done and the subagent is still at work.
  await until(() => models.requests.length === length + 3)
  writeFiles(directory, { mine: "2", made: "2" })
  go.resolve()
  await turn
  await chat.revert(0)
  expect(filesOf(directory)).toEqual({ written: "1", mine: "2", made: "2" })
  // Only "written" returns to 2; the user's files stay as they are in both directions.
  await chat.undo()
  expect(filesOf(directory)).toEqual({ written: "2", mine: "2", made: "2" })
})
