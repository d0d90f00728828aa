// The tools that steer sessions, called by a model in a session at work.

import { it } from "@effect/vitest"
import { waitFor } from "@zodezidez/core/testing/eventually"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Fiber, Layer } from "effect"
import { afterEach, beforeEach, expect } from "vitest"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as Question from "../question/index.ts"
import * as SessionPrompt from "../session/prompt.ts"
import * as Session from "../session/session.ts"
import { chat, isStep, told } from "../testing/chat.ts"
import * as ModelServer from "../testing/model-server.ts"

let models: ModelServer.ModelServer
beforeEach(async () => {
  models = await ModelServer.start()
})
afterEach(() => models.close())

const reply = (...steps: ReadonlyArray<ModelServer.Step>) => models.reply(steps, { matches: isStep })
const steps = () => models.requests.filter(isStep)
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
      reply({ tool: "task", input: task })
      reply({ text: "1, 2, 3" })
      reply({ text: "It counted." })
      expect(told(yield* say("Go"))).toEqual(["It counted."])
      const output = expect.stringContaining("\n1, 2, 3\n")
      expect(callsOf(yield* messages)).toMatchObject([{ tool: "task", state: { status: "completed", output } }])
      const offered = steps().map(({ body }) => body.tools.map((tool: any) => tool.function.name))
      expect(offered.map((names) => names.includes("task"))).toEqual([true, false, true])
    }),
  ),
)

it.live("a session that is stopped stops its subagent", () =>
  chat(models, {}, ({ id, say, messages }) =>
    Effect.gen(function* () {
      reply({ tool: "task", input: task })
      reply({ text: "1" }, { pause: Number.POSITIVE_INFINITY })
      const turn = yield* Effect.forkChild(say("Go"))
      yield* waitFor(() => expect(steps()).toHaveLength(2))
      yield* (yield* SessionPrompt.Service).cancel(id)
      yield* Fiber.join(turn)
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
      const isChild = ({ body }: ModelServer.ModelRequest) =>
        !body.tools?.some((tool: any) => tool.function.name === "task")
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
      yield* waitFor(() => expect(steps()).toHaveLength(4))
      expect(JSON.stringify(steps()[3]!.body.messages.at(-1))).toContain("Background task completed: Count")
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
      yield* questions.reply({ requestID: asked.id, answers: [["Yes"]] })
      const answer = yield* Fiber.join(turn)
      expect([told(answer), answer.info.agent]).toEqual([["I am building."], "build"])
      const users = (yield* (yield* Session.Service).messages({ sessionID: id })).filter(
        ({ info }) => info.role === "user",
      )
      expect(users.map(({ info }) => info.agent)).toEqual(["plan", "build"])
    }),
  ),
)
