/*
 * Runs whole chats against a scripted model server and checks which permission rules apply at the
 * moment a tool is called. A test queues the model's answers with `reply`, changes the session's
 * rules with `setRules` or `addPermission`, and then sends a message, which uses up the queued
 * answers in order. The outcome is read from the files left in the client's directory, from the
 * tool results and from the permission questions that the client heard. `models` is shared by the
 * tests but started anew before each of them, so answers left over in one queue can't reach the
 * next test.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { waitFor } from "@zodezidez/core/testing/eventually"
import { Effect, Fiber } from "effect"
import { afterEach, beforeEach, expect } from "vitest"
import * as Permission from "../permission/index.ts"
import { type Client, chat, isStep, told } from "../testing/chat.ts"
import * as ModelServer from "../testing/model-server.ts"
import { DIR } from "../util/output-limits.ts"
import * as SessionPrompt from "./prompt.ts"
import * as Session from "./session.ts"

let models: ModelServer.ModelServer
beforeEach(async () => {
  models = await ModelServer.start()
})
afterEach(() => models.close())

const reply = (...steps: ReadonlyArray<ModelServer.Step>) => models.reply(steps, { matches: isStep })
const bash = (command: string) => ({ tool: "bash", input: { command, description: "Run" } })

/**
 * Adds a catch-all rule to the chat's session. Rules add up and the later one wins: a call with
 * "ask" after one with "allow" makes the next tool call ask.
 */
const setRules = ({ id: sessionID }: Client, action: "allow" | "ask") =>
  Session.Service.use((sessions) =>
    sessions.addPermission({ sessionID, permission: [{ permission: "*", pattern: "*", action }] }),
  )

it.live("a session that allows everything lifts no ban of the agent's own", () =>
  chat(models, { config: { agent: { build: { permission: { bash: { "touch *": "deny" } } } } } }, (client) =>
    Effect.gen(function* () {
      yield* setRules(client, "allow")
      // Both calls come in one step. The agent's pattern `touch *` covers the first command but
      // not `echo b > b`, so one is refused and the other runs under the session's catch-all.
      reply(bash("touch a"), bash("echo b > b"))
      reply({ text: "Done." })
      yield* client.say("Go")
      // The first message is the user's; the second is the answer that made both calls.
      const [, working] = yield* client.messages
      expect(told(working!)).toEqual([expect.stringMatching(/^bash error: .*touch \*/s), "bash completed"])
      expect(readdirSync(client.directory)).toEqual(["b"])
    }),
  ),
)

it.live.each(["the chat itself", "a subagent"])("stricter rules count at once for the running step of %s", (worker) =>
  chat(models, {}, (client) =>
    Effect.gen(function* () {
      // Holds back the rest of the model's answer, so that the rules can change between the start
      // of a step and its tool call.
      const changed = Promise.withResolvers<void>()
      yield* setRules(client, "allow")
      if (worker === "a subagent") {
        reply({ tool: "task", input: { description: "Do", prompt: "Do it", subagent_type: "general" } })
      }
      reply({ text: "I will" }, { until: changed.promise }, bash("touch a"))
      const running = yield* Effect.forkChild(client.say("Go"))
      // The text delta proves that the step is under way with the old rules. Changing them earlier
      // would test no more than rules that were set before the start.
      yield* waitFor(() => expect(client.heard("message.part.delta")).toHaveLength(1))
      yield* setRules(client, "ask")
      // Released after the stricter rule is stored; the other way round, `touch a` might still be
      // judged by "allow".
      changed.resolve()
      yield* waitFor(() => expect(client.heard("permission.asked")).toHaveLength(1))
      const [{ id: requestID, patterns }] = client.heard("permission.asked")
      expect(patterns).toEqual(["touch a"])
      // Queued before the question is answered, because the run goes on as soon as the rejection
      // arrives.
      reply({ text: "I may not." })
      yield* Permission.use.reply({ requestID, reply: "reject" })
      yield* Fiber.join(running)
      expect(readdirSync(client.directory)).toEqual([])
    }),
  ),
)

it.live("what the chat may do unasked, a subagent may too, whatever the configuration said first", () =>
  chat(models, { config: { permission: { "*": "ask" } } }, (client) =>
    Effect.gen(function* () {
      // The rule goes to the chat's session alone. The subagent works in a session of its own, so
      // its `touch a` passes because `currentRules` also looks at the root session's rules. Nobody
      // answers a question here, so one that was asked would keep `say` from finishing.
      yield* setRules(client, "allow")
      reply({ tool: "task", input: { description: "Do", prompt: "Do it", subagent_type: "general" } })
      reply(bash("touch a"))
      // One answer ends the subagent's run, the other the chat's.
      reply({ text: "Done." })
      reply({ text: "Done." })
      yield* client.say("Go")
      expect(readdirSync(client.directory)).toEqual(["a"])
    }),
  ),
)

