/*
 * Runs the web search tool against a local server that plays both search services, and checks the
 * requests it receives as well as the results the tool gives. The server must listen, and its
 * addresses must be in the environment, before the tool's module loads, so both happen in a
 * hoisted block. After that each test scripts the server's answer and reads the recorded requests.
 * The last test goes through a whole chat with a scripted model, to see that a failed search does
 * not spill the service's key.
 */
import type { IncomingHttpHeaders, ServerResponse } from "node:http"
import { json } from "node:stream/consumers"
import { inspect } from "node:util"
import { it } from "@effect/vitest"
import * as Platform from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { Deferred, Effect, Fiber, Layer, Logger, Tracer } from "effect"
import { TestClock } from "effect/testing"
import { afterAll, afterEach, expect, onTestFinished, vi } from "vitest"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import { chat, isStep } from "../testing/chat.ts"
import * as ModelServer from "../testing/model-server.ts"
import { model } from "../testing/provider.ts"
import { toolContext, toolServices } from "../testing/tool.ts"
import * as Tool from "./tool.ts"
import { MAX_RESPONSE_SIZE } from "./webfetch.ts"
import { selectWebSearchProvider, WebSearchTool } from "./websearch.ts"

// The addresses are fixed when the tool's module loads.
const service = await vi.hoisted(async () => {
  // Imported dynamically, because hoisted code runs before the static imports of the file.
  const server = (await import("node:http")).createServer()
  // The port is known only once the server listens, and the addresses below need it.
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening))
  const url = `http://127.0.0.1:${(server.address() as { port: number }).port}`
  Object.assign(process.env, {
    ZODEZIDEZ_EXA_URL: `${url}/exa`,
    ZODEZIDEZ_PARALLEL_URL: `${url}/parallel`,
    EXA_API_KEY: "hush&hush",
  })
  return server
})
afterAll(() => service.close().closeAllConnections())
// One test sets variables that choose the other service; left in place, they would steer the tests
// after it.
afterEach(() => void vi.unstubAllEnvs())

/** Sets how the service answers, and gives the list of what it is asked. */
const script = (answer: (response: ServerResponse) => unknown) => {
  const requests: Array<{ url: string | undefined; headers: IncomingHttpHeaders; body: any }> = []
  // Takes the former script's listener away first, otherwise two of them would answer the same
  // request.
  service.removeAllListeners("request").on("request", async (request, response) => {
    // The body is read to its end before the answer, so that a request is on record by the time
    // the tool gets its result.
    requests.push({ url: request.url, headers: request.headers, body: await json(request) })
    answer(response)
  })
  return requests
}

const result = (...texts: ReadonlyArray<string>) => ({
  result: { content: texts.map((text) => ({ type: "text", text })) },
})
/**
 * Only Exa is switched on, which makes it the service of these tests unless the environment names
 * the other.
 */
const flags = Layer.succeed(RuntimeFlags.Service, { client: "cli", enableExa: true } as never)

const search = (args: object = {}, context: Partial<Tool.ToolContext> = {}) =>
  Effect.flatMap(Effect.flatMap(WebSearchTool, Tool.init), ({ execute }) =>
    execute({ query: "cats", ...args }, toolContext(context)),
  ).pipe(Effect.provide([toolServices, flags, LayerNode.compile(Platform.httpClient)]))
/**
 * Swaps error and result, so a search that unexpectedly succeeds makes the test fail.
 */
const failure = (context?: Partial<Tool.ToolContext>) =>
  Effect.map(Effect.flip(search({}, context)), ({ message }) => message)

// The first answer has an empty text before the real one, and the second an event whose data are
// not JSON; both are passed over. An answer with nothing but empty text gives a hint to the model
// instead of an empty output.
it.live.each([
  ["JSON", JSON.stringify(result("", "found"), null, 2), "found"],
  ["an event stream", `event: message\r\ndata: ping\r\ndata: ${JSON.stringify(result("found"))}\r\n\r\n`, "found"],
  ["nothing", JSON.stringify(result("")), "No search results found. Please try a different query."],
] as const)("gives the text of an answer: %s", ([, body, output]) =>
  Effect.gen(function* () {
    const requests = script((response) => response.end(body))
    // A count of 0 is not passed on: the request below asks for 8, the default.
    expect(yield* search({ numResults: 0 })).toMatchObject({
      title: "Exa Web Search: cats",
      output,
      metadata: { provider: "exa" },
    })
    const params = {
      name: "web_search_exa",
      arguments: { query: "cats", type: "auto", numResults: 8, livecrawl: "fallback" },
    }
    // The ampersand in the key must arrive as %26, or the service would take the rest of the key
    // for another parameter.
    expect(requests.map(({ url, body }) => [url, body])).toEqual([
      ["/exa?exaApiKey=hush%26hush", { jsonrpc: "2.0", id: 1, method: "tools/call", params }],
    ])
  }),
)

