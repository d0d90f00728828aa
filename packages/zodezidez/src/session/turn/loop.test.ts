/*
 * Drives whole turns against a scripted model server, to check that prompts get answered although
 * something near them fails or is stopped, that tool results leave room in the context, and that a
 * model going in circles is halted. Tests queue replies for step requests, then compare stored
 * messages, events and the requests that the server saw. Where timing matters, a prompt runs in a
 * forked fiber and the test waits for an event before its next move.
 */
import { it } from "@effect/vitest"
import { waitFor } from "@zodezidez/core/testing/eventually"
import * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Fiber } from "effect"
import { afterEach, beforeEach, describe, expect, vi } from "vitest"
import * as Permission from "../../permission/index.ts"
import { type Client, chat, isStep, type Options, told } from "../../testing/chat.ts"
import * as ModelServer from "../../testing/model-server.ts"
import * as SessionPrompt from "../prompt.ts"
import * as Session from "../session.ts"

let models: ModelServer.ModelServer
beforeEach(async () => {
  models = await ModelServer.start()
})
afterEach(() => models.close())

const reply = (...steps: ReadonlyArray<ModelServer.Step>) => models.reply(steps, { matches: isStep })
const model = (modelID: string) => ({ providerID: "local", modelID }) as V1.User["model"]

/** Asks for a compaction that nobody has carried out yet. */
const requestCompaction = ({ id: sessionID }: Client, modelID: string) =>
  Session.Service.use((sessions) =>
    sessions.addMessage(
      {
        ...{ id: V1.MessageID.ascending(), sessionID, role: "user", agent: "build", model: model(modelID) },
        time: { created: Date.now() },
      },
      [{ type: "compaction", auto: true }],
    ),
  )

describe("a prompt is answered", () => {
  it.live("when a compaction before it fails", () =>
    chat(models, {}, (client) =>
      Effect.gen(function* () {
        // The compaction names the model "gone" and the prompt names "m". Only one reply is
        // queued, and it has to reach the prompt.
        yield* requestCompaction(client, "gone")
        reply({ text: "Yes." })
        expect(told(yield* client.say("Are you there?", { model: model("m") }))).toEqual(["Yes."])
      }),
    ),
  )

  it.live("in place of the one before, which was stopped while it made room", () =>
    chat(models, {}, (client) =>
      Effect.gen(function* () {
        const { cancel } = yield* SessionPrompt.Service
        reply({ text: "Hello." })
        yield* client.say("Hello?")
        // The refusal as too long makes the turn compact first, so the next queued reply is the
        // beginning of a summary.
        models.refuse({ status: 400, body: { error: { message: "prompt is too long" } } }, isStep)
        // The endless pause keeps the summary unfinished, so that the cancel is certain to come in
        // the middle of it.
        reply({ text: "They" }, { pause: Number.POSITIVE_INFINITY })
        const running = yield* Effect.forkChild(client.say("Do this"))
        // One delta is from "Hello." and the second from "They", which shows that the summary has
        // begun.
        yield* waitFor(() => expect(client.heard("message.part.delta")).toHaveLength(2))
        yield* cancel(client.id)
        yield* Fiber.join(running)

        reply({ text: "They greeted." })
        reply({ text: "Done." })
        expect(told(yield* client.say("Do that"))).toEqual(["Done."])
        // Requests for a summary match isStep too, so only the last one is the request for the
        // answer. Its first message is left out of the comparison.
        const [, ...seen] = models.requests.findLast(isStep)!.body.messages
        // "Do this" is gone: the stopped prompt has given way to the new one, and the summary was
        // written afresh.
        expect(seen.map(({ content }: any) => content)).toEqual(["What did we do so far?", "They greeted.", "Do that"])
      }),
    ),
  )

  it.live("when the one before was stopped a moment ago", () =>
    chat(models, {}, ({ id: sessionID, say }) =>
      Effect.gen(function* () {
        const { loop } = yield* SessionPrompt.Service
        yield* say("Do this", { noReply: true })
        reply({ text: "Yes." })
        // Both loops start together, the first as stopped and the second not. The second must
        // still get its answer instead of sharing the end of the first.
        const loops = [true, false].map((isStopped) => loop({ sessionID }, Effect.succeed(isStopped)))
        const [, answer] = yield* Effect.all(loops, { concurrency: "unbounded" })
        expect(told(answer!)).toEqual(["Yes."])
      }),
    ),
  )

  it.live("when the step that it came into breaks", () => {
    const breaking = Promise.withResolvers<void>()
    // Only the first call gets the promise that will be rejected; later calls return undefined, so
    // the step for the second prompt can go through.
    const transform = vi.fn().mockReturnValueOnce(breaking.promise)
    return chat(models, { hooks: { "experimental.chat.messages.transform": transform } }, ({ say, heard }) =>
      Effect.gen(function* () {
        reply({ text: "Yes." })
        yield* Effect.forkChild(Effect.exit(say("Hello?")))
        yield* waitFor(() => expect(transform).toHaveBeenCalled())
        const second = yield* Effect.forkChild(say("Are you there?"))
        // The latest updated message being the user's shows that the second prompt is stored. The
        // short sleep after it lets that prompt join the running turn before the step breaks.
        yield* waitFor(() => expect(heard("message.updated").at(-1).info.role).toBe("user"))
        yield* Effect.sleep(50)
        breaking.reject(new Error("A plugin's mistake"))
        expect(told(yield* Fiber.join(second))).toEqual(["Yes."])
      }),
    )
  })

  it.live("when a plugin sends it at the end of a compaction", () => {
    // The hooks must exist before the chat does, but sending needs its client, so this begins as a
    // stub and is replaced inside the test.
    let send = (): Promise<unknown> => Promise.resolve()
    const hooks: Options["hooks"] = {
      "experimental.compaction.autocontinue": async (_, output) => {
        output.enabled = false
        await send()
      },
    }
    return chat(models, { hooks }, (client) =>
      Effect.gen(function* () {
        const { loop } = yield* SessionPrompt.Service
        // The hook is a plain promise outside the effect, so it needs the captured services to run
        // one.
        const services = yield* Effect.context<never>()
        // noReply only stores the prompt; the loop that is already running has to notice it.
        send = () => Effect.runPromiseWith(services)(client.say("Carry on", { noReply: true, model: model("m") }))
        yield* requestCompaction(client, "m")
        reply({ text: "They greeted." })
        reply({ text: "I do." })
        expect(told(yield* loop({ sessionID: client.id }, Effect.succeed(false)))).toEqual(["I do."])
      }),
    )
  })
})

