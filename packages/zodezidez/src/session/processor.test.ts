/*
 * Drives the session processor through whole answers and compares three things: the outcome it
 * returns, what the database holds afterwards, and the events that clients heard meanwhile. Most
 * tests queue replies on a local model server, run one answer and look at the result; a few
 * replace the model stream or the snapshots to reach states that a server can't produce. Replies
 * have to be queued before the answer starts, since each request takes the next one. Tests that
 * interrupt first wait for an event or a call that proves how far the answer has got.
 */
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { waitFor } from "@zodezidez/core/testing/eventually"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { jsonSchema, type ToolSet, tool } from "ai"
import { Effect, Fiber, Layer, Logger, Stream } from "effect"
import { afterEach, beforeEach, describe, expect, vi } from "vitest"
import { type Frame, GlobalBus } from "../bus/global.ts"
import * as Permission from "../permission/index.ts"
import * as Provider from "../provider/provider.ts"
import * as Snapshot from "../snapshot/index.ts"
import { scripted, type World } from "../testing/model.ts"
import * as ModelServer from "../testing/model-server.ts"
import { assistantMessage, hurried, partOf, userMessage, withDatabase } from "../testing/session.ts"
import * as LLM from "./llm.ts"
import * as SessionProcessor from "./processor.ts"
import * as Session from "./session.ts"

/**
 * Both are made anew for each test, so queued replies, recorded requests and events don't leak
 * into the next one.
 */
let models: ModelServer.ModelServer
let frames: Array<Frame>
/**
 * One function for both registering and removing. It reads the variable at each event, so it fills
 * the current array after a reset.
 */
const listen = (frame: Frame) => void frames.push(frame)
beforeEach(async () => {
  models = await ModelServer.start()
  frames = []
  GlobalBus.on("event", listen)
})
afterEach(async () => {
  GlobalBus.off("event", listen)
  await models.close()
})

/** What clients heard of one type of event. */
const heard = (type: string): Array<any> =>
  frames.flatMap(({ payload }: any) => (payload.type === type ? [payload.properties] : []))
/**
 * The order of states that a client saw. A "retry" in it tells a failed attempt apart from a
 * single slow one.
 */
const statuses = () => heard("session.status").map(({ status }) => status.type)

interface Options extends World {
  readonly input?: Partial<LLM.StreamInput>
  readonly message?: Partial<SessionV1.Assistant>
  readonly snapshots?: Partial<Snapshot.Interface>
  /** Stands in for the scripted model. */
  readonly stream?: LLM.Interface["stream"]
  /** Messages that are there already, oldest first. */
  readonly history?: (
    user: SessionV1.User,
  ) => ReadonlyArray<readonly [SessionV1.Info, ...ReadonlyArray<SessionV1.Part>]>
  /**
   * Called before processing begins, so that a tool's code can hold the handle by the time the
   * model calls it.
   */
  readonly onCreated?: (processor: SessionProcessor.Handle) => void
  /**
   * The snapshot taken at the end of the step before, with its time.
   */
  readonly closing?: SessionProcessor.CreateInput["closing"]
  /** Runs beside the processor. */
  readonly meanwhile?: (
    running: Fiber.Fiber<unknown>,
  ) => Effect.Effect<unknown, unknown, Permission.Service | Session.Service>
}

const agent = { name: "build", mode: "primary" as const, permission: [], options: {} }

