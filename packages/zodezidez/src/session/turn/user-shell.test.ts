/*
 * Runs real shell commands through the prompt service, in a session opened by chat, and compares
 * the returned answer with the events the client has heard. Each test gets a model server of its
 * own, closed afterwards. Commands that must still be running while something else happens are
 * forked, and the test goes on only once a part update shows their expected output, so no step
 * depends on a fixed delay.
 */
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { waitFor } from "@zodezidez/core/testing/eventually"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Fiber } from "effect"
import { afterEach, beforeEach, expect } from "vitest"
import { type Client, chat, isStep, told } from "../../testing/chat.ts"
import * as ModelServer from "../../testing/model-server.ts"
import * as SessionPrompt from "../prompt.ts"

let models: ModelServer.ModelServer
beforeEach(async () => {
  models = await ModelServer.start()
})
afterEach(() => models.close())

const run = ({ id }: Client, command: string) =>
  SessionPrompt.Service.use((prompts) => prompts.shell({ sessionID: id, agent: "build", command }))
const stateOf = ({ parts }: V1.WithParts) => (parts[0] as V1.ToolPart).state as V1.ToolStateCompleted
const waitForOutput = ({ heard }: Client, text: string) =>
  waitFor(() =>
    expect(heard("message.part.updated").at(-1)).toMatchObject({ part: { state: { metadata: { output: text } } } }),
  )

it.live("a command of the user is part of the conversation", () =>
  chat(models, { files: { "a.txt": "" } }, (client) =>
    Effect.gen(function* () {
      // Exit code 3 still gives a completed call, and what goes to stderr lands in the same output
      // as stdout.
      const answer = yield* run(client, "ls; echo $TERM >&2; exit 3")
      const { status, input, output, metadata } = stateOf(answer)
      expect({ status, input, output, metadata }).toEqual({
        status: "completed",
        input: { command: "ls; echo $TERM >&2; exit 3" },
        output: "a.txt\ndumb\n",
        metadata: { output: "a.txt\ndumb\n" },
      })
      expect(answer.info).not.toHaveProperty("finish")
      // One message says that the user ran a tool, the other is the answer that holds the call.
      expect(yield* client.messages).toHaveLength(2)
      const statuses = client.heard("session.status").map(({ status }) => status.type)
      expect(statuses).toEqual(["busy", "idle"])
    }),
  ),
)

it.live("a long output is shown and kept in part", () =>
  chat(models, {}, (client) =>
    Effect.gen(function* () {
      // The limits cover the result and also the largest part update heard on the way, so a
      // preview must not carry all ten million bytes either.
      const { output } = stateOf(yield* run(client, "yes | head -c 10000000"))
      expect(output).toMatch(/^\.\.\.output truncated\.\.\.\n\nFull output saved to: /)
      expect(output.length).toBeLessThan(60_000)
      const stored = client.heard("message.part.updated").map(({ part }) => JSON.stringify(part).length)
      expect(Math.max(...stored)).toBeLessThan(200_000)
    }),
  ),
)

it.live("a command is stopped at once, also when it doesn't want to", () =>
  chat(models, {}, (client) =>
    Effect.gen(function* () {
      const { cancel, shell } = yield* SessionPrompt.Service
      // The shell ignores SIGTERM, so only a forced kill ends it. It prints its process id after
      // setting the trap: once the number is heard, the trap is in place.
      const running = yield* Effect.forkChild(run(client, `trap "" TERM; echo $$; while true; do sleep 0.1; done`))
      yield* waitForOutput(client, expect.stringMatching(/\d+\n/))
      const refused = yield* Effect.flip(shell({ sessionID: client.id, agent: "build", command: "ls" }))
      expect(refused).toMatchObject({ _tag: "SessionBusyError" })
      yield* cancel(client.id)
      const { status, output } = stateOf(yield* Fiber.join(running))
      expect(status).toBe("completed")
      // The first line break comes from echo, the next two open the notice about the abort.
      expect(output).toMatch(/^\d+\n\n\n<metadata>\nUser aborted the command\n<\/metadata>$/)
      const pid = Number.parseInt(output, 10)
      // Signal 0 only asks whether the process exists. This is polled because the answer may
      // arrive before the process has died.
      const isGone = () => expect(() => process.kill(pid, 0)).toThrow("ESRCH")
      yield* waitFor(isGone)
    }),
  ),
)

it.live("a prompt waits for the command, and the model sees its output", () =>
  chat(models, {}, (client) =>
    Effect.gen(function* () {
      models.reply([{ text: "I see." }], { matches: isStep })
      // The command can't end before the test writes the file, which happens only after the prompt
      // was heard. A request holding both "one" and "two" was therefore made after the command's
      // end.
      const command = "echo one; until [ -e asked ]; do sleep 0.05; done; echo two"
      const running = yield* Effect.forkChild(run(client, command))
      yield* waitForOutput(client, "one\n")
      const answer = yield* Effect.forkChild(client.say("Well?"))
      const heard = () => client.heard("message.part.updated").map(({ part }) => part.text)
      yield* waitFor(() => expect(heard()).toContain("Well?"))
      writeFileSync(join(client.directory, "asked"), "")
      expect(told(yield* Fiber.join(answer))).toEqual(["I see."])
      yield* Fiber.join(running)
      const { messages } = models.requests.find(isStep)!.body
      expect(messages.at(-2)).toMatchObject({ role: "tool", content: "one\ntwo\n" })
    }),
  ),
)