it.live("what a step reads leaves room in the model's context, also where it reads much at once", () => {
  // The numbers 10000 to 18999 make 45,000 digits, far more than the results may take up together.
  const files = { numbers: Array.from({ length: 9000 }, (_, index) => 10_000 + index).join("\n") }
  const read = (offset: number) => ({ tool: "read", input: { filePath: "numbers", offset } })
  return chat(models, { files, model: { limit: { context: 32_768, output: 8192 } } }, ({ say }) =>
    Effect.gen(function* () {
      // All four calls belong to one step, so limiting each by itself would not be enough: they
      // share the room that is left.
      reply(read(1), read(100), read(200), { tool: "bash", input: { command: "cat numbers", description: "x" } })
      reply({ text: "Many." })
      yield* say("How many?")
      const results = models.requests.findLast(isStep)!.body.messages.filter(({ role }: any) => role === "tool")
      expect(results.map(({ content }: any) => /Use offset=\d+ to continue|Read with offset/.test(content))).toEqual([
        ...[true, true, true, true],
      ])
      // The digits of all four results are counted together, line numbers included. The lower
      // bound makes sure that the limit still leaves something worth reading.
      const digits = JSON.stringify(results).match(/\d/g)!
      expect(digits.length).toBeGreaterThan(8000)
      expect(digits.length).toBeLessThan(17_000)
    }),
  )
})