/** Answers one user message, and gives the outcome beside what is stored then. */
const answer = (options: Options = {}) =>
  Effect.gen(function* () {
    const sessions = yield* Session.Service
    const { id: sessionID } = yield* sessions.create()
    const user = yield* sessions.updateMessage(userMessage(sessionID))
    // Earlier messages are stored after the user's message and before the new answer, which
    // therefore stays the newest of the session.
    for (const [info, ...parts] of options.history?.(user) ?? []) {
      yield* sessions.updateMessage(info)
      yield* Effect.forEach(parts, sessions.updatePart)
    }
    const message = yield* sessions.updateMessage(assistantMessage(user, options.message))
    const model = yield* Effect.flatMap(Provider.Service, (providers) => providers.getModel("local", "m"))
    const processors = yield* SessionProcessor.Service
    const processor = yield* processors.create({
      assistantMessage: message,
      sessionID,
      model,
      closing: options.closing,
    })
    options.onCreated?.(processor)
    // Runs in a fiber of its own, so that the code beside it can watch or interrupt it.
    const running = yield* Effect.forkChild(
      processor.process({
        user,
        sessionID,
        model,
        agent,
        system: [],
        messages: [{ role: "user", content: "Hello" }],
        tools: {},
        ...options.input,
      }),
    )
    // Has to finish before the answer is awaited; a failure here fails the test even if the answer
    // would have gone well.
    yield* options.meanwhile?.(running) ?? Effect.void
    // Awaiting gives the exit as a value. Joining would pass an interruption on to the test, and
    // nothing stored could be examined then.
    const exit = yield* Fiber.await(running)
    // A limit of one is meant to give the latest message, which is the answer.
    const [stored] = (yield* sessions.messages({ sessionID, limit: 1 })) as [SessionV1.WithParts]
    // Each exit that isn't a success is reported as "interrupted", a defect too, so tests of an
    // interruption also look at the stored error.
    return {
      outcome: exit._tag === "Success" ? exit.value : "interrupted",
      info: stored.info as SessionV1.Assistant,
      parts: stored.parts,
    }
  }).pipe(
    Effect.provide(
      withDatabase(LayerNode.group([SessionProcessor.node, Session.node, Provider.node, Permission.node]), [
        ...scripted(models, options),
        [Snapshot.node, Layer.mock(Snapshot.Service, { track: () => Effect.undefined, ...options.snapshots })],
        ...(options.stream ? [[LLM.node, Layer.mock(LLM.Service, { stream: options.stream })] as const] : []),
      ]),
    ),
    hurried,
    Effect.provide(Logger.layer([])),
  )

type Execute = (input: any, options: { readonly toolCallId: string; readonly abortSignal?: AbortSignal }) => unknown

/**
 * Offers a single tool that takes any object as input. Tests supply just its behaviour.
 */
const run = (execute: Execute): ToolSet => ({
  run: tool({
    inputSchema: jsonSchema({ type: "object" }),
    // The async wrapper lets a test pass a function that returns a plain value, and turns a thrown
    // error into a rejection.
    execute: async (input, options) => execute(input, options),
  }),
})

it.live.each([
  { age: -60_000, snapshot: "closing" },
  { age: 60_000, snapshot: "new" },
])(
  "a step opens with the closing snapshot of the one before only while that is fresh: $snapshot",
  ({ age, snapshot }) =>
    Effect.gen(function* () {
      models.reply([{ text: "Hello" }])
      // A negative age sets the time a minute ahead, so the snapshot can't grow stale on a slow
      // machine. The other row makes it a minute old, and the step takes a new one.
      const closing = { snapshot: "closing", time: Date.now() - age }
      const { parts } = yield* answer({ closing, snapshots: { track: () => Effect.succeed("new") } })
      expect(parts[0]).toMatchObject({ type: "step-start", snapshot })
    }),
)

