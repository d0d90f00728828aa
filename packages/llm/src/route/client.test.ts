/*
 * Drives the client end to end against a local provider, first over HTTP and then over a
 * WebSocket. An HTTP test sets the provider's answer, sends a request through the client and
 * checks the events, the error or what the server received. The WebSocket tests attach to the same
 * server and use `serve` instead, which waits for a connection and reports how it ended. The
 * answer has to be in place before the request goes out, since the tests share one provider.
 */
import { once } from "node:events"
import { Effect, Layer, Schema, Stream } from "effect"
import { afterAll, describe, expect, test } from "vitest"
import { type WebSocket, WebSocketServer } from "ws"
import * as LLM from "../llm.ts"
import { route } from "../protocols/openai-chat.ts"
import * as OpenAIResponses from "../protocols/openai-responses.ts"
import { chatChunk, responsesEvents, TEXT } from "../testing/answers.ts"
import { tool } from "../testing/parts.ts"
import { collect, requestOn, run, sse, startProvider } from "../testing/provider.ts"
import * as RouteAuth from "./auth.ts"
import * as LLMClient from "./client.ts"
import * as RequestExecutor from "./request-executor.ts"

/**
 * Awaited at the top level because the URL goes into requests that are built while the tests are
 * still being declared.
 */
const provider = await startProvider()
afterAll(provider.stop)

const request = requestOn(route, provider.url)
const delta = { type: "response.output_text.delta", delta: "a" }

test("the request wins over the model and the model over the route; the auth has the last word", async () => {
  // The answer can be empty as only the request matters here. `requests` is filled when the server
  // is called, so it is read after `collect`.
  const requests = provider.answer("")
  // The same fields are set at several levels with different values, so the result shows which
  // level won: `topP` goes from 1 to 2, `maxTokens` from 1 over 2 to 3, and `seed`, set once,
  // stays 1.
  const model = route
    .with({
      endpoint: { query: { a: "route", b: "route" } },
      headers: { x: "1" },
      generation: { seed: 1, topP: 1, maxTokens: 1 },
    })
    .with({
      endpoint: { baseURL: `${provider.url}/v1//` },
      http: { headers: { x: "2" }, body: { extra: { a: 1 } } },
      auth: RouteAuth.bearer("key"),
    })
    .model({ id: "m", defaults: { generation: { topP: 2, maxTokens: 2 } } })
  // This `Authorization` has to lose against the route's bearer auth. `extra` is merged key by
  // key, so the route's `a` survives next to `b`.
  const http = { query: { b: "request" }, headers: { Authorization: "mine" }, body: { extra: { b: 2 } } }
  await collect(LLM.request({ model, generation: { maxTokens: 3 }, http }))
  // The slashes that end `/v1//` are gone from the URL. `x` stays "1" because a route's `headers`
  // win over its `http.headers`, even those of a later `with`.
  expect(requests).toMatchObject([
    {
      url: "/v1/chat/completions?a=route&b=request",
      headers: { x: "1", authorization: "Bearer key", "content-type": "application/json" },
    },
  ])
  expect(JSON.parse(requests[0]!.body)).toMatchObject({ seed: 1, top_p: 2, max_tokens: 3, extra: { a: 1, b: 2 } })
})

test("an overlay of a field that the protocol owns sends nothing", async () => {
  const requests = provider.answer("")
  // `foo` may be overlaid and is not named in the error, but one owned field is enough to stop the
  // whole request.
  const { error } = await collect(LLM.updateRequest(request, { http: { body: { foo: 1, temperature: 0 } } }))
  expect(error?.reason.message).toBe("http.body cannot overlay protocol-owned field(s): temperature")
  expect(requests).toEqual([])
})

