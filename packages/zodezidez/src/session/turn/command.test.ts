/*
 * Runs slash commands and subagent tasks against a scripted model server, and checks the messages
 * that the chat stores and the events that clients hear. A test queues the model's replies before
 * the prompt that uses them up, and ties them to requests that match isStep. Each test has a
 * server of its own.
 */
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { afterEach, beforeEach, expect } from "vitest"
import { InstanceRef } from "../../effect/instance-ref.ts"
import { type Client, chat, isStep, type Options, told } from "../../testing/chat.ts"
import * as ModelServer from "../../testing/model-server.ts"
import { instance } from "../../testing/session.ts"
import * as SessionPrompt from "../prompt.ts"

let models: ModelServer.ModelServer
beforeEach(async () => {
  models = await ModelServer.start()
})
afterEach(() => models.close())

/**
 * What a test passes in more is spread last, so it replaces the empty arguments.
 */
const run = ({ id }: Client, command: string, more: Partial<SessionPrompt.CommandInput> = {}) =>
  SessionPrompt.Service.use((prompts) => prompts.command({ sessionID: id, command, arguments: "", ...more }))

const withCommands = (command: NonNullable<Options["config"]>["command"], files: Options["files"] = {}) => ({
  config: { command },
  files,
})

it.live("a command sends its template, filled in, with what it names", () =>
  chat(
    models,
    withCommands({ fix: { template: "Fix $1 in @a.txt. Files: !`ls`", agent: "plan" } }, { "a.txt": "Hello" }),
    (client) =>
      Effect.gen(function* () {
        models.reply([{ text: "Fixed." }], { matches: isStep })
        const answer = yield* run(client, "fix", { arguments: "'the typo'" })
        expect(told(answer)).toEqual(["Fixed."])
        expect(answer.info.agent).toBe("plan")
        const [prompt] = yield* client.messages
        expect(told(prompt!)).toEqual([
          "Fix the typo in @a.txt. Files: a.txt",
          expect.stringContaining("Called the Read tool"),
          expect.stringContaining("1: Hello"),
        ])
        // The event repeats the arguments as typed, quotes included, and carries the id of the
        // answer, not that of the prompt.
        const executed = { name: "fix", arguments: "'the typo'", messageID: answer.info.id }
        expect(client.heard("command.executed")).toMatchObject([executed])
      }),
  ),
)

// The worktree is "/" here, while a.txt lies in the client's directory, so a path taken from the
// worktree would miss it.
it.live("outside version control, a command finds its files in the opened folder", () =>
  chat(models, withCommands({ read: { template: "Read @a.txt" } }, { "a.txt": "Hello" }), (client) =>
    Effect.gen(function* () {
      models.reply([{ text: "Read." }], { matches: isStep })
      yield* run(client, "read")
      const [prompt] = yield* client.messages
      expect(told(prompt!)).toContainEqual(expect.stringContaining("1: Hello"))
    }).pipe(Effect.provideService(InstanceRef, instance(client.directory, { worktree: "/" }))),
  ),
)

it.live("a command that is not there says which ones are", () =>
  chat(models, withCommands({ fix: { template: "" } }), (client) =>
    Effect.gen(function* () {
      // The refusal is a defect; taking the exit keeps it from ending the test.
      yield* Effect.exit(run(client, "none"))
      const [{ error }] = client.heard("session.error") as [any]
      expect(error.data.message).toMatch(/^Command not found: "none"\. Available commands: init, review, fix/)
      // The name is looked up before anything is handed to the prompt, so a refused command leaves
      // no message behind.
      expect(yield* client.messages).toEqual([])
    }),
  ),
)

it.live("a task for a subagent that is not there fails, and holds up nothing", () =>
  chat(models, {}, (client) =>
    Effect.gen(function* () {
      const task = { type: "subtask", prompt: "Look", description: "Look", agent: "none" } as const
      yield* Effect.exit(client.say("", { parts: [task] }))
      const [, answer] = yield* client.messages
      expect(told(answer!)).toEqual([expect.stringMatching(/^task error: Tool execution failed: .*"none"/)])
      models.reply([{ text: "Never mind." }], { matches: isStep })
      // The failed task must not stay pending, or this prompt would meet it again instead of
      // getting its answer.
      expect(told(yield* client.say("Hello?"))).toEqual(["Never mind."])
    }),
  ),
)

it.live("of several tasks each runs once, the oldest first", () =>
  chat(models, {}, (client) =>
    Effect.gen(function* () {
      const task = (prompt: string) => ({ type: "subtask", prompt, description: prompt, agent: "explore" }) as const
      // With noReply the task is stored but not run, so it still waits when the next two arrive.
      yield* client.say("", { parts: [task("one")], noReply: true })
      // One reply for each of the three tasks, and the last for the main chat once they are done.
      for (const text of ["1", "2", "3", "All done."]) models.reply([{ text }], { matches: isStep })
      expect(told(yield* client.say("", { parts: [task("two"), task("three")] }))).toEqual(["All done."])
      const calls = (yield* client.messages).flatMap(({ parts }) => parts.filter((part) => part.type === "tool"))
      expect(calls.map(({ state }) => `${state.input.prompt} ${state.status}`)).toEqual([
        "one completed",
        "two completed",
        "three completed",
      ])
    }),
  ),
)