it.live("stores what a model thinks, says and does", () =>
  Effect.gen(function* () {
    models.reply([
      { reasoning: "I " },
      { reasoning: "run." },
      { text: "Let me " },
      { text: "run." },
      { tool: "run", input: { a: 1 } },
    ])
    // Handed out in turn: the first snapshot opens the step, the second closes it.
    const changed = ["before", "after"]
    let processor: SessionProcessor.Handle
    const write = async () => {
      // The id is the one that the first scripted call gets, as the stored part below confirms.
      // The announcement must be complete before the write, and the report follows it.
      const { willWrite, wrote } = processor.changesOf("call_0")
      await Effect.runPromise(willWrite("/repo/a"))
      wrote("/repo/a")
      return { title: "Ran", output: "done", metadata: { code: 0 } }
    }
    const { outcome, info, parts } = yield* answer({
      model: { cost: { input: 1, output: 10 } },
      hooks: {
        "experimental.text.complete": (_, output) => {
          // Changes the finished text only. The reasoning keeps its words, and so do the deltas
          // that had already gone out.
          output.text += "!"
        },
      },
      input: { tools: run(write) },
      onCreated: (created) => {
        processor = created
      },
      snapshots: {
        track: () => Effect.sync(() => changed.shift()),
        // The snapshots differ in two files, but the tool reported one. The stored patch must name
        // that one alone, or a revert would undo the user's own change as well.
        patch: (hash) => Effect.succeed({ hash, files: ["/repo/a", "/repo/of-the-user"] }),
      },
    })
    const time = { start: expect.any(Number), end: expect.any(Number) }
    expect(outcome).toBe("continue")
    // Fields may be left out of the comparison, but the number and the order of the parts must
    // match exactly.
    expect(parts).toMatchObject([
      { type: "step-start", snapshot: "before" },
      { type: "reasoning", text: "I run.", time },
      { type: "text", text: "Let me run.!", time },
      {
        type: "tool",
        tool: "run",
        callID: "call_0",
        state: { status: "completed", input: { a: 1 }, title: "Ran", output: "done", metadata: { code: 0 }, time },
      },
      { type: "step-finish", reason: "tool-calls", snapshot: "after", cost: 0.00006, tokens: { input: 10, output: 5 } },
      { type: "patch", hash: "before", files: ["/repo/a"] },
    ])
    expect(info).toMatchObject({
      finish: "tool-calls",
      cost: 0.00006,
      tokens: { input: 10 },
      time: { completed: expect.any(Number) },
    })
    // The pieces arrive as the model sent them, without the mark that the hook added at the end.
    expect(heard("message.part.delta").map(({ delta }) => delta)).toEqual(["I ", "run.", "Let me ", "run."])
  }),
)

it.live("a step has no closing snapshot when the disk was full before its command, so a revert knows of the gap", () =>
  Effect.gen(function* () {
    models.reply([{ tool: "run", input: {} }])
    // The step opens with "first"; the undefined answers the command's own request for a snapshot,
    // as if there were no room for it.
    const snapshots = ["first", undefined]
    let processor: SessionProcessor.Handle | undefined
    const command: Execute = (_, { toolCallId }) =>
      Effect.runPromise(processor!.changesOf(toolCallId).running(() => Effect.succeed("done")))
    const { parts } = yield* answer({
      snapshots: { track: () => Effect.sync(() => (snapshots.length > 0 ? snapshots.shift() : "room again")) },
      input: { tools: run(command) },
      onCreated: (created) => {
        processor = created
      },
    })
    const end = parts.find((part) => part.type === "step-finish")
    expect(end).toBeDefined()
    // A snapshot could be had again by now. Storing it would hide that the state before the
    // command is unknown.
    expect(end).not.toHaveProperty("snapshot")
  }),
)

/**
 * Overrides the usage that the server reports. The 10 output tokens count towards the bound too:
 * 16,000 becomes 16,010.
 */
const used = (prompt_tokens: number) => ({ usage: { prompt_tokens, completion_tokens: 10 } })
/** Is full after 16,000 tokens. */
const small = { limit: { context: 32_000, output: 32_000 } }

/**
 * Leaves reasoning out, so it shows just the words of the answer.
 */
const texts = (parts: ReadonlyArray<SessionV1.Part>) =>
  parts.flatMap((part) => (part.type === "text" ? [part.text] : []))

