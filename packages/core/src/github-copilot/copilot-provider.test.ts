/*
 * Tests the provider from outside: which model it gives, the headers and address it uses, and how
 * its chat and Responses models fail, abort and stream. Most tests answer from a script and look
 * at the recorded requests or the resulting parts. The abort test needs a real local server, since
 * it must see the connection close. The last group plays one answer to this provider and to the
 * general AI SDK package, and expects the same gist from both.
 */
import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { createOpenAI } from "@ai-sdk/openai"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import type { LanguageModelV3 } from "@ai-sdk/provider"
import { describe, expect, it, onTestFinished } from "vitest"
import { createOpenaiCompatible } from "./copilot-provider.ts"
import { added, callChunk, chunk, completed, created, done, functionCall, textDelta } from "./testing/events.ts"
import { hello, partsOf, scripted, sse } from "./testing/scripted.ts"

// Calling the provider directly and asking for languageModel both lead to chat; Responses must be
// asked for by name.
it("gives the chat model unless the other is asked for", () => {
  const copilot = createOpenaiCompatible()
  expect([copilot("m"), copilot.languageModel("m"), copilot.responses("m")].map(({ provider }) => provider)).toEqual([
    "openai-compatible.chat",
    "openai-compatible.chat",
    "openai-compatible.responses",
  ])
})

// A lone slash is refused like an empty address, and already when the provider is made. Leaving
// the address out is fine, as the test above does.
it.each(["", "/"])("refuses the address %j", (baseURL) => {
  expect(() => createOpenaiCompatible({ baseURL })).toThrow("baseURL is required")
})

// Each row has the provider's settings, the call's headers and the authorization expected. An
// empty key sends no header, so reading it gives null. A header in the settings beats the key, and
// one on the call beats it too, whatever the case of its name.
it.each([
  [{ apiKey: "" }, {}, null],
  [{ apiKey: "key" }, {}, "Bearer key"],
  [{ apiKey: "key", headers: { authorization: "own" } }, {}, "own"],
  [{ apiKey: "key" }, { Authorization: "call" }, "call"],
])("with %j and the call's headers %j authorizes as %j", async (options, headers, expected) => {
  // The answer's content doesn't matter here, as only the recorded request is looked at.
  const { copilot, requests } = scripted("", 200, options)
  await copilot("m").doStream({ ...hello, headers })
  expect(requests[0]?.headers.get("authorization")).toBe(expected)
  expect(requests[0]?.headers.get("user-agent")).toContain("ai-sdk/openai-compatible/0.1.0")
})

// Both models must behave alike in these cases, so each test runs once for either path.
describe.each([
  ["chat", "/chat/completions"],
  ["responses", "/responses"],
] as const)("the %s model", (api, path) => {
  it("asks once, and fails with the service's reason", async () => {
    // A status of 429 is one that clients often retry. The single recorded address shows that the
    // model leaves this to its caller, and that the trailing slash of the base isn't doubled.
    const refusal = { error: { message: "Slow down", code: 429 } }
    const { copilot, requests } = scripted(refusal, 429, { baseURL: "http://127.0.0.1/v1/" })
    await expect(copilot[api]("m").doStream(hello)).rejects.toMatchObject({ message: "Slow down", statusCode: 429 })
    expect(requests.map(({ url }) => url)).toEqual([`http://127.0.0.1/v1${path}`])
  })

  it("hangs up when the call is aborted", async () => {
    // Sends an event-stream comment, which carries no event, and never ends the response. The call
    // therefore gets its headers and a stream that stays open until it is aborted.
    const server = createServer((_, response) => response.write(": waiting\n\n")).listen(0, "127.0.0.1")
    onTestFinished(() => void server.close())
    // Port 0 lets the system pick a free port, which can be read only once the server is
    // listening.
    await once(server, "listening")
    // Set up before the call, because a request that came before anyone listened for it would be
    // missed.
    const hungUp = once(server, "request").then(([, response]) => once(response, "close"))
    const abort = new AbortController()
    const copilot = createOpenaiCompatible({ baseURL: `http://127.0.0.1:${(server.address() as AddressInfo).port}` })
    const { stream } = await copilot[api]("m").doStream({ ...hello, abortSignal: abort.signal })
    abort.abort()
    // The reader must see the abort as a failure and not as an early but normal end of the stream.
    await expect(Array.fromAsync(stream)).rejects.toMatchObject({ name: "AbortError" })
    // The server's side has to close too; if the connection were left open, this would wait until
    // the test timed out.
    await hungUp
  })
})