test("a retry field, a comment and [DONE] don't end the answer", async () => {
  // The framing drops `[DONE]` and empty data without ending the stream, so the "b" that follows
  // them still arrives.
  provider.answer(
    `${sse(chatChunk({ content: "a" }))}retry: 5\n\n: hi\n\n${sse("[DONE]", "", chatChunk({ content: "b" }, "stop"))}`,
  )
  expect((await run(LLM.generate(request))).text).toBe("ab")
})

test("an answer without a finish simply ends a stream, and fails `generate`", async () => {
  provider.answer(sse(chatChunk({ content: "a" })))
  // The text part is left open: no text-end and no finish is made up for the missing end.
  // `generate` has to give a complete response, so it fails on the same answer.
  expect(await collect(request)).toMatchObject({ types: "step-start text-start text-delta", error: undefined })
  await expect(run(LLM.generate(request))).rejects.toThrow("Provider stream ended without a terminal finish event")
})

test("failures name the route", async () => {
  // Only the id changes, so the messages say "mine" while the reason's `route` field still reads
  // "openai-chat".
  const renamed = requestOn(route.with({ id: "mine" }), provider.url)
  provider.answer(sse("{"))
  expect((await collect(renamed)).error?.reason).toMatchObject({
    route: "openai-chat",
    message: "Invalid openai/mine stream event",
    raw: "{",
  })
  // The connection is cut once the chunk is written. The chunk carries a finish reason, yet no
  // finish event may come out, because that one waits for the input to end without a failure.
  provider.answer((response) => response.write(sse(chatChunk({ content: "a" }, "stop")), () => response.destroy()))
  const { types, error } = await collect(renamed)
  expect(error?.reason.message).toBe("Failed to read openai/mine stream")
  expect(types).not.toContain("finish")
})

// The last column is how many events the reader takes. With 1 the reader leaves first; 99 is more
// than will come, so there only the terminal event can end the stream.
test.each([
  ["a reader that stops early", delta, 1],
  ["the terminal event", { type: "response.completed" }, 99],
])("%s closes the HTTP connection", async (_, event, taken) => {
  // The server doesn't end its response, so this promise resolves only when the client lets go of
  // the connection. Otherwise the test runs into its time limit.
  const closed = Promise.withResolvers<void>()
  provider.answer((response) => response.on("close", closed.resolve).write(sse(event)))
  await run(Stream.runDrain(Stream.take(LLM.stream(requestOn(OpenAIResponses.route, provider.url)), taken)))
  await closed.promise
})

describe("generateObject", () => {
  // The field is a string on the wire and a number when decoded, so `{ count: 3 }` can't be the
  // raw input passed through.
  const schema = Schema.Struct({ count: Schema.FiniteFromString })
  const generate = () => run(LLM.generateObject({ model: request.model, prompt: "Count", tools: [tool], schema }))
  const calling = (json: string) =>
    sse(
      chatChunk(
        { tool_calls: [{ index: 0, id: "c", function: { name: "generate_object", arguments: json } }] },
        "stop",
      ),
    )

  test("forces its one tool and gives the decoded input", async () => {
    const requests = provider.answer(calling('{"count":"3"}'))
    expect((await generate()).object).toEqual({ count: 3 })
    const forced = { function: { name: "generate_object" } }
    // `toMatchObject` also compares the lengths of arrays, so this fails if the caller's own
    // `tool` is sent along.
    expect(JSON.parse(requests[0]!.body)).toMatchObject({ tools: [forced], tool_choice: forced })
  })

  test.each([
    [calling("{}"), "generateObject: tool input failed schema decode: "],
    [sse(chatChunk({ content: "3" }, "stop")), "generateObject: model did not call the forced `generate_object` tool"],
  ])("fails: %#", async (answer, message) => {
    provider.answer(answer)
    await expect(generate()).rejects.toThrow(message)
  })
})

