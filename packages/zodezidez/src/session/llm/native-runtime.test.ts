/*
 * Checks the native path from two sides: the request that is built from the SDK's shapes, and the
 * stream of events that comes back while tools run. Most of it needs no network, because each
 * Input carries its own llmClient, whose stream function the test scripts. The helper input makes
 * a complete Input, and streamOf turns a refusal into a thrown error, so that a case can go
 * straight to the stream. One test uses the library's real client, to see which fetch function its
 * request takes.
 */
import { LLMClient, LLMEvent, type LLMRequest, Route } from "@zodezidez/llm"
import * as RequestExecutor from "@zodezidez/llm/route/request-executor"
import { sse } from "@zodezidez/llm/testing/provider"
import { jsonSchema, type ModelMessage, tool } from "ai"
import { Effect, Layer, Stream } from "effect"
import { expect, test } from "vitest"
import { model } from "../../testing/provider.ts"
import * as LLMNative from "./native-request.ts"
import * as LLMNativeRuntime from "./native-runtime.ts"

type Input = LLMNativeRuntime.Input

/**
 * Passing undefined for options keeps the default key. What is in more comes last and can replace
 * any field, even the model record that was built from the first two arguments.
 */
const input = (
  providerID: string,
  npm: string,
  options: object = { apiKey: "key" },
  more: Partial<Input> = {},
): Input => {
  const record = model("m", { providerID, npm: `@ai-sdk/${npm}` })
  return {
    model: record,
    provider: { id: record.providerID, options: { ...options } },
    llmClient: { stream: () => Stream.empty },
    messages: [],
    tools: {},
    abort: new AbortController().signal,
    ...more,
  }
}
const oauth = { auth: { type: "oauth" } } as const

/**
 * Refusals that status returns and errors thrown while the request is built look alike after this,
 * so one table can hold both.
 */
const streamOf = (input: Input) => {
  const result = LLMNativeRuntime.stream(input)
  if (result.type === "unsupported") throw new Error(result.reason)
  return result.stream
}

// The first four are refused by status, before a request exists. The last two pass it and throw in
// the request adapter: one has no base URL for a package that needs it, the other a content part
// without a form.
test.each([
  [input("google", "openai"), "provider is not openai, zodezidez, or anthropic"],
  [input("openai", "azure"), "provider package is not OpenAI, OpenAI-compatible, or Anthropic"],
  [input("anthropic", "anthropic", { apiKey: "key", fetch }, oauth), "OAuth auth requires a provider fetch override"],
  [input("openai", "openai", { apiKey: 1 }), "API key is not configured"],
  [input("zodezidez-go", "openai-compatible"), "Native LLM request adapter requires a base URL for zodezidez-go/m"],
  [
    input("openai", "openai", undefined, { messages: [{ role: "user", content: [{ type: "image", image: "AAAA" }] }] }),
    "Native LLM request adapter does not support image content parts",
  ],
])("no native call: %#", (input, reason) => expect(() => streamOf(input)).toThrow(reason))

test("the SDK's messages become the library's", () => {
  const call = { toolCallId: "c", toolName: "read" }
  const signed = { anthropic: { signature: "S" } }
  // One output for each way out of the conversion: an error, an error that stays json, and one
  // without a value, which is passed whole.
  const outputs = [
    { type: "error-text", value: "No" },
    { type: "error-json", value: { a: 1 } },
    { type: "execution-denied" },
  ] as const
  // The system message stands in the middle on purpose: it has to leave the list and come after
  // the "a" of the system option.
  const messages: Array<ModelMessage> = [
    { role: "user", content: [{ type: "file", data: "AAAA", mediaType: "image/png" }] },
    { role: "system", content: "b" },
    {
      role: "assistant",
      content: [
        { type: "reasoning", text: "hm", providerOptions: signed },
        { type: "tool-call", ...call, input: {} },
      ],
    },
    { role: "tool", content: outputs.map((output) => ({ type: "tool-result", ...call, output })) },
  ]
  const request = LLMNative.request({
    model: model("m", { npm: "@ai-sdk/google", url: "http://a" }),
    system: ["a"],
    messages,
  })
  expect(Route.of(request.model)).toMatchObject({
    id: "gemini",
    endpoint: { baseURL: "http://a" },
    defaults: { limits: { output: 64_000 } },
  })
  expect(request).toMatchObject({ system: [{ text: "a" }, { text: "b" }], generation: undefined })
  // All parts in one list: the system message has left no part behind between the file and the
  // reasoning.
  expect(request.messages.flatMap(({ content }) => content)).toMatchObject([
    { type: "media", data: "AAAA", mediaType: "image/png" },
    { type: "reasoning", text: "hm", providerMetadata: signed },
    { type: "tool-call", id: "c", name: "read" },
    { result: { type: "error", value: "No" } },
    { result: { type: "json", value: { a: 1 } } },
    { result: { type: "json", value: { type: "execution-denied" } } },
  ])
})

