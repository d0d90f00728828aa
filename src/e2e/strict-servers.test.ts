// Model servers that refuse what others want, under the real app: the gateway finds the request that each accepts. And one
// that goes away.
import { existsSync } from "node:fs"
import { join } from "node:path"
import { MessageID } from "@zodezidez/schema/v1/session"
import { afterAll, beforeAll, expect, it } from "vitest"
import { strictServers } from "../main/testing/strict-servers.ts"
import { type RunEvents, recordRunEvents } from "./testing/run-events.ts"
import { type SignedInApp, startSignedIn } from "./testing/signed-in.ts"

const PIXEL = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=="

let world: SignedInApp
/**
 * All tests share one app, one endpoint and this recorder, so counts and events left by earlier
 * tests are still there when a later one begins.
 */
let events: RunEvents

beforeAll(async () => {
  // When this fails, `world` stays undefined, which is why the teardown closes it with `?.`.
  world = await startSignedIn({
    blankPage: true,
    files: { "a.png": Buffer.from(PIXEL, "base64") },
    endpoint: { models: [...Object.keys(strictServers), "incurable"].map((id) => ({ id })), rules: strictServers },
  })
  events = await recordRunEvents(world.app)
  await world.bridge.subscribeEvents(world.workspace)
})
afterAll(() => world?.close())

/**
 * Without `chat` the `sessionID` key is left out entirely, and the answer carries the ID by which
 * a later prompt goes on in the same chat.
 */
const send = (modelID: string, prompt: string, chat?: string) =>
  world.bridge.sendPrompt({
    workspace: world.workspace,
    messageID: MessageID.ascending(),
    providerID: "zodezidez",
    modelID,
    prompt,
    ...(chat && { sessionID: chat }),
  })

const ask = async (...prompt: Parameters<typeof send>) => {
  // A second prompt in the same chat could otherwise be taken as settled by the event of the
  // first.
  await events.clear()
  const { sessionID } = await send(...prompt)
  const { messages } = await events.until("session-settled", { sessionID })
  const failure = (await events.all()).find((event) => event.type === "error" && event.sessionID === sessionID)
  // `Object(undefined)` is an empty object, so a run without an error event gives an undefined
  // `failure` instead of throwing.
  return { sessionID, words: messages.at(-1)?.text, failure: Object(failure).message }
}

const refusalsOf = (modelID: string) => world.endpoint.asides.filter(({ body }) => body.model === modelID)

it.each(Object.keys(strictServers))(
  "%s answers two prompts and reads a picture, with one refusal at most",
  async (id) => {
    const { endpoint, project } = world
    const filePath = join(project.path, "a.png")
    // Replies are queued before the prompt: this one asks for the picture to be read, and the next
    // answers once the tool's result has come back.
    endpoint.reply([{ reasoning: "Хм" }, { tool: "read", input: { filePath }, signature: "signed-by-gemini" }])
    endpoint.reply([{ text: "Вижу" }])
    const { sessionID, words } = await ask(id, "Посмотри")
    expect(words).toBe("Вижу")
    endpoint.reply([{ text: "Пожалуйста" }])
    expect((await ask(id, "Спасибо", sessionID)).words).toBe("Пожалуйста")
    // A model outside this list is refused exactly once over both prompts, so what the first
    // refusal taught has to hold for the second. The count is absolute because no earlier test has
    // prompted these models.
    const served = ["qwen3.5", "gemini-3-pro", "deepseek-v4", "kimi-k2.5", "renamed-thinker"]
    // What these want, they get unasked.
    expect(refusalsOf(id)).toHaveLength(served.includes(id) ? 0 : 1)
  },
)

it.each([
  ["deepseek-v4", 0],
  ["kimi-k2.5", 0],
  // Its name tells nothing.
  ["renamed-thinker", 1],
])("a chat that used tools with another model goes on with %s", async (id, refusals) => {
  const { endpoint, project } = world
  // Unlike in the test above, this tool call comes with neither reasoning nor a signature, and the
  // next model has to accept such a history.
  endpoint.reply([{ tool: "read", input: { filePath: join(project.path, "a.png") } }])
  endpoint.reply([{ text: "Вижу" }])
  const { sessionID } = await ask("incurable", "Посмотри")
  // Earlier tests may have left refusals for this model, so only the growth counts:
  // "renamed-thinker" goes up by 1, "deepseek-v4" by 0.
  const before = refusalsOf(id).length
  endpoint.reply([{ text: "Пожалуйста" }])
  expect((await ask(id, "Спасибо", sessionID)).words).toBe("Пожалуйста")
  expect(refusalsOf(id)).toHaveLength(before + refusals)
})

it.each([
  ["The image data you provided does not represent a valid image.", 1],
  // The repair is tried once, and doesn't help.
  ["Invalid max_tokens value, the valid range of max_tokens is [1, 8]", 2],
])("what no repair cures reaches the user: %s", async (message, requests) => {
  const { endpoint } = world
  const before = endpoint.requests.length
  // One refusal is queued for each expected request. With the `max_tokens` message the second one
  // meets the repaired request.
  for (let count = 0; count < requests; count++) endpoint.refuse({ status: 400, body: { error: { message } } })
  expect((await ask("incurable", "Привет")).failure).toBe(message)
  expect(endpoint.requests.length - before).toBe(requests)
})

it("a prompt that has outgrown the context leads to a compaction", async () => {
  const { endpoint } = world
  // 20000 input tokens and 16384 for the answer make 36384, which is 3616 above the limit of
  // 32768.
  const message =
    "'max_tokens' or 'max_completion_tokens' is too large: 16384. This model's maximum context length is 32768 tokens and your request has 20000 input tokens"
  endpoint.refuse({ status: 400, body: { error: { message } } })
  // The compaction takes this reply and the resumed turn takes the next. Had the request merely
  // been repeated with a smaller `max_tokens`, "Сводка" would have come out as the answer.
  endpoint.reply([{ text: "Сводка" }])
  endpoint.reply([{ text: "Дальше" }])
  expect((await ask("incurable", "Привет")).words).toBe("Дальше")
})

it("a server that goes away in the middle of a turn is waited for", async () => {
  const { bridge, endpoint, project, workspace } = world
  // The command holds the turn open inside a tool: "begun" shows that it runs, and it ends only
  // when "gone" exists.
  const command = "touch begun; until [ -e gone ]; do sleep 0.1; done"
  endpoint.reply([{ tool: "bash", input: { command, description: "Ожидание" } }])
  const { sessionID } = await send("incurable", "Подожди")
  await expect.poll(() => existsSync(join(project.path, "begun"))).toBe(true)
  // The server closes while the tool still runs, so it is the request after the tool that finds
  // nobody. The shared endpoint stays closed, so this test has to come last.
  await endpoint.close()
  project.write({ gone: "" })
  await events.until("session-status", { sessionID, status: "retry" })
  expect(await bridge.abortPrompt({ workspace, sessionID })).toBe(true)
})
