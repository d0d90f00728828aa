/*
 * Runs the LLM service against a scripted model server and checks the events that come out of its
 * stream. A test queues the model's answer with `models.reply`; `call` then builds a request and
 * gives its stream, and `inServer` supplies the services and the instance that both need.
 * `collect` joins the two and reads the stream to its end, while tests about stopping early
 * consume it themselves. The model server is started before and closed after each test, so
 * `models.requests` holds the requests of one test.
 */
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { waitFor } from "@zodezidez/core/testing/eventually"
import type { LLMEvent } from "@zodezidez/llm/schema/events"
import { SessionID } from "@zodezidez/schema/session-id"
import { jsonSchema, tool } from "ai"
import { Effect, Fiber, Logger, Stream, Tracer } from "effect"
import { afterEach, beforeEach, describe, expect, vi } from "vitest"
import { InstanceRef } from "../effect/instance-ref.ts"
import { ResponseStreamError } from "../provider/error.ts"
import * as Provider from "../provider/provider.ts"
import { scripted, type World } from "../testing/model.ts"
import * as ModelServer from "../testing/model-server.ts"
import { instance, userMessage } from "../testing/session.ts"
import * as LLM from "./llm.ts"

let models: ModelServer.ModelServer
beforeEach(async () => {
  models = await ModelServer.start()
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await models.close()
})

const sessionID = SessionID.make("ses_1")
const agent = { name: "build", mode: "primary" as const, permission: [], options: {} }

/**
 * The overrides are spread last, so a test names just the fields that matter to it. The model
 * comes from the provider service, which is why the configuration in `world` has an effect on the
 * call.
 */
const call = (input: Partial<LLM.StreamInput> = {}) =>
  Effect.gen(function* () {
    const model = yield* Effect.flatMap(Provider.Service, (providers) => providers.getModel("local", "m"))
    const { stream } = yield* LLM.Service
    return stream({
      user: userMessage(sessionID),
      sessionID,
      model,
      agent,
      system: [],
      messages: [{ role: "user", content: "Hello" }],
      tools: {},
      ...input,
    })
  })

/**
 * The empty logger layer keeps the service's log output out of the test run.
 */
const inServer = <A, E>(world: World, task: Effect.Effect<A, E, LLM.Service | Provider.Service>) =>
  task.pipe(
    Effect.provide(LayerNode.compile(LayerNode.group([LLM.node, Provider.node]), scripted(models, world))),
    Effect.provideService(InstanceRef, instance()),
    Effect.provide(Logger.layer([])),
  )

/**
 * `invalid` receives the calls that can't be carried out as the model wrote them, and hands its
 * input back as output. `read` does what the test wants.
 */
const tools = (execute: (input: any, options: { readonly abortSignal?: AbortSignal }) => Promise<unknown>) => ({
  read: tool({ inputSchema: jsonSchema({ type: "object" }), execute }),
  invalid: tool({ inputSchema: jsonSchema({ type: "object" }), execute: async (input: any) => ({ output: input }) }),
})

const collect = (input?: Partial<LLM.StreamInput>, world: World = {}) =>
  inServer(world, Effect.flatMap(call(input), Stream.runCollect))

const types = (events: Iterable<LLMEvent>) => Array.from(events, ({ type }) => type)

