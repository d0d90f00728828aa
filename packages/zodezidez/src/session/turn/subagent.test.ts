/*
 * Plays whole conversations against a scripted model server and checks how a session and the
 * subagents it calls work together: how results, permission requests, refusals and cancellation
 * pass between them. Caller and subagent draw on the same queue of replies, so each test must
 * queue them in the order in which the two will call the model. Where a conversation has to wait
 * for the user or be stopped, it runs in a fiber of its own while the test waits for an event and
 * then acts. Every test gets a fresh server.
 */
import { it } from "@effect/vitest"
import { waitFor } from "@zodezidez/core/testing/eventually"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Fiber, Layer } from "effect"
import { afterEach, beforeEach, expect } from "vitest"
import * as RuntimeFlags from "../../effect/runtime-flags.ts"
import * as Permission from "../../permission/index.ts"
import * as Question from "../../question/index.ts"
import { type Client, chat, isStep, told } from "../../testing/chat.ts"
import * as ModelServer from "../../testing/model-server.ts"
import * as SessionPrompt from "../prompt.ts"
import * as Session from "../session.ts"
import * as SessionStatus from "../status.ts"

let models: ModelServer.ModelServer
beforeEach(async () => {
  models = await ModelServer.start()
})
afterEach(() => models.close())

/**
 * Queues one reply, made of one or more parts. Requests that isStep doesn't accept leave it in the
 * queue, so they can't upset the order.
 */
const reply = (...steps: ReadonlyArray<ModelServer.Step>) => models.reply(steps, { matches: isStep })
const task = (prompt: string, subagent_type = "explore") => ({
  tool: "task",
  input: { description: "Look", prompt, subagent_type },
})

const children = ({ id }: Client) => Session.Service.use((sessions) => sessions.children(id))
/**
 * The states of completed calls only; one that failed or is still running is left out.
 */
const results = (message: V1.WithParts) =>
  message.parts.flatMap((part) => (part.type === "tool" && part.state.status === "completed" ? [part.state] : []))

it.live("a subagent works in a session of its own, and its last words are the result", () =>
  chat(models, {}, (client) =>
    Effect.gen(function* () {
      // The caller takes the first reply and starts the subagent, the subagent takes the second,
      // and the caller takes the third once it has the result.
      reply(task("Look around"))
      reply({ text: "All is well." })
      reply({ text: "Good." })
      expect(told(yield* client.say("How is it?"))).toEqual(["Good."])
      const [child] = yield* children(client)
      // Skips the prompt; the second message is the caller's answer that holds the task call.
      const [, calling] = yield* client.messages
      const [{ output, metadata }] = results(calling!) as [V1.ToolStateCompleted]
      expect(output).toBe(
        `<task id="${child!.id}" state="completed">\n<task_result>\nAll is well.\n</task_result>\n</task>`,
      )
      expect(metadata).toMatchObject({ sessionId: child!.id, parentSessionId: client.id })
      const { messages } = yield* Session.Service
      const conversation = yield* messages({ sessionID: child!.id })
      // The child's session holds the task's prompt and its own answer, but nothing of the
      // caller's conversation.
      expect(conversation.flatMap(told)).toEqual(["Look around", "All is well."])
    }),
  ),
)

it.live("files that a model names for its subagent are asked for", () =>
  chat(models, { files: { ".env": "SECRET=1" } }, (client) =>
    Effect.gen(function* () {
      const { reply: answer } = yield* Permission.Service
      reply(task("Look at @.env", "general"))
      reply({ text: "I may not." })
      reply({ text: "I see." })
      // Forked, because the conversation can't end before the permission request is answered
      // further down.
      const running = yield* Effect.forkChild(client.say("Go"))
      yield* waitFor(() => expect(client.heard("permission.asked")).toHaveLength(1))
      const [{ id: requestID, sessionID, permission, patterns }] = client.heard("permission.asked") as [any]
      const [child] = yield* children(client)
      // The request names the child's session, not the one the user is talking to, although the
      // same client hears of it.
      expect({ sessionID, permission, patterns }).toEqual({
        sessionID: child!.id,
        permission: "read",
        patterns: [".env"],
      })
      yield* answer({ requestID, reply: "reject" })
      yield* Fiber.join(running)
      // Looks through every request the server got, not just the steps, for the content of the
      // refused file.
      expect(JSON.stringify(models.requests.map(({ body }) => body))).not.toContain("SECRET=1")
    }),
  ),
)