test("earlier reasoning reaches a model that takes it as a field of the message", async () => {
  const capabilities = { interleaved: { field: "reasoning_content" } } as const
  const bodies: Array<unknown> = []
  // Prepares the body without sending it, and keeps it for the check. The finish event is needed,
  // because a stream without an ending makes withToolRuns fail.
  const stream = (request: LLMRequest) =>
    Stream.fromEffect(LLMClient.prepare(request)).pipe(
      Stream.map(({ body }) => {
        bodies.push(body)
        return LLMEvent.finish({ reason: "stop" })
      }),
    )
  const call = input("zodezidez", "openai-compatible", undefined, {
    model: model("m", { providerID: "zodezidez", url: "http://a", capabilities }),
    messages: [
      {
        role: "assistant",
        content: [
          { type: "reasoning", text: "hm" },
          { type: "text", text: "So" },
        ],
      },
    ],
    llmClient: { stream },
  })
  await Effect.runPromise(Stream.runDrain(streamOf(call)))
  expect(bodies).toMatchObject([{ messages: [{ role: "assistant", reasoning_content: "hm" }] }])
})

test("a sign-in's calls go through the provider's own request function", async () => {
  const sent: Array<Headers> = []
  // Stands in for the network: it records the headers and answers with a single terminal event.
  const send: typeof fetch = async (_, init) => {
    sent.push(new Headers(init?.headers))
    return new Response(sse({ type: "response.completed" }))
  }
  // The fetch given here has to take the request, as the base URL is just a loopback port. Of the
  // headers, b is replaced by the call's own value and c is dropped, because 1 is not a string.
  const options = { apiKey: "key", baseURL: "http://127.0.0.1:1", fetch: send, headers: { a: "1", b: "1", c: 1 } }
  await LLMClient.Service.use((llmClient) =>
    Stream.runDrain(streamOf(input("openai", "openai", options, { ...oauth, llmClient, headers: { b: "2" } }))),
  ).pipe(Effect.provide(Layer.provide(LLMClient.layer, RequestExecutor.defaultLayer)), Effect.runPromise)
  expect(sent.map((headers) => ["a", "b", "c"].map((name) => headers.get(name)))).toEqual([["1", "2", null]])
})

const finish = [LLMEvent.stepFinish({ index: 0, reason: "tool-calls" }), LLMEvent.finish({ reason: "tool-calls" })]

// Three ways for an answer to end: properly, with a provider error, and with nothing. The finish
// events after the provider error must not arrive, since the stream is cut right behind the error.
test.each([
  [finish, ["step-finish", "finish"]],
  [[LLMEvent.providerError({ message: "Overloaded" }), ...finish], ["provider-error"]],
  [[], ["Provider stream ended without a terminal finish event"]],
])(
  "tools start when their calls are dealt with, run side by side, and answer before the end: %#",
  async (end, last) => {
    const seen: Array<string> = []
    const second = Promise.withResolvers<void>()
    // Call a waits until b has run, so running them one after the other would hang. The release
    // comes through setImmediate, which lets the failure of b be recorded before a gets its
    // answer.
    const execute = async (_: unknown, { toolCallId: id }: { toolCallId: string }) => {
      seen.push(`run ${id}`)
      if (id === "a") return second.promise
      setImmediate(second.resolve)
      throw new Error("No")
    }
    // The provider has run the hosted call itself, so the test expects it to pass through without
    // a run.
    const calls = ["a", "b", "hosted"].map((id) =>
      LLMEvent.toolCall({ id, name: "t", input: {}, providerExecuted: id === "hosted" }),
    )
    const stream = (request: LLMRequest) => {
      expect(request.tools).toMatchObject([{ name: "t", inputSchema: { type: "object" } }])
      return Stream.fromArray([...calls, ...end])
    }
    const tools = { t: tool({ inputSchema: jsonSchema({ type: "object" }), execute }) }
    // The reader yields before it notes an event. A tool that started too early would therefore
    // put its run before the note of its own call.
    await streamOf(input("openai", "openai", undefined, { tools, llmClient: { stream } })).pipe(
      Stream.runForEach((event) =>
        Effect.map(Effect.yieldNow, () => seen.push("id" in event ? `${event.type} ${event.id}` : event.type)),
      ),
      Effect.catch(({ reason }) => Effect.sync(() => seen.push(reason.message))),
      Effect.runPromise,
    )
    // The results come in the order in which the tools ended, b before a, and ahead of the ending
    // even where that is an error. A failed tool gives two events, the error and a result.
    expect(seen).toEqual([
      ...["tool-call a", "run a", "tool-call b", "run b", "tool-call hosted"],
      ...["tool-error b", "tool-result b", "tool-result a", ...last],
    ])
  },
)