describe("a call that fails", () => {
  it.live.each([
    {
      how: "is refused for now",
      // The server names its own delay of 7 seconds, which takes the place of the 2 seconds
      // expected in the other rows.
      fail: () => models.refuse({ status: 429, headers: { "retry-after": "7" }, body: { error: { message: "Slow" } } }),
      message: "Slow",
      wait: 7000,
    },
    { how: "is cut off", fail: () => models.reply([{ text: "Hel" }, { cut: true }]), message: /./, wait: 2000 },
    {
      how: "stalls",
      // The stream stays open and silent after the tool call, so only the chunk timeout of one
      // second, set below, can end it.
      fail: () => models.reply([{ text: "Hel" }, { tool: "run", input: {} }, { pause: Number.POSITIVE_INFINITY }]),
      message: "SSE read timed out",
      wait: 2000,
    },
    {
      how: "reports a failure in unknown words",
      fail: () => models.reply([{ text: "Hel" }, { error: { message: "Stopped" } }]),
      message: "Stopped",
      wait: 2000,
    },
    {
      how: "ends without a word",
      // The status claims success, yet the body holds no event. The missing finish reason is what
      // gives the failure away.
      fail: () => models.refuse({ status: 200, body: "<html>" }),
      message: "Response stream ended without a finish reason.",
      wait: 2000,
    },
  ])("because it $how is made again, and leaves nothing behind", ({ fail, message, wait }) =>
    Effect.gen(function* () {
      const start = Date.now()
      // Queues the failure first and the good answer second, so the second request is the one that
      // succeeds.
      fail()
      models.reply([{ text: "Hello" }])
      const ran = vi.fn()
      const { outcome, info, parts } = yield* answer({ options: { chunkTimeout: 1000 }, input: { tools: run(ran) } })
      expect(outcome).toBe("continue")
      expect(info.error).toBeUndefined()
      // Exactly these parts: neither the half text nor the tool call of the failed attempt may
      // remain.
      expect(parts.map(({ type }) => type)).toEqual(["step-start", "text", "step-finish"])
      expect(texts(parts)).toEqual(["Hello"])
      // In the row that stalls a call had arrived already, but its stream never completed, so its
      // tool must not have run.
      expect(ran).not.toHaveBeenCalled()
      expect(statuses()).toEqual(["busy", "retry", "busy"])
      const { status } = heard("session.status")[1]
      expect(status).toMatchObject({ attempt: 1, message: expect.stringMatching(message) })
      // The announced time lies one wait after the failure, and the failure lies between the start
      // and now. For a wait of 7,000 that allows from start + 7,000 to now + 7,000.
      expect(status.next - start).toBeGreaterThanOrEqual(wait)
      expect(status.next).toBeLessThanOrEqual(Date.now() + wait)
    }),
  )

  it.live("in mid-answer keeps the half until another attempt has words", () =>
    Effect.gen(function* () {
      const half: ReadonlyArray<ModelServer.Step> = [{ reasoning: "Hm" }, { text: "Hel" }, { cut: true }]
      const isHalf = (parts: ReadonlyArray<SessionV1.Part>) =>
        expect(parts).toMatchObject([{ type: "step-start" }, { text: "Hm" }, { text: "Hel" }])
      models.reply(half)
      // Holds the second attempt back before its first word, which opens a window for looking at
      // the store.
      const gate = Promise.withResolvers<void>()
      models.reply([{ until: gate.promise }, { text: "Hello" }])
      const { parts } = yield* answer({
        meanwhile: () =>
          Effect.gen(function* () {
            // The second request proves that the first attempt has failed and the next is under
            // way.
            yield* waitFor(() => expect(models.requests).toHaveLength(2))
            const { messageID } = heard("message.part.delta")[0]
            const sessions = yield* Session.Service
            const [session] = yield* sessions.list()
            const stored = yield* sessions.messages({ sessionID: session!.id })
            // Reads the answer by the id its deltas carried, as the session holds the user's
            // message as well.
            isHalf(stored.find(({ info }) => info.id === messageID)!.parts)
            // Without this the second attempt would wait for good and the answer never end.
            gate.resolve()
          }),
      })
      expect(texts(parts)).toEqual(["Hello"])

      models.reply(half)
      // The next attempt fails for good before it has any words, so there is nothing to replace
      // the half with, and it stays beside the error.
      models.refuse({ status: 401 })
      const { info, parts: left } = yield* answer()
      expect(info.error?.name).toBe("APIError")
      isHalf(left)
    }),
  )

  it.live("for good ends the message with the error", () =>
    Effect.gen(function* () {
      models.refuse({ status: 401, body: { error: { message: "Who are you?" } } })
      const { outcome, info } = yield* answer()
      const error = { name: "APIError", data: { message: "Who are you?", statusCode: 401, isRetryable: false } }
      expect(outcome).toBe("stop")
      expect(info).toMatchObject({ error, time: { completed: expect.any(Number) } })
      expect(heard("session.error")).toMatchObject([{ error }])
      // No "retry" between the two: a refused login isn't tried again, and the session goes idle
      // at once.
      expect(statuses()).toEqual(["busy", "idle"])
    }),
  )

  it.live.each<readonly [how: string, fail: () => void, message: string]>([
    [
      "an error in place of the stream",
      () => models.refuse({ status: 200, body: { error: { message: "No such model" } } }),
      "No such model",
    ],
    ["a plain text as the error", () => models.reply([{ error: "Stopped" }]), "Stopped"],
    [
      "a final one within it",
      () => models.reply([{ text: "Hel" }, { error: { message: "No credit", code: 402 } }]),
      "No credit",
    ],
  ])("with status 200 and %s ends in words", ([, fail, message]) =>
    Effect.gen(function* () {
      fail()
      const { outcome, info } = yield* answer()
      expect([outcome, info.error?.data]).toEqual(["stop", expect.objectContaining({ message })])
      // One request shows that none of these was taken for a passing failure.
      expect(models.requests).toHaveLength(1)
    }),
  )

  // Another attempt could call the tool a second time and repeat its effects. The outcome
  // "continue" lets the next step build on the stored result instead.
  it.live("after a tool has run is not made again: the next step goes on from the result", () =>
    Effect.gen(function* () {
      const ran = vi.fn(() => ({ title: "", output: "done", metadata: {} }))
      const call = { type: "tool-call" as const, id: "call" as never, name: "run", input: {} }
      const { outcome, info, parts } = yield* answer({
        input: { tools: run(ran) },
        // Replaces the model so that the break comes at an exact point: after the tool's result
        // and before any finish. The stream runs the tool itself, as nothing else here would.
        stream: ({ tools }) =>
          Stream.make(call).pipe(
            Stream.concat(
              Stream.fromEffect(
                Effect.promise(async () => ({
                  type: "tool-result" as const,
                  id: call.id,
                  name: "run",
                  result: {
                    type: "json" as const,
                    value: await tools.run!.execute!({}, { toolCallId: "call", messages: [] }),
                  },
                })),
              ),
            ),
            Stream.concat(Stream.fail(new Error("socket hang up"))),
          ),
      })
      expect(ran).toHaveBeenCalledTimes(1)
      expect(outcome).toBe("continue")
      expect(info).not.toHaveProperty("error")
      // The stream broke off before a finish reason, and the message must not claim one.
      expect(info).not.toHaveProperty("finish")
      expect(parts).toMatchObject([{ type: "tool", state: { status: "completed", output: "done" } }])
      // The retry is announced, but no second "busy" follows, since this message makes no further
      // attempt.
      expect(statuses()).toEqual(["busy", "retry"])
    }),
  )
})

