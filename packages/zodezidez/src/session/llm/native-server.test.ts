// The real server with the native path switched on, against a scripted provider that speaks Anthropic's protocol.
import { readFileSync } from "node:fs"
import type { ServerResponse } from "node:http"
import { join } from "node:path"
import * as Global from "@zodezidez/core/global"
import { anthropicBlock } from "@zodezidez/llm/testing/answers"
import { sse } from "@zodezidez/llm/testing/provider"
import { afterAll, expect, test, vi } from "vitest"
import { isTitle, told } from "../../testing/chat.ts"
import * as ModelServer from "../../testing/model-server.ts"
import { project, startModel, startServer } from "../../testing/server-process.ts"

type Answer = (response: ServerResponse) => void

const start = { type: "message_start", message: { usage: { input_tokens: 10 } } }
/**
 * Without this event an answer counts as broken off, which two tests below make use of by leaving
 * it out.
 */
const ends = (stop_reason: string) => ({ type: "message_delta", delta: { stop_reason }, usage: { output_tokens: 5 } })
const words = (text: string) => anthropicBlock(0, { type: "text", text })
/**
 * The id comes from the tool's name, so a result can be found later: bash gives call_bash.
 */
const call = (name: string, input: object) =>
  anthropicBlock(0, { type: "tool_use", id: `call_${name}`, name }, [
    { type: "input_json_delta", partial_json: JSON.stringify(input) },
  ])
const answer =
  (...events: ReadonlyArray<object>): Answer =>
  (response) =>
    response.end(sse(start, ...events))

/**
 * Shared by all tests here and emptied by begin, so the tests have to run one after another.
 */
let script: Array<Answer> = []
let steps: Array<ModelServer.ModelRequest> = []
const anthropic = await ModelServer.start({
  // Requests for a chat title are answered apart. They would otherwise use up a scripted answer
  // and upset the count in steps. When the script is empty nothing is written, and false says so.
  intercept: (request, response) => {
    if (!isTitle(request)) steps.push(request)
    const next = isTitle(request) ? answer(...words("A chat"), ends("end_turn")) : script.shift()
    next?.(response)
    return next !== undefined
  },
  unscriptedStatus: 400,
})
const local = await startModel()
/**
 * The switch is given to the server at its start, so it holds for every test here.
 */
const server = await startServer({ ZODEZIDEZ_EXPERIMENTAL_NATIVE_LLM: "1" })
afterAll(() => Promise.all([server.stop(), anthropic.close(), local.close()]))

const provider = (url: string, npm: string) => ({ npm, options: { baseURL: url, apiKey: "secret" }, models: { m: {} } })
/**
 * The rules for bash decide which test is asked for permission: "cat a.txt" matches just the
 * general rule and has to wait, while the parts of "echo ran | tee -a runs.txt" are both allowed.
 */
const directory = project(
  local,
  { "a.txt": "old\n" },
  {
    model: "anthropic/m",
    provider: {
      anthropic: provider(anthropic.url, "@ai-sdk/anthropic"),
      local: provider(local.url, "@ai-sdk/openai-compatible"),
    },
    permission: { bash: { "*": "ask", "echo *": "allow", "tee *": "allow" } },
  },
)
const file = (name: string) => readFileSync(join(directory, name), "utf8")
const log = () => readFileSync(join(Global.Path.log, "zodezidez.log"), "utf8")

/**
 * Sets the script before the session exists, so no request can meet the answers of the test
 * before. The messages are fetched anew on each call.
 */
const begin = async (...answers: ReadonlyArray<Answer>) => {
  script = [...answers]
  steps = []
  const { id } = await server.call(directory, "/session", {})
  return { id, messages: () => server.call(directory, `/session/${id}/message`) }
}

test("the agent reads, edits, asks before a command and answers; a revert takes the edit back", async () => {
  const filePath = join(directory, "a.txt")
  const { id, messages } = await begin(
    answer(...call("read", { filePath }), ends("tool_use")),
    answer(...call("edit", { filePath, oldString: "old", newString: "new" }), ends("tool_use")),
    answer(...call("bash", { command: "cat a.txt", description: "Shows it" }), ends("tool_use")),
    answer(...words("Готово"), ends("end_turn")),
  )
  // Not awaited yet: the turn can't end before the permission below is answered, and waiting here
  // would block for good.
  const turn = server.say(directory, id, "Change it")
  const asked = await vi.waitUntil(async () => (await server.call(directory, "/permission"))[0], { timeout: 60_000 })
  expect(asked.permission).toBe("bash")
  await server.call(directory, `/permission/${asked.id}/reply`, { reply: "once" })
  // The numbers are those of the last answer alone, 10 and 5, not the sum over four answers.
  expect((await turn).info).toMatchObject({ finish: "stop", tokens: { input: 10, output: 5 } })

  const [user, ...answers] = await messages()
  expect(answers.flatMap(told)).toEqual(["read completed", "edit completed", "bash completed", "Готово"])
  // The fourth request, which carries the result of the command.
  expect(steps[3]).toMatchObject({ path: "/v1/messages", headers: { "x-api-key": "secret" } })
  // The output "new\n" shows that the edit had reached the disk before the command read the file.
  expect(steps[3]?.body.messages.at(-1).content).toMatchObject([{ tool_use_id: "call_bash", content: "new\n" }])
  expect(log()).toContain("llm.runtime=native llm.provider=anthropic")

  // Going back to the user's message undoes what was done in answer to it, here the edit.
  await server.call(directory, `/session/${id}/revert`, { messageID: user.info.id })
  expect(file("a.txt")).toBe("old\n")
})

test("another provider takes the SDK path, and the log says why", async () => {
  // An empty script, because the Anthropic server isn't meant to be asked; the model is chosen for
  // this one message.
  const { id } = await begin()
  local.script([{ text: "Hello" }])
  expect(told(await server.say(directory, id, "Hi", { model: { providerID: "local", modelID: "m" } }))).toEqual([
    "Hello",
  ])
  expect(log()).toContain(
    'llm.provider=local llm.model=m llm.native_unsupported_reason="provider is not openai, zodezidez, or anthropic"',
  )
})

test("an answer that ends without a finish is asked for again", async () => {
  // The first answer has its text but no ending. Its "Half" must not show in the reply, and two
  // requests prove that the model was asked again.
  const { id } = await begin(answer(...words("Half")), answer(...words("Whole"), ends("end_turn")))
  expect(told(await server.say(directory, id, "Hi"))).toEqual(["Whole"])
  expect(steps).toHaveLength(2)
})

test("when the connection is cut after a call, the tool runs once and its result is stored", async () => {
  // The command appends, so a second run would leave two lines in runs.txt. The file's content is
  // thus the count of runs.
  const events = call("bash", { command: "echo ran | tee -a runs.txt", description: "Counts" })
  // The connection is destroyed in the callback of write, after the events were handed over;
  // cutting it at once could lose the call itself.
  const { id, messages } = await begin((response) => response.write(sse(start, ...events), () => response.destroy()))
  await server.say(directory, id, "Hi")
  // The second message is the first answer, the one that was cut. Its tool part has to be
  // completed all the same.
  const [, { parts }] = await messages()
  expect(parts.find(({ type }: { type: string }) => type === "tool").state).toMatchObject({
    status: "completed",
    output: "ran\n",
  })
  expect(file("runs.txt")).toBe("ran\n")
})