it.live("what the user refuses a subagent also ends the work of its caller", () => {
  // With subtask set, the command starts the subagent directly, without a model call by the
  // caller.
  const command = { tidy: { template: "Tidy up", agent: "general", subtask: true } }
  return chat(models, { config: { permission: { bash: "ask" }, command } }, (client) =>
    Effect.gen(function* () {
      const { reply: answer } = yield* Permission.Service
      const { command } = yield* SessionPrompt.Service
      // Has the subagent ask for a shell command, rejects it and returns what the caller's last
      // message tells. The requests heard so far are counted first, since they pile up over both
      // uses and the second must wait for a new one.
      const refuse = Effect.fnUntraced(function* (run: Effect.Effect<V1.WithParts, unknown>) {
        const count = client.heard("permission.asked").length
        reply({ tool: "bash", input: { command: "rm -r .", description: "Tidies up" } })
        const running = yield* Effect.forkChild(run)
        yield* waitFor(() => expect(client.heard("permission.asked")).toHaveLength(count + 1))
        yield* answer({ requestID: client.heard("permission.asked").at(-1).id, reply: "reject" })
        return told(yield* Fiber.join(running))
      })
      const refusal = ["task error: The user rejected permission to use this specific tool call."]
      reply(task("Tidy up", "general"))
      expect(yield* refuse(client.say("Go"))).toEqual(refusal)
      expect(yield* refuse(command({ sessionID: client.id, command: "tidy", arguments: "" }))).toEqual(refusal)
      // Two for the first round, the caller's task call and the subagent's shell call, and one for
      // the command, where only the subagent asks the model. A fourth would mean that someone went
      // on after the refusal.
      expect(models.requests.filter(isStep)).toHaveLength(3)
    }),
  )
})

it.live("stopping a session stops its subagents", () =>
  chat(models, {}, (client) =>
    Effect.gen(function* () {
      const { cancel } = yield* SessionPrompt.Service
      const { list } = yield* SessionStatus.Service
      reply(task("Look around"))
      // The subagent's answer begins and then never ends, so the cancellation is sure to meet it
      // in the middle.
      reply({ text: "Well" }, { pause: Number.POSITIVE_INFINITY })
      const running = yield* Effect.forkChild(client.say("Go"))
      // The first piece of text shows that the subagent is at work; cancelling earlier could stop
      // the caller before there is a child.
      yield* waitFor(() => expect(client.heard("message.part.delta")).toHaveLength(1))
      yield* cancel(client.id)
      yield* Fiber.join(running)
      expect((yield* list()).size).toBe(0)
      // The newest step is the subagent's. The server may notice the broken connection a little
      // later, hence the wait.
      yield* waitFor(() => expect(models.requests.filter(isStep).at(-1)!.isAborted).toBe(true))
      const [child] = yield* children(client)
      const { messages } = yield* Session.Service
      // Messages of both sessions are checked: neither may keep an answer without a time of
      // completion.
      const stored = [...(yield* client.messages), ...(yield* messages({ sessionID: child!.id }))]
      const open = stored.filter(({ info }) => info.role === "assistant" && !info.time.completed)
      expect(open).toEqual([])
    }),
  ),
)

it.live("a command can be a task, whose result the model sums up", () =>
  chat(models, { config: { command: { look: { template: "Look at $1", agent: "explore" } } } }, (client) =>
    Effect.gen(function* () {
      const { command } = yield* SessionPrompt.Service
      // The first reply is the subagent's, since the command itself needs no model call; the
      // second is the caller's summary.
      reply({ text: "It is blue." })
      reply({ text: "Blue." })
      const answer = yield* command({ sessionID: client.id, command: "look", arguments: "this" })
      expect(told(answer)).toEqual(["Blue."])
      // A message that asks for the summary stands between the task's result and the final answer.
      expect((yield* client.messages).flatMap(told)).toEqual([
        "task completed",
        "Summarize the task tool output above and continue with your task.",
        "Blue.",
      ])
      // The second step is the caller's, and the subagent's words must have reached the model
      // there as the result of the task.
      expect(JSON.stringify(models.requests.filter(isStep)[1]!.body.messages)).toContain("It is blue.")
    }),
  ),
)

it.live("an approved plan goes to the build agent", () => {
  // Only the two flags that matter here are given, so the cast stands in for the rest.
  const flags = { client: "cli", experimentalPlanMode: true } as RuntimeFlags.Service["Service"]
  const replacements = [[RuntimeFlags.node, Layer.succeed(RuntimeFlags.Service, flags)]] as const
  return chat(models, { replacements }, (client) =>
    Effect.gen(function* () {
      const questions = yield* Question.Service
      reply({ tool: "plan_exit", input: {} })
      reply({ text: "Built." })
      const running = yield* Effect.forkChild(client.say("Plan it", { agent: "plan" }))
      yield* waitFor(() => expect(client.heard("question.asked")).toHaveLength(1))
      // One list of chosen answers for each question asked.
      yield* questions.reply({ requestID: client.heard("question.asked")[0].id, answers: [["Yes"]] })
      const answer = yield* Fiber.join(running)
      expect(told(answer)).toEqual(["Built."])
      // The prompt was for the plan agent; the approval alone moves the work to the other one.
      expect(answer.info.agent).toBe("build")
      const [, plan, approval] = yield* client.messages
      expect(told(plan!)).toEqual(["plan_exit completed"])
      // The approval is a message of its own between plan and final answer, and its second text
      // tells the model of the change of agent.
      expect(told(approval!)).toEqual([
        expect.stringContaining("has been approved"),
        expect.stringContaining("changed from plan to build"),
      ])
    }),
  )
})