describe("a model that gets nowhere", () => {
  const files = { a: "apple", b: "banana" }
  const read = (filePath: string) => ({ tool: "read", input: { filePath } })
  const steps = () => models.requests.filter(isStep).length
  /** Answers each request with the next of these, and begins anew after the last. */
  const goRound = (times: number, ...answers: ReadonlyArray<ReadonlyArray<ModelServer.Step>>) => {
    // With two answers, rounds 0, 1 and 2 take the first, the second and the first again.
    for (let time = 0; time < times; time++) reply(...answers[time % answers.length]!)
  }
  // Allowing doom_loop means nobody is asked, so the turn has to be ended by the standstill error.
  const allowed = { config: { permission: { doom_loop: "allow" as const } }, files }

  it.live.each<readonly [what: string, ...answers: ReadonlyArray<ReadonlyArray<ModelServer.Step>>]>([
    ["makes the same call", [read("a")]],
    ["makes two calls in turn", [{ text: "Again" }, read("a")], [read("b")]],
    ["calls a tool that there is not", [{ tool: "fly", input: { to: 1 } }], [{ tool: "fly", input: { to: 2 } }]],
    [
      "calls ever new tools that there are not",
      ...Array.from({ length: 60 }, (_, index) => [{ tool: `fly${index}`, input: {} }]),
    ],
    [
      "writes a call that is too long",
      [{ tool: "write", input: { content: "long" }, length: 9 }, { finish: "length" }],
    ],
    ["says that it calls, and does not", [{ finish: "tool_calls" }]],
  ])("is stopped when it %s", ([, ...answers]) =>
    chat(models, allowed, ({ say, heard }) =>
      Effect.gen(function* () {
        // More replies than the 40 steps allowed below, so the turn cannot end merely because the
        // replies run out.
        goRound(60, ...answers)
        const { info } = yield* say("Go")
        expect(info).toMatchObject({ error: { name: "StandstillError" }, time: { completed: expect.any(Number) } })
        expect(heard("session.error")).toHaveLength(1)
        // The lower bound guards against stopping a model too early, the upper one against letting
        // it run on.
        expect(steps()).toBeGreaterThanOrEqual(20)
        expect(steps()).toBeLessThanOrEqual(40)
      }),
    ),
  )

  it.live("is stopped when all that it asks others to do gets nowhere either", () =>
    chat(models, allowed, ({ say }) =>
      Effect.gen(function* () {
        const task = { description: "Look", prompt: "Look around", subagent_type: "general" }
        // One task call of the main chat and 21 reads by the subagent, after which the subagent is
        // itself stopped: 22 requests a round.
        const round = [{ tool: "task", input: task }, ...Array.from({ length: 21 }, () => read("a"))]
        goRound(120, ...round.map((step) => [step]))
        expect((yield* say("Go")).info).toMatchObject({ error: { name: "StandstillError" } })
        // The main chat is stopped after three such rounds, which is 66 requests with those of the
        // subagents.
        expect(steps()).toBe(3 * round.length)
      }),
    ),
  )

  it.live("is stopped without a question where the chat allows everything", () =>
    chat(models, { files }, ({ id: sessionID, say, heard }) =>
      Effect.gen(function* () {
        // The wildcard covers doom_loop as well, so the stop must come without a question.
        const permission = [{ permission: "*", pattern: "*", action: "allow" as const }]
        yield* Session.Service.use((sessions) => sessions.setPermission({ sessionID, permission }))
        goRound(60, [read("a")])
        expect((yield* say("Go")).info).toMatchObject({ error: { name: "StandstillError" } })
        expect([steps(), heard("permission.asked")]).toEqual([21, []])
      }),
    ),
  )

  it.live("goes on only as long as the user agrees", () =>
    chat(models, { files }, ({ say, heard }) =>
      Effect.gen(function* () {
        const answer = (asked: number, reply: "once" | "reject") =>
          Effect.gen(function* () {
            // Waiting for the exact number of questions keeps the second reply from going to the
            // first one.
            yield* waitFor(() => expect(heard("permission.asked")).toHaveLength(asked))
            const { id: requestID, permission, patterns } = heard("permission.asked").at(-1)
            expect([permission, patterns]).toEqual(["doom_loop", ["read"]])
            yield* Permission.use.reply({ requestID, reply })
          })
        goRound(60, [read("a")])
        const running = yield* Effect.forkChild(say("Go"))
        yield* answer(1, "once")
        yield* answer(2, "reject")
        const last = yield* Fiber.join(running)
        expect(told(last)).toEqual([`read error: ${new Permission.RejectedError().message}`])
        // Agreeing once buys only a few more steps before the next question, 27 requests in all. A
        // refusal by the user ends the turn without a session error.
        expect([steps(), heard("session.error")]).toEqual([27, []])
      }),
    ),
  )

  it.live("takes no more steps than its agent may", () =>
    chat(models, { files, config: { agent: { build: { steps: 3 } } } }, ({ say }) =>
      Effect.gen(function* () {
        goRound(9, [read("a")])
        expect(told(yield* say("Go"))).toEqual(["read completed"])
        expect(steps()).toBe(3)
        yield* say("Once more")
        // The limit counts from each new prompt, so the second one gets three steps of its own.
        expect(steps()).toBe(6)
      }),
    ),
  )
})
