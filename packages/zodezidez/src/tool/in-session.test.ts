// The tools that steer sessions, and what the calls of one answer have to do with each other, in a session at work.
import { readFileSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { waitFor } from "@zodezidez/core/testing/eventually"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Fiber, Layer } from "effect"
import { afterEach, beforeEach, expect } from "vitest"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as Permission from "../permission/index.ts"
import * as Question from "../question/index.ts"
import * as SessionPrompt from "../session/prompt.ts"
import * as Session from "../session/session.ts"
import { chat, isStep, told } from "../testing/chat.ts"
import * as ModelServer from "../testing/model-server.ts"

/**
 * Each test gets a server of its own, so the requests counted by one test hold none from another.
 */
let models: ModelServer.ModelServer
beforeEach(async () => {
  models = await ModelServer.start()
})
afterEach(() => models.close())

/**
 * Replies and counts use the same filter, `isStep`. Other requests to the server neither use up a
 * scripted reply nor shift the indexes of `steps()`.
 */
const reply = (...steps: ReadonlyArray<ModelServer.Step>) => models.reply(steps, { matches: isStep })
const steps = () => models.requests.filter(isStep)
/**
 * Puts a whole new set of flags in place of the usual one. A flag that isn't given is undefined,
 * and the cast lets such a partial set through.
 */
const flags = (given: Partial<RuntimeFlags.Service["Service"]>) =>
  [RuntimeFlags.node, Layer.succeed(RuntimeFlags.Service, { client: "cli", ...given } as never)] as const

const task = { description: "Count", prompt: "Count to 3", subagent_type: "general" }
const callsOf = (messages: ReadonlyArray<V1.WithParts>) =>
  messages.flatMap(({ parts }) => parts.flatMap((part) => (part.type === "tool" ? [part] : [])))

/** Waits until the user is asked something. */
const firstQuestion = Effect.gen(function* () {
  const questions = yield* Question.Service
  for (;;) {
    const [asked] = yield* questions.list()
    if (asked) return asked
    yield* Effect.sleep(20)
  }
})

it.live("a subagent's answer is the result of the call, and it can't hand the task on", () =>
  chat(models, {}, ({ say, messages }) =>
    Effect.gen(function* () {
      // Both sessions draw on one row of replies: the first goes to the parent, the second to the
      // subagent, the third to the parent once it has the result.
      reply({ tool: "task", input: task })
      reply({ text: "1, 2, 3" })
      reply({ text: "It counted." })
      expect(told(yield* say("Go"))).toEqual(["It counted."])
      const output = expect.stringContaining("\n1, 2, 3\n")
      expect(callsOf(yield* messages)).toMatchObject([{ tool: "task", state: { status: "completed", output } }])
      const offered = steps().map(({ body }) => body.tools.map((tool: any) => tool.function.name))
      // The middle request is the subagent's, and the task tool is missing from what it is
      // offered.
      expect(offered.map((names) => names.includes("task"))).toEqual([true, false, true])
    }),
  ),
)

it.live("a session that is stopped stops its subagent", () =>
  chat(models, {}, ({ id, say, messages }) =>
    Effect.gen(function* () {
      reply({ tool: "task", input: task })
      // The answer never ends by itself, so the subagent is still at work when the parent is
      // cancelled.
      reply({ text: "1" }, { pause: Number.POSITIVE_INFINITY })
      const turn = yield* Effect.forkChild(say("Go"))
      // The second request is the subagent's. Cancelling before it arrives would stop the parent
      // alone and prove nothing about the child.
      yield* waitFor(() => expect(steps()).toHaveLength(2))
      yield* (yield* SessionPrompt.Service).cancel(id)
      yield* Fiber.join(turn)
      // The server may notice the closed connection a little after the turn has ended, so this is
      // waited for.
      yield* waitFor(() => expect(steps()[1]!.isAborted).toBe(true))
      expect(callsOf(yield* messages)).toMatchObject([{ state: { status: "error", error: "Tool execution aborted" } }])
    }),
  ),
)

it.live("a session that is stopped takes its question back", () =>
  chat(models, {}, ({ id, say }) =>
    Effect.gen(function* () {
      const questions = yield* Question.Service
      reply({ tool: "question", input: { questions: [{ question: "?", header: "", options: [] }] } })
      const turn = yield* Effect.forkChild(say("Go"))
      // The question has to be listed before the cancel, or the empty list at the end would prove
      // nothing.
      yield* firstQuestion
      yield* (yield* SessionPrompt.Service).cancel(id)
      yield* Fiber.join(turn)
      expect(yield* questions.list()).toEqual([])
    }),
  ),
)

