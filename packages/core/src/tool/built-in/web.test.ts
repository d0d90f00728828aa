/*
 * Runs the webfetch and websearch tools against one local HTTP server, which plays both the
 * fetched site and the two search services. The hoisted block starts it and puts its address into
 * the environment before the tools' modules load. Each test then installs its own answer with
 * `serve`, calls a tool through `project()` and compares the text that comes back, and in places
 * the approvals asked for or the request received. The server and its single listener are shared,
 * so these tests must run one after another.
 */
import type { IncomingMessage, ServerResponse } from "node:http"
import { json } from "node:stream/consumers"
import { inspect } from "node:util"
import { it } from "@effect/vitest"
import { Effect, Tracer } from "effect"
import { afterAll, afterEach, expect, vi } from "vitest"
import { project, rule, sessionID } from "../../testing/tools.ts"

// The addresses of the search services are read when the modules load.
const { server, url } = await vi.hoisted(async () => {
  // Hoisted code runs ahead of the static imports, so `node:http` has to be imported dynamically
  // here.
  const server = (await import("node:http")).createServer()
  // Port 0 lets the system pick a free port, which is read back from `address()` once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve))
  const url = `http://127.0.0.1:${(server.address() as { port: number }).port}`
  Object.assign(process.env, { ZODEZIDEZ_EXA_URL: `${url}/exa`, ZODEZIDEZ_PARALLEL_URL: `${url}/parallel` })
  return { server, url }
})
// `close` alone waits for open connections, and the silent test may leave one behind, so they are
// ended as well.
afterAll(() => void server.close().closeAllConnections())
afterEach(() => void vi.unstubAllEnvs())

/**
 * Removes the former listener first; otherwise two would answer the same request. The response
 * comes first in the arguments because most listeners here need nothing else.
 */
const serve = (listener: (response: ServerResponse, request: IncomingMessage) => unknown) =>
  server.removeAllListeners("request").on("request", (request, response) => listener(response, request))

const page = "<h1>Title</h1><script>run()</script>"
const refused = `Unable to fetch ${url}`

// The same page shows conversion and refusal: HTML loses its script in Markdown and text, while
// SVG and an untyped answer come back unchanged. The last case has an accepted type but is one
// byte over 5 MiB, so its size is what gets it refused.
it.live.each([
  { type: "text/html; charset=utf-8", input: {}, says: "# Title" },
  { type: "text/html", input: { format: "text" }, says: "Title" },
  { type: "text/html", input: { format: "html" }, says: page },
  { type: "image/svg+xml", input: {}, says: page },
  { type: "", input: {}, says: page },
  { type: "image/png", input: {}, says: refused },
  { type: "application/pdf", input: {}, says: refused },
  { type: "text/plain", input: {}, body: "x".repeat(5 * 1024 * 1024 + 1), says: refused },
])("webfetch reads texts only: $type $input", ({ type, input, body = page, says }) =>
  Effect.gen(function* () {
    serve((response, { headers }) => {
      // Any other user agent meets a 403 challenge, so a case that expects text passes only if the
      // tool ends up sending this one.
      if (headers["user-agent"] !== "zodezidez") return response.writeHead(403, { "cf-mitigated": "challenge" }).end()
      return response.writeHead(200, type ? { "content-type": type } : {}).end(body)
    })
    const { call, requested } = yield* project()
    expect(yield* call("webfetch", { url, ...input })).toBe(says)
    // Holds for the refused cases too: the type and size are known only after the request, which
    // needs approval first.
    expect(requested()).toEqual([`webfetch ${url}`])
  }),
)

it.live("webfetch gives up on a silent site, and asks for no other scheme", () =>
  Effect.gen(function* () {
    serve(() => {})
    const { call, asked } = yield* project()
    // The listener never answers, so the timeout of 0.05 seconds is what ends this call.
    expect(yield* call("webfetch", { url, timeout: 0.05 })).toBe(refused)
    expect(yield* call("webfetch", { url: "file:///etc/hosts" })).toBe("Unable to fetch file:///etc/hosts")
    // The array must match in length, so the single entry also proves that the file address was
    // turned down before any approval was asked. The format was not given and comes from the
    // schema's default.
    expect(asked).toMatchObject([{ metadata: { url, format: "markdown", timeout: 0.05 } }])
  }),
)

const answer = (...texts: Array<string>) =>
  JSON.stringify({ result: { content: texts.map((text) => ({ type: "text", text })) } })

// In the first case the named provider wins although Parallel is enabled, and "&" in the key must
// arrive as "%26". In the second both providers are enabled, none is named, and Parallel is
// expected with its key in the header.
it.live.each([
  {
    environment: { ZODEZIDEZ_WEBSEARCH_PROVIDER: "exa", ZODEZIDEZ_ENABLE_PARALLEL: "1", EXA_API_KEY: "hush&" },
    sent: ["/exa?exaApiKey=hush%26", undefined, { query: "q", type: "auto", numResults: 8, livecrawl: "fallback" }],
  },
  {
    environment: { ZODEZIDEZ_EXPERIMENTAL: "true", ZODEZIDEZ_ENABLE_PARALLEL: "1", PARALLEL_API_KEY: "hush" },
    sent: ["/parallel", "Bearer hush", { objective: "q", search_queries: ["q"], session_id: sessionID }],
  },
])("websearch sends its key to $sent.0 and nowhere else", ({ environment, sent }) =>
  Effect.gen(function* () {
    // Must come before `project()`, since the search settings are read from the environment when
    // the services are built.
    for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value)
    const { call } = yield* project()
    const spans: Array<Tracer.Span> = []
    // `push` returns the new length, so the index less one is the span just stored: it is recorded
    // and returned in one expression.
    const tracer = Tracer.make({ span: (options) => spans[spans.push(new Tracer.NativeSpan(options)) - 1]! })
    // The cases cover an event stream whose empty first text is skipped, a reply without texts, an
    // error sent with status 200, a body that its JSON wrapping carries past 256 KiB, and a
    // failing status whose body looks good.
    for (const [status, body, says] of [
      [200, `event: message\ndata: ${answer("", "found")}\n`, "found"],
      [200, answer(), "No search results found. Please try a different query."],
      [200, '{"error":{}}', "Unable to search the web for q"],
      [200, answer("x".repeat(256 * 1024)), "Unable to search the web for q"],
      [500, answer("found"), "Unable to search the web for q"],
    ] as const) {
      let seen: unknown
      serve(async (response, request) => {
        seen = [request.url, request.headers.authorization, ((await json(request)) as any).params.arguments]
        response.writeHead(status).end(body)
      })
      expect(yield* Effect.withTracer(call("websearch", { query: "q" }), tracer)).toBe(says)
      expect(seen).toEqual(sent)
    }
    // Of a span, its attributes and its failure are exported.
    const exported = spans.map(({ attributes, status }) => [
      attributes,
      "exit" in status && status.exit._tag === "Failure" && status.exit,
    ])
    const traced = inspect(exported, { depth: null, maxArrayLength: null })
    // Shows that the spans did record the request; without it, the absence of the key below would
    // prove nothing.
    expect(traced).toContain(url)
    expect(traced).not.toContain("hush")
  }),
)

it.live("neither reaches the web against the rules", () =>
  Effect.gen(function* () {
    // The server would answer both calls, so the failures below come from the deny rule.
    serve((response) => response.end(answer("found")))
    const { call } = yield* project({}, { rules: [rule("deny")] })
    expect(yield* call("webfetch", { url })).toBe(refused)
    expect(yield* call("websearch", { query: "q" })).toBe("Unable to search the web for q")
  }),
)
