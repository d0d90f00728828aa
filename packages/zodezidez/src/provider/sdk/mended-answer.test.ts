/*
 * Runs an SDK model against a local HTTP server, so that each answer passes through the request
 * function and its mending before the SDK parses it. A test puts its answer into the shared
 * `send`, which the server calls for every request, and then reads the stream down to a flat list
 * of texts, tool calls, errors and the finish reason. Because `send` is shared, the tests must not
 * run at the same time.
 */
import { once } from "node:events"
import { createServer, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import { afterAll, beforeAll, expect, it } from "vitest"
import { makeRequest } from "./request.ts"

let send: (response: ServerResponse) => unknown
const server = createServer((_, response) => void send(response))
// Port 0 lets the system choose a free port, so the address can be read only once the server
// listens.
beforeAll(() => once(server.listen(0, "127.0.0.1"), "listening"))
afterAll(() => server.close().closeAllConnections())

const model = () => {
  const baseURL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return createOpenAICompatible({ name: "p", baseURL, fetch: makeRequest({}) }).languageModel("m")
}
const prompt = [{ role: "user" as const, content: [{ type: "text" as const, text: "Hi" }] }]

const read = async () => {
  const call = new AbortController()
  const { stream } = await model().doStream({ prompt, abortSignal: call.signal })
  const seen: Array<unknown> = []
  for await (const part of stream) {
    if (part.type === "text-delta") seen.push(part.delta)
    // Empty arguments are left out, so such a call shows up as its name alone.
    if (part.type === "tool-call") seen.push(part.toolName, ...(part.input === "{}" ? [] : [part.input]))
    if (part.type === "error") seen.push(part.error)
    if (part.type === "finish") seen.push(part.finishReason.unified)
  }
  // As the session engine does behind every call.
  call.abort()
  return seen
}

const chunk = (delta: object, finish_reason: string | null = null) =>
  `data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason }] })}\n\n`
const words = chunk({ content: "a" })
const count = { object: "chat.completion.chunk", usage: { prompt_tokens: 9, completion_tokens: 1 } }
const ended = `${words}${chunk({}, "stop")}data: [DONE]\n\n`

// Neither answer ends its body: the first loses its connection after the write, the second makes
// the reader wait out its grace period of 200 ms.
it.each<[string, typeof send]>([
  ["is reset", (response) => response.write(ended, () => response.destroy())],
  ["stays open", (response) => response.write(ended)],
])("an answer is complete after its last event, also when the connection then %s", async (_, answer) => {
  send = answer
  expect(await read()).toEqual(["a", "stop"])
})

it("a complete answer needs no reason for its end; one that only stops is broken", async () => {
  // No chunk gives a finish reason here, but the closing [DONE] is enough for "stop". Without
  // both, an error comes before the finish.
  send = (response) => response.end(`${words}data: [DONE]\n\n`)
  expect(await read()).toEqual(["a", "stop"])
  send = (response) => response.end(words)
  expect(await read()).toEqual(["a", expect.any(Error), "error"])
})

it("a chunk with no error, and one with nothing but a count of tokens, are read as such", async () => {
  const fine = `data: ${JSON.stringify({ choices: [{ index: 0, delta: { content: "ä" } }], error: null, object: count.object })}\n\n`
  const bytes = Buffer.from(`${fine}${chunk({}, "stop")}data: ${JSON.stringify(count)}\n\ndata: [DONE]\n\n`)
  send = async (response) => {
    // Lines are mended only under this content type; other bodies pass through as they came.
    response.setHeader("content-type", "text/event-stream")
    // "ä" takes two bytes in UTF-8, so this cuts between them. The decoder has to keep the first
    // byte until the second arrives.
    const half = bytes.indexOf("ä") + 1
    response.write(bytes.subarray(0, half), () => setTimeout(() => response.end(bytes.subarray(half)), 20))
  }
  expect(await read()).toEqual(["ä", "stop"])
})

it("a completion in one piece is read, whether or not a stream was asked for", async () => {
  const calls = ["b", "c"].map((name) => ({ id: name, type: "function", function: { name, arguments: "{}" } }))
  const message = { role: "assistant", content: "a", tool_calls: calls }
  send = (response) => response.end(JSON.stringify({ choices: [{ index: 0, message, finish_reason: "tool_calls" }] }))
  expect(await read()).toEqual(["a", "b", "c", "tool-calls"])
  // This request asks for no stream, so the JSON must not gain an event at its end. The three
  // parts are the text and the two calls.
  expect((await model().doGenerate({ prompt })).content).toHaveLength(3)
})

it("a call whose arguments come as an object is read like any other, in a stream and in one piece", async () => {
  // The inner `arguments` must stay an object: only the call's own become text.
  const input = { path: "a", arguments: { deep: 1 } }
  const tool_calls = [{ index: 0, id: "b", type: "function", function: { name: "b", arguments: input } }]
  const expected = ["b", JSON.stringify(input), "tool-calls"]
  send = (response) => {
    response.setHeader("content-type", "text/event-stream")
    response.end(`${chunk({ tool_calls })}${chunk({}, "tool_calls")}data: [DONE]\n\n`)
  }
  expect(await read()).toEqual(expected)
  const message = { role: "assistant", content: null, tool_calls }
  send = (response) => response.end(JSON.stringify({ choices: [{ index: 0, message, finish_reason: "tool_calls" }] }))
  expect(await read()).toEqual(expected)
})

it("an answer whose body ends a moment later does not cost the connection", async () => {
  // The promise runs its function at once, so `send` is in place before the read. The body ends
  // after 20 ms, within the grace period; if the reader finished sooner, its abort would close the
  // connection first and `writableFinished` would be false.
  const isWhole = new Promise((resolve) => {
    send = (response) => {
      response.on("close", () => resolve(response.writableFinished))
      response.write(ended, () => setTimeout(() => response.end(), 20))
    }
  })
  await read()
  expect(await isWhole).toBe(true)
})