describe("a stream reads the same as through the general package", () => {
  // Keeps what both packages should agree on. Deltas are joined, since the text may be cut into
  // different pieces, and block ids, metadata and raw usage are left out.
  const gist = async (model: LanguageModelV3) => {
    const parts = await partsOf(model.doStream(hello))
    const joined = (type: string) =>
      parts.map((part) => (part.type === type && "delta" in part ? part.delta : "")).join("")
    const finish = parts.find((part) => part.type === "finish")
    const { inputTokens: input, outputTokens: output } = finish!.usage
    return {
      text: joined("text-delta"),
      calls: parts
        .filter((part) => part.type === "tool-call")
        .map((call) => [call.toolCallId, call.toolName, call.input]),
      tokens: [input.total, input.noCache, input.cacheRead, output.total, output.reasoning],
      reason: finish?.finishReason.unified,
      errors: parts.filter((part) => part.type === "error"),
    }
  }
  // Both scripts add up to this: 100 input tokens of which 30 are cached leave 70, and 5 of the 20
  // output tokens are reasoning.
  const expected = {
    text: "Привет, 🌍",
    calls: [["call_1", "read", '{"a":1}']],
    tokens: [100, 70, 30, 20, 5],
    reason: "tool-calls",
    errors: [],
  }

  it("for chat", async () => {
    const usage = {
      prompt_tokens: 100,
      completion_tokens: 20,
      prompt_tokens_details: { cached_tokens: 30 },
      completion_tokens_details: { reasoning_tokens: 5 },
    }
    // The call opens with an empty piece, and its arguments are split within the JSON, so neither
    // piece parses alone. The usage comes after the finish reason, in a chunk without choices.
    const { copilot, settings } = scripted(
      sse([
        chunk({ role: "assistant", content: "Привет" }),
        chunk({ content: ", 🌍" }),
        callChunk(0, "", "call_1", "read"),
        callChunk(0, '{"a"'),
        callChunk(0, ":1}"),
        chunk({}, "tool_calls"),
        { choices: [], usage },
        "[DONE]",
      ]),
    )
    expect(await gist(copilot.chat("gpt-5"))).toEqual(expected)
    // The same script answers a second time, now read by the general package with the same
    // settings.
    expect(await gist(createOpenAICompatible(settings)("gpt-5"))).toEqual(expected)
  })

  it("for Responses", async () => {
    const message = { type: "message", id: "msg_1" }
    // The pieces name their item and its place in the output, index 1, as the message takes index
    // 0.
    const piece = { type: "response.function_call_arguments.delta", item_id: "fc_1", output_index: 1 }
    const { copilot, settings } = scripted(
      sse([
        created,
        added(message),
        textDelta("msg_1", "Привет"),
        textDelta("msg_1", ", 🌍"),
        done(message),
        added({ ...functionCall, arguments: "" }, 1),
        { ...piece, delta: '{"a"' },
        { ...piece, delta: ":1}" },
        done({ ...functionCall, status: "completed" }, 1),
        completed(),
      ]),
    )
    expect(await gist(copilot.responses("gpt-5"))).toEqual(expected)
    // The OpenAI package wants a key and would otherwise look for one in the environment, so a
    // dummy is given.
    expect(await gist(createOpenAI({ ...settings, apiKey: "key" }).responses("gpt-5"))).toEqual(expected)
  })
})