describe("telemetry", () => {
  const spansOf = (openTelemetry: boolean) =>
    Effect.gen(function* () {
      // Spans are kept in the order in which they start, which the expected list relies on.
      const spans: Array<Tracer.Span> = []
      const tracer = Tracer.make({
        span: (options) => {
          spans.push(new Tracer.NativeSpan(options))
          return spans.at(-1)!
        },
      })
      // One call whose tool will fail, so that the tool's span ends in failure while that of the
      // whole answer succeeds.
      models.reply([{ tool: "read", input: {}, id: "c" }])
      // The header's value is a marker that must not turn up among the attributes.
      const world = { config: { experimental: { openTelemetry } }, model: { headers: { "x-api-key": "hunter2" } } }
      yield* Effect.withTracer(collect({ tools: tools(() => Promise.reject(new Error("gone"))) }, world), tracer)
      return spans.filter(({ name }) => name.startsWith("ai."))
    })

  it.live("puts the SDK's spans below the server's, with the session and without keys", () =>
    Effect.gen(function* () {
      const spans = yield* spansOf(true)
      // The lists must be equally long, so this also rules out further spans of the SDK.
      expect(spans).toMatchObject([
        { name: "ai.streamText", parent: { value: { name: "LLM.run" } }, status: { exit: { _tag: "Success" } } },
        { name: "ai.streamText.doStream", parent: { value: { name: "ai.streamText" } }, status: { _tag: "Ended" } },
        { name: "ai.toolCall", parent: { value: { name: "ai.streamText" } }, status: { exit: { _tag: "Failure" } } },
      ])
      for (const { attributes } of spans) {
        expect(attributes.get("session.id")).toBe(sessionID)
        expect([...attributes.values()]).not.toContain("hunter2")
      }
    }),
  )

  it.live("records no call unless the configuration asks for it", () =>
    Effect.map(spansOf(false), (spans) => expect(spans).toEqual([])),
  )
})

it.live("streams an answer with a tool call, its result, and then the end of the step", () =>
  Effect.gen(function* () {
    models.reply([{ text: "Let me see." }, { tool: "read", input: { path: "a" }, id: "c" }])
    const events = yield* collect({ tools: tools(async ({ path }) => ({ output: path })) })
    // Deltas are left out, since their number depends on how the answer is cut up. The text ends
    // only after the tool's input has started, and there is a single step: the stream does not ask
    // the model again after the tool's result.
    expect(types(events).filter((type) => !type.endsWith("delta"))).toEqual([
      "step-start",
      "text-start",
      "tool-input-start",
      "text-end",
      "tool-input-end",
      "tool-call",
      "tool-result",
      "step-finish",
      "finish",
    ])
    expect(events.find(({ type }) => type === "tool-result")).toMatchObject({
      id: "c",
      result: { value: { output: "a" } },
    })
    const [{ body }] = models.requests as [ModelServer.ModelRequest]
    // `invalid` was passed along with the tools, but the model is not told of it.
    expect(body.tools.map((each: any) => each.function.name)).toEqual(["read"])
  }),
)

it.live.each([
  { finish: "length", reason: /^Your answer reached the output limit of \d+ tokens in the middle of this call/ },
  { finish: "tool_calls", reason: /^The input is no JSON\. Unterminated string/ },
])("tells the model why a call is not whole, and does not quote it: $finish", ({ finish, reason }) =>
  Effect.gen(function* () {
    // `length` breaks off the JSON of the input. With the finish reason "length" the output limit
    // is named as the cause; with "tool_calls" nothing hints at a limit, so the parser's message
    // is given instead.
    models.reply([{ tool: "read", input: { path: "persimmon" }, length: 12 }, { finish }])
    const events = yield* collect({ tools: tools(async () => ({ output: "" })) })
    const call = events.find(({ type }) => type === "tool-call")
    expect(call).toMatchObject({ name: "invalid", input: { tool: "read", error: expect.stringMatching(reason) } })
    expect(JSON.stringify(call)).not.toContain("persi")
  }),
)