describe("over a WebSocket", () => {
  // Shares the HTTP server's port and accepts only this path. A handshake on another path is
  // refused with status 400, which a test below relies on.
  const sockets = new WebSocketServer({ server: provider.server, path: "/responses" })
  const socketRoute = OpenAIResponses.webSocketRoute.with({
    auth: RouteAuth.bearer("key"),
    http: { body: { extra: 1 } },
  })
  const request = requestOn(socketRoute, provider.url)

  /** Serves the next connection, and tells what it was sent and how it was closed. */
  const serve = async (answer: (socket: WebSocket) => void) => {
    // `serve` has to be called before the request is sent: it starts listening as soon as it is
    // called, and `once` would miss an earlier connection.
    const [socket, { headers }] = await once(sockets, "connection")
    const [message] = await once(socket, "message")
    answer(socket)
    const [code] = await once(socket, "close")
    return { message: JSON.parse(message), headers, code }
  }

  test("one message goes out, and the terminal event closes the connection", async () => {
    const served = serve((socket) => {
      // More than a reader takes at once, as text and as bytes.
      for (let n = 0; n < 500; n++) socket.send(JSON.stringify(delta))
      // A Buffer is sent as a binary message, so the text of these events is missing from the
      // result if only text messages are decoded.
      for (const event of responsesEvents) socket.send(Buffer.from(JSON.stringify(event)))
    })
    expect((await run(LLM.generate(request))).text).toBe("a".repeat(500) + TEXT)
    const { message, ...connection } = await served
    expect(message).toEqual({ type: "response.create", model: "m", input: [expect.anything()], store: false, extra: 1 })
    // Code 1000 is a normal closure. The server doesn't close here, so the code comes from the
    // client.
    expect(connection).toMatchObject({ headers: { authorization: "Bearer key" }, code: 1000 })
  })

  test("a reader that stops early closes the connection", async () => {
    const served = serve((socket) => socket.send(JSON.stringify(delta)))
    await run(Stream.runHead(LLM.stream(request)))
    expect((await served).code).toBe(1000)
  })

  // The first column names the socket method to call. `close` says goodbye properly and ends the
  // stream without an error, while `terminate` drops the connection, which the client sees as code
  // 1006.
  test.each([
    ["close", undefined],
    ["terminate", "WebSocket closed with code 1006"],
  ] as const)("the server's %s comes after what it sent", async (end, message) => {
    // Ending the connection in the callback of `send` makes sure that the delta was written first.
    const served = serve((socket) => socket.send(JSON.stringify(delta), () => socket[end]()))
    const { types, error } = await collect(request)
    expect([types, error?.reason.message]).toEqual(["step-start text-start text-delta", message])
    await served
  })

  // The first address reaches the server on a path it doesn't accept. The second fails on its
  // protocol alone.
  test.each([
    [`${provider.url}/elsewhere`, "Failed to open WebSocket: Unexpected server response: 400"],
    ["ftp://127.0.0.1", "Unsupported WebSocket URL protocol ftp:"],
  ])("doesn't open: %#", async (url, message) => {
    expect((await collect(requestOn(socketRoute, url))).error?.reason).toMatchObject({ _tag: "Transport", message })
  })

  test("a failure's address holds no secret", async () => {
    const { error } = await collect(requestOn(socketRoute.with({ endpoint: { query: { key: "hunter2" } } }), "ftp://a"))
    expect(error?.reason).toMatchObject({ url: "ftp://a/responses?key=%3Credacted%3E" })
  })

  // The layer looks up the WebSocket executor as an optional service, so it can be built without
  // one. Only streaming needs it, and `prepare` just describes the request.
  test("without an executor the request is prepared, and its stream fails", async () => {
    expect((await run(LLMClient.prepare(request))).metadata).toEqual({ transport: "websocket-json" })
    const failing = Effect.provide(LLM.generate(request), Layer.provide(LLMClient.layer, RequestExecutor.defaultLayer))
    await expect(Effect.runPromise(failing)).rejects.toThrow(
      "WebSocket JSON transport requires WebSocketExecutor.Service",
    )
  })
})