describe("stopped by the user", () => {
  // The name matters beyond the display: toModelMessages sends a broken-off answer to the model
  // only if it carries this error and has more than thoughts in it.
  const aborted = { name: "MessageAbortedError", data: { message: "Aborted" } }

  it.live("in the middle of a text, the answer keeps what has arrived", () =>
    Effect.gen(function* () {
      models.reply([{ text: "Hel" }, { text: "lo" }, { pause: Number.POSITIVE_INFINITY }])
      const { info, parts } = yield* answer({
        meanwhile: (running) =>
          Effect.andThen(
            waitFor(() => expect(heard("message.part.delta")).toHaveLength(2)),
            Fiber.interrupt(running),
          ),
      })
      expect(info).toMatchObject({ error: aborted, time: { completed: expect.any(Number) } })
      expect(texts(parts)).toEqual(["Hello"])
      // Has to wait, because the server notices the closed connection only some time after the
      // fiber has ended.
      yield* waitFor(() => expect(models.requests[0]?.isAborted).toBe(true))
    }),
  )

  it.live("while a tool runs, the tool is told to stop and its call is closed", () =>
    Effect.gen(function* () {
      models.reply([{ tool: "run", input: { a: 1 } }])
      const stopped = vi.fn()
      const started = vi.fn()
      const endless: Execute = (_, { abortSignal }) => {
        started()
        abortSignal?.addEventListener("abort", stopped)
        // Never settles, even when told to stop. The processor has to close the call without the
        // tool's help.
        return new Promise(() => {})
      }
      const { info, parts } = yield* answer({
        input: { tools: run(endless) },
        meanwhile: (running) =>
          Effect.andThen(
            waitFor(() => expect(started).toHaveBeenCalled()),
            Fiber.interrupt(running),
          ),
      })
      expect(stopped).toHaveBeenCalled()
      expect(info).toMatchObject({ error: aborted })
      // The input survives, so the call can still be sent to a model. With no output beside the
      // interrupted flag, toModelMessages passes on the error text.
      const state = {
        status: "error",
        input: { a: 1 },
        error: "Tool execution aborted",
        metadata: { interrupted: true },
      }
      expect(parts.at(-1)).toMatchObject({ type: "tool", state })
    }),
  )

  it.live("while a tool waits for its snapshot, the tool does nothing any more, and nothing is written", () =>
    Effect.gen(function* () {
      models.reply([{ tool: "run", input: {} }])
      // A snapshot that finishes only when the test says so, which puts the interruption in the
      // middle of the wait.
      const { promise: late, resolve: release } = Promise.withResolvers<string>()
      // The first tells whether the command did its work; the second, that its promise has settled
      // either way.
      const [acted, ended] = [vi.fn(), vi.fn()]
      // The step's opening snapshot is ready at once; the command's is the late one.
      const snapshots = [Promise.resolve("first"), late]
      const take = vi.fn(() => snapshots.shift() ?? late)
      let processor: SessionProcessor.Handle | undefined
      const command: Execute = (_, { toolCallId }) =>
        Effect.runPromise(processor!.changesOf(toolCallId).running(() => Effect.sync(acted))).finally(ended)
      yield* answer({
        snapshots: { track: () => Effect.promise(take) },
        input: { tools: run(command) },
        onCreated: (created) => {
          processor = created
        },
        meanwhile: (running) =>
          Effect.gen(function* () {
            // The second request is the command's, so the tool is now waiting for it.
            yield* waitFor(() => expect(take).toHaveBeenCalledTimes(2))
            yield* Fiber.interrupt(running)
            // A new array of the updates so far, which later events can't change. The comparison
            // after the release would otherwise prove nothing.
            const written = heard("message.part.updated")
            // Comes after the interruption is complete: from here on a tool that still went ahead
            // would show in the checks below.
            release("late")
            yield* waitFor(() => expect(ended).toHaveBeenCalled())
            expect(heard("message.part.updated")).toEqual(written)
          }),
      })
      expect(acted).not.toHaveBeenCalled()
    }),
  )

  // The interruption falls into the wait between two attempts, when no request is open. The half
  // text must not be dropped, as no better one will come.
  it.live("before the next attempt, the answer keeps what the last one has brought", () =>
    Effect.gen(function* () {
      models.reply([{ text: "Hel" }, { cut: true }])
      const { info, parts } = yield* answer({
        meanwhile: (running) =>
          Effect.andThen(
            waitFor(() => expect(statuses()).toEqual(["busy", "retry"])),
            Fiber.interrupt(running),
          ),
      })
      expect(info).toMatchObject({ error: aborted, time: { completed: expect.any(Number) } })
      expect(texts(parts)).toEqual(["Hel"])
    }),
  )
})