it.live.each(["the chat itself", "a subagent"])("%s reads the output that was saved for it, unasked", (worker) =>
  chat(models, {}, (client) =>
    Effect.gen(function* () {
      yield* setRules(client, "allow")
      // Added after the catch-all "allow", so reaching outside the project asks again while
      // everything else stays allowed.
      const ask = { permission: "external_directory", pattern: "*", action: "ask" } as const
      yield* Session.Service.use((sessions) => sessions.addPermission({ sessionID: client.id, permission: [ask] }))
      const saved = join(DIR, "tool_x")
      mkdirSync(DIR, { recursive: true })
      writeFileSync(saved, "saved")
      if (worker === "a subagent") {
        reply({ tool: "task", input: { description: "Do", prompt: "Do it", subagent_type: "general" } })
      }
      reply({ tool: "read", input: { filePath: saved } }, bash(`cat ${saved} | wc -c`))
      // Searching the folder of saved outputs is free as well, but changing a file there is not.
      reply({ tool: "grep", input: { pattern: "a", path: DIR } }, bash(`touch ${saved}`))
      const running = yield* Effect.forkChild(client.say("Go"))
      yield* waitFor(() => expect(client.heard("permission.asked")).toHaveLength(1))
      // Exactly one question was heard and it is about `touch`, so `read`, `cat` and `grep` went
      // through without one.
      const [{ id: requestID, metadata }] = client.heard("permission.asked")
      expect(metadata).toMatchObject({ command: `touch ${saved}` })
      // With a subagent, the first ends its run and the second the chat's. When the chat does the
      // work itself, one stays unused.
      reply({ text: "Done." })
      reply({ text: "Done." })
      yield* Permission.use.reply({ requestID, reply: "once" })
      yield* Fiber.join(running)
    }),
  ),
)

const write = (filePath: string) => ({ tool: "write", input: { filePath, content: "a" } })

it.live("what the planning agent may not change, no subagent changes for it, and for others it does", () =>
  chat(models, { config: { agent: { writer: { mode: "subagent" } } } }, (client) =>
    Effect.gen(function* () {
      const sessions = yield* Session.Service
      const prompts = yield* SessionPrompt.Service
      // The one file of the two that the planning agent may have written.
      const plan = ".zodezidez/plans/a.md"
      /** Hands the writer a task, in its earlier session if there is one, and gives what came of the two files. */
      const writing = Effect.fnUntraced(function* (agent: string, file: string, sessionID = client.id) {
        // Looked up below the original chat even when the prompt goes to a fork, so all three
        // rounds use the same writer session. In the first round there is none yet and `task_id`
        // is undefined.
        const [worker] = yield* sessions.children(client.id)
        reply({
          tool: "task",
          input: { description: "Do", prompt: "Do it", subagent_type: "writer", task_id: worker?.id },
        })
        // The writer tries both files in one step and then ends its run; the last answer ends the
        // run of the agent that gave it the task.
        reply(write(file), write(plan))
        reply({ text: "Done." })
        reply({ text: "Good." })
        yield* prompts.prompt({ sessionID, agent, parts: [{ type: "text", text: "Go" }] })
        // Asked again, since the first round has only now created the session.
        const [{ id } = worker!] = yield* sessions.children(client.id)
        // The session keeps the results of earlier rounds, so the last message with a tool call is
        // the one of this round.
        const done = (yield* sessions.messages({ sessionID: id })).filter(({ parts }) =>
          parts.some((part) => part.type === "tool"),
        )
        // Cuts each line to 15 characters: a success stays "write completed", and a refusal
        // shrinks to "write error: Th", whatever the rest of its text says.
        return told(done.at(-1)!).map((line) => line.slice(0, "write completed".length))
      })
      const [refused, written] = ["write error: Th", "write completed"]

      expect(yield* writing("plan", "a")).toEqual([refused, written])
      // A mode that is set in the meantime lifts nothing.
      for (const { id: sessionID } of yield* sessions.children(client.id)) {
        yield* sessions.addPermission({ sessionID, permission: [{ permission: "*", pattern: "*", action: "allow" }] })
      }
      // The same writer session, now working for an agent without that limit, may write "b": the
      // limits of the planning round don't stick to it.
      expect(yield* writing("build", "b")).toEqual([written, written])
      const { id } = yield* sessions.fork({ sessionID: client.id })
      // The fork's planning agent reaches the writer that last worked for "build", and its own
      // limits count again.
      expect(yield* writing("plan", "c", id)).toEqual([refused, written])
      // Neither "a" nor "c" was created. The folder is there because of the plan.
      expect(readdirSync(client.directory).sort()).toEqual([".zodezidez", "b"])
    }),
  ),
)

it.live("a tool of the user's own asks where a rule names it", () => {
  let runs = 0
  const execute = async () => `run ${++runs}`
  const hooks = { tool: { deploy: { description: "Deploys", args: {}, execute } } } as object
  // The catch-all alone lets the user's tool run without a question, as the first chat shows; a
  // rule that bears the tool's name makes it ask.
  const config = { permission: { "*": "ask", deploy: "ask" } } as const
  return Effect.gen(function* () {
    yield* chat(models, { config: { permission: { "*": "ask" } }, hooks }, (client) => {
      reply({ tool: "deploy", input: {} })
      reply({ text: "Done." })
      return client.say("Go")
    })
    expect(runs).toBe(1)
    yield* chat(models, { config, hooks }, (client) =>
      Effect.gen(function* () {
        reply({ tool: "deploy", input: {} })
        const running = yield* Effect.forkChild(client.say("Go"))
        yield* waitFor(() => expect(client.heard("permission.asked")).toMatchObject([{ permission: "deploy" }]))
        yield* Permission.use.reply({ requestID: client.heard("permission.asked")[0].id, reply: "reject" })
        const refused = { status: "error", metadata: { refusal: "permission" } }
        // The run ends with the message that holds the refused call, and the call's metadata says
        // that a permission was the reason.
        expect((yield* Fiber.join(running)).parts).toContainEqual(
          expect.objectContaining({ state: expect.objectContaining(refused) }),
        )
      }),
    )
    // Still the one run from the first chat, so the refused call never reached `execute`.
    expect(runs).toBe(1)
  })
})