describe("a call that can't be understood", () => {
  // The first two calls can be repaired: "Read" differs from a known tool in case alone, and the
  // second input is JSON within a JSON string, which is unpacked to `{ path: "a" }`. For "Write"
  // there is nothing to match, so it goes to `invalid` with the name the model used.
  it.live.each([
    { called: "Read", because: "another case is meant", expected: { name: "read", input: {} } },
    {
      called: "read",
      input: JSON.stringify({ path: "a" }),
      because: "its object is a text",
      expected: { name: "read", input: { path: "a" } },
    },
    {
      called: "Write",
      because: "there is no such tool",
      expected: { name: "invalid", input: { tool: "Write", error: expect.any(String) } },
    },
  ])("becomes $expected.name when $because", ({ called, input = {}, expected }) =>
    Effect.gen(function* () {
      models.reply([{ tool: called, input }])
      const events = yield* collect({ tools: tools(async () => ({ output: "" })) })
      expect(events.find(({ type }) => type === "tool-call")).toMatchObject(expected)
      // Repaired or not, the call gets a result, so none is left unanswered.
      expect(types(events)).toContain("tool-result")
    }),
  )
})

// The call itself is whole, so the odd finish reason neither keeps the tool from running nor shows
// in the step's end, which reports "tool-calls" in all three cases.
it.live.each(["length", "", "odd"])("runs the tools of an answer that ended with '%s'", (finish) =>
  Effect.gen(function* () {
    models.reply([{ tool: "read", input: {} }, { finish }])
    const events = yield* collect({ tools: tools(async () => ({ output: "" })) })
    expect(types(events)).toContain("tool-result")
    expect(events.find(({ type }) => type === "step-finish")).toMatchObject({ reason: "tool-calls" })
  }),
)

it.live("starts a tool only when its call has been dealt with, and stops it when the stream is closed", () =>
  Effect.gen(function* () {
    models.reply([{ tool: "read", input: {} }])
    const log: Array<string> = []
    const stopped = Promise.withResolvers<void>()
    // The tool stays busy until its signal is aborted, so it can't end by itself and hide a
    // missing abort.
    const read = tools(async (_, { abortSignal }) => {
      log.push("started")
      abortSignal?.addEventListener("abort", () => stopped.resolve())
      await stopped.promise
    })
    // Runs in a fiber of its own because the stream stays open as long as the tool does. Handling
    // the call takes 50 milliseconds on purpose: a tool that started at once would log "started"
    // before "dealt with".
    const reading = yield* inServer(
      {},
      Effect.flatMap(call({ tools: read }), (stream) =>
        Stream.runForEach(stream, ({ type }) =>
          type === "tool-call"
            ? Effect.delay(
                Effect.sync(() => log.push("dealt with")),
                50,
              )
            : Effect.void,
        ),
      ),
    ).pipe(Effect.forkChild)
    yield* waitFor(() => expect(log).toEqual(["dealt with", "started"]))
    yield* Fiber.interrupt(reading)
    // Passes once the interruption has reached the tool as an abort; otherwise the test would hang
    // here until its time is up.
    yield* Effect.promise(() => stopped.promise)
  }),
)

it.live("cancels the request when nobody reads on", () =>
  Effect.gen(function* () {
    // The answer never ends, so the request can finish only by being cancelled.
    models.reply([{ text: "Hi" }, { pause: Number.POSITIVE_INFINITY }])
    // Stops reading at the first piece of text, without any error or interruption.
    const stream = Effect.flatMap(call(), (stream) =>
      Stream.runForEachWhile(stream, ({ type }) => Effect.succeed(type !== "text-delta")),
    )
    yield* inServer({}, stream)
    // The server notices the closed connection a little later, hence the waiting.
    yield* waitFor(() => expect(models.requests[0]?.isAborted).toBe(true))
  }),
)

it.live("fails with what went wrong on the way, not with the SDK's wrapping of it", () =>
  Effect.gen(function* () {
    models.reply([{ text: "Hi" }, { pause: Number.POSITIVE_INFINITY }])
    // After "Hi" nothing more arrives, so the limit of 50 milliseconds between chunks runs out.
    // `flip` turns the failure into the value to check, and would fail the test if the stream
    // ended well.
    const failure = yield* Effect.flip(collect({}, { options: { chunkTimeout: 50 } }))
    expect(failure).toBeInstanceOf(ResponseStreamError)
  }),
)