describe("a tool", () => {
  // Lets the loop go on after a refusal, where by default the answer stops.
  const goingOn = { experimental: { continue_loop_on_deny: true } }
  // A refusal that stops the loop wins over a full context, as the second row shows. Where the
  // loop goes on, 16,000 tokens reach the bound of the small model and ask for a compaction.
  it.live.each([
    { config: {}, expected: "stop" },
    { config: {}, expected: "stop", tokens: 16_000 },
    { config: goingOn, expected: "continue" },
    { config: goingOn, expected: "compact", tokens: 16_000 },
  ])("that the user refuses ends with $expected under $config after $tokens tokens", ({ config, expected, tokens }) =>
    Effect.gen(function* () {
      models.reply([{ tool: "run", input: {} }], used(tokens ?? 10))
      // Rejects when called, not before, so that no rejection is left without a handler while the
      // answer is being set up.
      const refused = () => Promise.reject(new Permission.RejectedError())
      const { outcome, info, parts } = yield* answer({ config, model: small, input: { tools: run(refused) } })
      expect(outcome).toBe(expected)
      expect(info.error).toBeUndefined()
      // Index 0 is the step's start. The refusal is kept as the call's error, not as one of the
      // message.
      expect(parts[1]).toMatchObject({ state: { status: "error", error: new Permission.RejectedError().message } })
    }),
  )

  it.live("is not run a third time with the same input before the user has agreed", () =>
    Effect.gen(function* () {
      const input = { command: "ls" }
      // Three calls in one answer with equal input, told apart by their ids alone.
      models.reply([1, 2, 3].map((id) => ({ tool: "run", input, id: `call_${id}` })))
      const ran: Array<string> = []
      const { outcome, info, parts } = yield* answer({
        input: { tools: run((_, { toolCallId }) => void ran.push(toolCallId)) },
        meanwhile: () =>
          Effect.gen(function* () {
            // The third call is held until the request is answered, so the reply must come from
            // beside the processor.
            yield* waitFor(() => expect(heard("permission.asked")).toHaveLength(1))
            const [request] = heard("permission.asked")
            expect(request).toMatchObject({
              permission: "doom_loop",
              patterns: ["run"],
              metadata: { tool: "run", input },
            })
            yield* Permission.use.reply({ requestID: request.id, reply: "reject" })
          }),
      })
      expect(ran).not.toContain("call_3")
      expect(outcome).toBe("stop")
      // The refusal ends the loop but isn't a failure of the model, whose finish reason stays as
      // it came.
      expect([info.error, info.finish]).toEqual([undefined, "tool-calls"])
      expect(parts.at(-1)).toMatchObject({ state: { status: "error", error: new Permission.RejectedError().message } })
    }),
  )

  // The picture is dropped from the attachments and counted in a note behind the output, so the
  // model learns that something is gone. The PDF passes unchanged.
  it.live("has images that no model takes left out of its result", () =>
    Effect.gen(function* () {
      models.reply([{ tool: "run", input: {} }])
      const file = (id: string, mime: string) =>
        ({ id, sessionID: "ses_1", messageID: "msg_1", type: "file", mime, url: `data:${mime};base64,AAAA` }) as const
      const attachments = [file("prt_1", "image/png"), file("prt_2", "application/pdf")]
      const { parts } = yield* answer({ input: { tools: run(() => ({ output: "Seen", attachments })) } })
      expect(parts[1]).toMatchObject({
        state: {
          output: "Seen\n\n[1 image omitted: could not be resized below the image size limit.]",
          attachments: [attachments[1]],
        },
      })
    }),
  )

  // The tool is offered and could run; the summary flag on the message alone turns the call into
  // an error that ends the answer.
  it.live("can't be called by a summary", () =>
    Effect.gen(function* () {
      models.reply([{ tool: "run", input: {} }])
      const { outcome, info } = yield* answer({ message: { summary: true }, input: { tools: run(() => "") } })
      expect(outcome).toBe("stop")
      expect(info.error?.data).toEqual({ message: "Tool call not allowed while generating summary: run" })
    }),
  )
})