it.live("asks the other service in its own words", () =>
  Effect.gen(function* () {
    // The named provider wins over the flag for Exa. Stubbing works this late because both
    // variables are read at each call, unlike the Exa key.
    vi.stubEnv("ZODEZIDEZ_WEBSEARCH_PROVIDER", "parallel").stubEnv("PARALLEL_API_KEY", "token")
    const requests = script((response) => response.end(JSON.stringify(result("found"))))
    // The model's name has 120 characters, of which the request may carry 100.
    yield* search({ numResults: 3 }, { extra: { model: model("m".repeat(120)) } })
    expect(requests).toMatchObject([
      {
        url: "/parallel",
        headers: { authorization: "Bearer token", "user-agent": expect.stringMatching(/^zodezidez\//) },
      },
    ])
    // An exact comparison: the wanted number of results has no place in this service's request and
    // is dropped.
    expect(requests[0]!.body.params).toEqual({
      name: "web_search",
      arguments: { objective: "cats", search_queries: ["cats"], session_id: "ses_test", model_name: "m".repeat(100) },
    })
  }),
)

// The hashes of "a" and "b" are 0xe40c292c and 0xe70c2de5.
it.each([
  ["a", false, false, "exa"],
  ["b", false, false, "parallel"],
  ["b", true, false, "exa"],
  ["a", true, true, "parallel"],
])("session %s with the switches %s, %s searches with %s", (id, exa, parallel, expected) =>
  expect(selectWebSearchProvider(id, { exa, parallel })).toBe(expected),
)

it.live("sends nothing that the user refuses, and takes neither an error nor too much for a result", () =>
  Effect.gen(function* () {
    // A well-formed event that carries an error and no result.
    const requests = script((response) => response.end('data: {"error":{"code":1}}\n'))
    expect(yield* failure({ ask: ({ permission, patterns }) => Tool.fail(`${permission} ${patterns}`) })).toBe(
      "websearch cats",
    )
    // The refusal came before any request, so the query never left the machine.
    expect(requests).toEqual([])
    expect(yield* failure()).toContain("result")
    // One byte over the limit and no end: the tool has to stop by its own count, as the server
    // never finishes.
    script((response) => response.write(Buffer.alloc(MAX_RESPONSE_SIZE + 1)))
    expect(yield* failure()).toBe("Response too large (exceeds 5MB limit)")
  }),
)

it.effect.each([
  ["the time limit", "web_search_exa request timed out"],
  ["Stop", "Tool execution aborted"],
])("a body without end is ended by %s", ([by, message]) =>
  Effect.gen(function* () {
    const begun = yield* Deferred.make<void>()
    // The answer begins with one character and stays open, and the callback of the write reports
    // that it is under way.
    script((response) => response.write("{", () => Deferred.doneUnsafe(begun, Effect.void)))
    const stop = new AbortController()
    const call = yield* Effect.forkChild(failure({ abort: stop.signal }))
    // Without this wait the clock could move, or the abort come, before the search has sent its
    // request.
    yield* Deferred.await(begun)
    // The test clock stands still until it is moved, so the 25 seconds pass at once. The yield
    // applies to whichever effect the condition picks.
    yield* by === "Stop" ? Effect.sync(() => stop.abort()) : TestClock.adjust("25 seconds")
    expect(yield* Fiber.join(call)).toBe(message)
  }),
)

// The first item of each row is also a text that the tool's error must contain.
it.each<[string, (response: ServerResponse) => unknown]>([
  ["500", (response) => response.writeHead(500).end()],
  ["Transport", (response) => response.destroy()],
])("after a %s failure the key is not in the chat, the log or a span", async (said, answer) => {
  const requests = script(answer)
  const models = await ModelServer.start()
  onTestFinished(() => models.close())
  // The scripted model first calls the tool and then, having seen it fail, closes with a text.
  for (const step of [{ tool: "websearch", input: { query: "cats" } }, { text: "No luck." }])
    models.reply([step], { matches: isStep })
  const log: Array<unknown> = []
  const spans: Array<Tracer.NativeSpan> = []
  // Keeps each span as it is created: push returns the new length, so the index one below it is
  // the span just added.
  const tracer = Tracer.make({ span: (options) => spans[spans.push(new Tracer.NativeSpan(options)) - 1]! })

  const messages = await chat(models, { replacements: [[RuntimeFlags.node, flags]] }, ({ say, messages }) =>
    Effect.andThen(say("Search"), messages),
  ).pipe(
    Effect.provide(Logger.layer([Logger.map(Logger.formatJson, (line) => log.push(line))])),
    Effect.withTracer(tracer),
    Effect.runPromise,
  )
  // Proves that the key was really sent; otherwise its absence further down would mean nothing.
  expect(requests[0]!.url).toContain("hush")
  expect(messages.flatMap(({ parts }) => parts).filter(({ type }) => type === "tool")).toMatchObject([
    { state: { status: "error", error: expect.stringContaining(said) } },
  ])
  // The request itself must be among the spans, or the check below would pass without having
  // looked at it.
  expect(spans.map(({ attributes }) => attributes.get("url.path"))).toContain("/exa")
  // Of the exits just the failures are kept, since an error's details could carry the address
  // along with its key.
  const traced = spans.map(({ name, attributes, status }) => [
    name,
    attributes,
    "exit" in status && status.exit._tag === "Failure" && status.exit,
  ])
  // With the limits lifted nothing is shortened or folded away, so a key deep inside an error's
  // cause would still show.
  const everything = inspect([messages, log, traced], { depth: null, maxArrayLength: null, maxStringLength: null })
  expect(everything).not.toContain("hush")
})