it.live("the result of a background task starts a new turn", () =>
  chat(models, { replacements: [flags({ experimentalBackgroundSubagents: true })] }, ({ say, messages }) =>
    Effect.gen(function* () {
      // Parent and child run side by side here, so the order of their requests isn't fixed. Each
      // gets its own row of replies, told apart by whether the task tool is offered.
      const isChild = ({ body }: ModelServer.ModelRequest) =>
        !body.tools?.some((tool: any) => tool.function.name === "task")
      // Holds the child's answer back until the parent's first turn is over. Otherwise the result
      // could arrive while that turn still runs.
      const answered = Promise.withResolvers<void>()
      models.reply([{ until: answered.promise }, { text: "1, 2, 3" }], {
        matches: (request) => isStep(request) && isChild(request),
      })
      const tell = (...said: ReadonlyArray<ModelServer.Step>) =>
        models.reply(said, { matches: (request) => isStep(request) && !isChild(request) })
      tell({ tool: "task", input: { ...task, background: true } })
      tell({ text: "It is counting." })
      tell({ text: "It has counted." })
      expect(told(yield* say("Go"))).toEqual(["It is counting."])
      answered.resolve()
      // The parent makes two requests in the first turn and the child one. The fourth can follow
      // only when the child has answered, so index 3 is the new turn.
      yield* waitFor(() => expect(steps()).toHaveLength(4))
      expect(JSON.stringify(steps()[3]!.body.messages.at(-1))).toContain("Background task completed: Count")
      // Nobody joins the new turn, as no `say` began it. The test waits for its last message
      // before the session is taken down.
      while (told((yield* messages).at(-1)!)[0] !== "It has counted.") yield* Effect.sleep(20)
    }),
  ),
)

it.live("an approved plan goes on under the build agent in the same turn", () =>
  chat(models, { replacements: [flags({ experimentalPlanMode: true })] }, ({ id, say }) =>
    Effect.gen(function* () {
      const questions = yield* Question.Service
      reply({ tool: "plan_exit", input: {} })
      reply({ text: "I am building." })
      const turn = yield* Effect.forkChild(say("Plan it", { agent: "plan" }))
      const asked = yield* firstQuestion
      // One list of chosen labels for each question; the tool asked one.
      yield* questions.reply({ requestID: asked.id, answers: [["Yes"]] })
      const answer = yield* Fiber.join(turn)
      expect([told(answer), answer.info.agent]).toEqual([["I am building."], "build"])
      const users = (yield* (yield* Session.Service).messages({ sessionID: id })).filter(
        ({ info }) => info.role === "user",
      )
      // The user spoke once. The second user message comes from the approval, and its agent is
      // what moves the turn to "build".
      expect(users.map(({ info }) => info.agent)).toEqual(["plan", "build"])
    }),
  ),
)

it.live("the calls of one answer change a file in the order in which they were given, whatever the user is asked", () =>
  chat(models, { files: { a: "0", b: "0" }, config: { permission: { edit: "ask" } } }, ({ directory, say, heard }) =>
    Effect.gen(function* () {
      // Two names for one file: the calls must queue by the file they reach, not by the path they
      // were given.
      symlinkSync("a", join(directory, "link"))
      const read = (name: string) => readFileSync(join(directory, name), "utf8")
      const edit = (filePath: string, from: number, to = from + 1) => ({
        ...{ tool: "edit", input: { filePath, oldString: `${from}`, newString: `${to}` } },
      })
      // Each edit needs the text that the one before it left. In a, 0 becomes 1, then 2; the edit
      // of 7 finds nothing; then 2 becomes 3 and 3 becomes 4. In another order, some edits would
      // miss their old text.
      reply(edit("link", 0), edit("a", 1), edit("a", 7), edit("link", 2), edit("a", 3), edit("b", 0))
      reply({ text: "Done." })
      const turn = yield* Effect.forkChild(say("Go"))
      // The last one waits for nobody.
      yield* waitFor(() => expect(heard("permission.asked")).toHaveLength(2))
      // Two questions are open, one for each file, and nothing is written before they are
      // answered.
      expect([read("a"), read("b")]).toEqual(["0", "0"])
      // Six calls but five questions: the edit of 7 fails without asking. Later questions for a
      // appear only after earlier ones are answered, so each round waits for its own.
      for (let index = 0; index < 5; index++) {
        yield* waitFor(() => expect(heard("permission.asked").length).toBeGreaterThan(index))
        yield* Permission.use.reply({ requestID: heard("permission.asked")[index].id, reply: "once" })
      }
      yield* Fiber.join(turn)
      expect([read("a"), read("b")]).toEqual(["4", "1"])
    }),
  ),
)

it.live("the time of a command is without the wait for its permission", () =>
  chat(models, { config: { permission: { bash: "ask" } } }, ({ say, heard, messages }) =>
    Effect.gen(function* () {
      reply({ tool: "bash", input: { command: "true", description: "Nothing" } })
      reply({ text: "Done." })
      const turn = yield* Effect.forkChild(say("Go"))
      yield* waitFor(() => expect(heard("permission.asked")).toHaveLength(1))
      // This is an effect, not a value: each time it is run it reads the messages anew, once while
      // the question is open and once after the command has ended.
      const start = Effect.map(messages, (all) => (callsOf(all)[0]!.state as V1.ToolStateRunning).time.start)
      const asked = yield* start
      yield* Effect.sleep(1000)
      yield* Permission.use.reply({ requestID: heard("permission.asked")[0].id, reply: "once" })
      yield* Fiber.join(turn)
      // The start itself moves forward by at least the second spent waiting, so the wait can't
      // count as running time.
      expect((yield* start) - asked).toBeGreaterThanOrEqual(1000)
    }),
  ),
)