describe("a full context", () => {
  const refusal = { status: 400, body: { error: { message: "prompt is too long" } } }
  /** An automatic compaction, followed by as many tokens in the first step. */
  const compacted = (input?: number) => (user: SessionV1.User) => {
    // The step takes over the summary's token counts except for the input, so the input decides
    // whether the context was still full.
    const summary = assistantMessage(user, { summary: true, finish: "stop" })
    const step = assistantMessage(user, { finish: "stop", tokens: { ...summary.tokens, input: input ?? 0 } })
    const request = partOf(user, { type: "compaction", auto: true })
    // Without a number there is no step after the summary, which is the state right after a
    // compaction.
    return [[user, request] as const, [summary] as const, ...(input === undefined ? [] : [[step] as const])]
  }

  // The bound is 16,000. In the third row the first step after the compaction had 17,000 tokens,
  // so another would gain nothing; with 1,000 it had made room.
  it.live.each([
    { name: "isn't reached by a short prompt", tokens: 900, expected: "continue" },
    { name: "is compacted", tokens: 16_000, expected: "compact" },
    {
      name: "isn't compacted again when that was no help",
      tokens: 16_000,
      history: compacted(17_000),
      expected: "continue",
    },
    { name: "is compacted again when that helped", tokens: 16_000, history: compacted(1000), expected: "compact" },
  ])("$name", ({ tokens, expected, history }) =>
    Effect.gen(function* () {
      models.reply([{ text: "Hello" }], used(tokens))
      const { outcome, info } = yield* answer({ model: small, ...(history && { history }) })
      expect(outcome).toBe(expected)
      // The answer itself is complete in each row. That the context is full shows in the outcome
      // only.
      expect(info).toMatchObject({ finish: "stop" })
      // The model could put out 32,000 tokens, its whole context; the request asks for half, which
      // leaves room for the prompt.
      expect(models.requests[0]?.body.max_tokens).toBe(16_000)
    }),
  )

  const error = { name: "ContextOverflowError", data: { message: "prompt is too long" } }
  it.live.each([
    { name: "is compacted", expected: "compact" },
    { name: "ends the message where compaction is off", config: { compaction: { auto: false } }, expected: "stop" },
    { name: "ends the message right after a compaction", history: compacted(), expected: "stop" },
  ])("that the provider refuses $name", ({ config = {}, history, expected }) =>
    Effect.gen(function* () {
      models.refuse(refusal)
      const { outcome, info } = yield* answer({ model: small, config, ...(history && { history }) })
      expect(outcome).toBe(expected)
      // Clients hear of the refusal in each case, even where a compaction follows.
      expect(heard("session.error")).toMatchObject([{ error }])
      // The message keeps the error only where the conversation ends with it. Before a compaction
      // it stays without, as the work goes on.
      if (expected === "stop") expect(info).toMatchObject({ error, finish: "error" })
      else expect(info).not.toHaveProperty("error")
    }),
  )

  // The two histories differ in the finish reason: an answer without one never succeeded.
  const accepted = (user: SessionV1.User) => [[user] as const, [assistantMessage(user, { finish: "stop" })] as const]
  const refused = (user: SessionV1.User) => [[user] as const, [assistantMessage(user)] as const]
  // Unknown words with status 400 count as a full context once there is an earlier answer, even a
  // refused one. At the very beginning, or when the words name another cause, they remain a plain
  // error.
  it.live.each([
    { name: "was accepted before", history: accepted, expected: "compact" },
    { name: "was refused before", history: refused, expected: "compact" },
    { name: "only begins", expected: "stop" },
    { name: "may be fine", history: accepted, message: "API key not valid", expected: "stop" },
  ])("may be meant by unknown words about a conversation that $name", ({ history, message = "It melts", expected }) =>
    Effect.gen(function* () {
      models.refuse({ status: 400, body: { error: { message } } })
      const { outcome } = yield* answer(history ? { history } : {})
      expect(outcome).toBe(expected)
      const name = expected === "compact" ? "ContextOverflowError" : "APIError"
      expect(heard("session.error")).toMatchObject([{ error: { name, data: { message } } }])
      // Neither reading of the words leads to the same request being sent again.
      expect(models.requests).toHaveLength(1)
    }),
  )
})
