/*
 * Plays whole turns of a session against a scripted model server and checks three things: what the
 * session stores, what its clients hear and which requests reach the model. A test queues its
 * responses first, then talks through the client that `within` hands it. Queued responses are used
 * up in order, so the order of the `reply` and `refuse` calls is the script of the turn. Requests
 * for a title go to the same server, which is why responses and counts are narrowed with `isStep`
 * or `isTitle`. Tests that act in the middle of a turn fork `say` and wait for an event before
 * they go on.
 */
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { waitFor } from "@zodezidez/core/testing/eventually"
import * as V1 from "@zodezidez/schema/v1/session"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Effect, Fiber } from "effect"
import { afterEach, beforeEach, describe, expect } from "vitest"
import { type Client, chat, isStep, isTitle, type Options, told } from "../testing/chat.ts"
import * as ModelServer from "../testing/model-server.ts"
import { hurried } from "../testing/session.ts"
import * as SessionPrompt from "./prompt.ts"
import * as SessionRevert from "./revert.ts"
import * as Session from "./session.ts"
import * as SessionStatus from "./status.ts"

/**
 * Started anew for each test, so that neither leftover responses nor recorded requests reach the
 * next one.
 */
let models: ModelServer.ModelServer
beforeEach(async () => {
  models = await ModelServer.start()
})
afterEach(() => models.close())

/**
 * One call is one response of the model, and its arguments are the pieces of that response. Two
 * steps of a turn therefore need two calls. The matcher keeps a title request from taking a
 * response that is meant for a step.
 */
const reply = (...steps: ReadonlyArray<ModelServer.Step>) => models.reply(steps, { matches: isStep })
/**
 * Title requests are recorded too and would upset the counts, so they are left out.
 */
const steps = () => models.requests.filter(isStep)
const within = <A, E>(options: Options, test: Parameters<typeof chat<A, E>>[2]) => chat(models, options, test)
const answers = (messages: ReadonlyArray<V1.WithParts>) => messages.filter(({ info }) => info.role === "assistant")

it.live("a turn with a call that works, one that is denied and one that fails ends in an answer", () =>
  within(
    { files: { "a.txt": "Hello" }, config: { permission: { bash: { "*": "allow", "rm *": "deny" } } } },
    ({ say, messages, directory }) =>
      Effect.gen(function* () {
        // All three calls come in a single response, so one step has to cope with a success, a
        // denial and a failure together.
        reply(
          { tool: "read", input: { filePath: join(directory, "a.txt") } },
          { tool: "bash", input: { command: "rm a.txt", description: "Remove" } },
          { tool: "read", input: { filePath: join(directory, "b.txt") } },
        )
        reply({ text: "Done." })
        const answer = yield* say("Go")
        expect(told(answer)).toEqual(["Done."])
        // The prompt comes first and is skipped. The message after it holds the three calls, and
        // "Done." is in a later one.
        const [, working] = yield* messages
        expect(told(working!)).toEqual([
          "read completed",
          expect.stringMatching(/^bash error: .*rm \*/s),
          `read error: File not found: ${join(directory, "b.txt")}`,
        ])
        // The text of the error alone would not prove that `rm` was held back; the file that is
        // still there does.
        expect(existsSync(join(directory, "a.txt"))).toBe(true)
        const [, second] = steps()
        // The denied and the failed call need a result as well: chat models expect one for each
        // call they made.
        expect(second!.body.messages.filter(({ role }: any) => role === "tool")).toHaveLength(3)
      }),
  ),
)

describe("a model that fails", () => {
  const statuses = ({ heard }: Client) => heard("session.status").map(({ status }) => status)
  /** The stored conversation, and what its only answer says. */
  const ask = (options: Options = {}) =>
    within(options, (client) =>
      Effect.gen(function* () {
        const answer = yield* client.say("Go")
        // One prompt and one answer: however often the model is asked again, no further assistant
        // message may be left behind.
        expect(yield* client.messages).toHaveLength(2)
        return { told: told(answer), statuses: statuses(client), info: answer.info as V1.Assistant }
      }).pipe(hurried),
    )

  it.live("is asked again when the time has come that it named", () =>
    Effect.gen(function* () {
      // The header counts in seconds and `next` is a time in milliseconds, so "7" has to become
      // 7000.
      models.refuse({ status: 429, headers: { "retry-after": "7" }, body: { error: { message: "Slow down" } } }, isStep)
      reply({ text: "Here." })
      const before = Date.now()
      const { told, statuses } = yield* ask()
      expect(told).toEqual(["Here."])
      const retry = statuses.find(({ type }) => type === "retry")
      expect(retry).toMatchObject({ attempt: 1, message: "Slow down" })
      // The moment of the refusal is not known exactly, but it lies between `before` and now. If
      // these were 1000 and 1200, `next` would have to be from 8000 to 8200.
      expect(retry.next).toBeGreaterThanOrEqual(before + 7000)
      expect(retry.next).toBeLessThanOrEqual(Date.now() + 7000)
      expect(statuses.at(-1)).toEqual({ type: "idle" })
    }),
  )

  it.live("leaves nothing twice when it stalls or breaks off", () =>
    Effect.gen(function* () {
      // The first response says "On" and then hangs until `chunkTimeout` gives it up after 1000
      // ms. The second breaks off after "Once ". Only the third is whole, and the text of the
      // first two must not show up in the answer.
      reply({ text: "On" }, { pause: Number.POSITIVE_INFINITY })
      reply({ text: "Once " }, { cut: true })
      reply({ text: "Once more." })
      const { told, statuses } = yield* ask({ options: { chunkTimeout: 1000 } })
      expect(told).toEqual(["Once more."])
      // One retry for the stall and one for the break.
      expect(statuses.filter(({ type }) => type === "retry")).toHaveLength(2)
    }),
  )

  // `more` lands beside the message inside `error`, where codes and metadata are looked for.
  const error = (message: string, more: object = {}) => ({ error: { message, ...more } })
  const exceeded = "You exceeded your current quota, please check your plan and billing details."
  // `told` is the message that the stored error must carry, `requests` how often the model is
  // asked before the turn gives up. Both 429 rows have the same words: the code
  // "insufficient_quota" ends the turn at once, while the number 429 allows five more tries, 1 + 5
  // = 6. In the 400 row the useful words sit in a JSON string within the metadata and are added to
  // the general ones.
  it.live.each([
    { status: 401, body: error("Who are you?"), told: "Who are you?", requests: 1 },
    { status: 402, body: error("You can only afford 500"), told: "You can only afford 500", requests: 1 },
    {
      status: 400,
      body: error("Provider returned error", { code: 400, metadata: { raw: JSON.stringify(error("No such tool")) } }),
      told: "Provider returned error: No such tool",
      requests: 1,
    },
    { status: 429, body: error(exceeded, { code: "insufficient_quota" }), told: exceeded, requests: 1 },
    { status: 429, body: [error(exceeded, { code: 429 })], told: `Too Many Requests: ${exceeded}`, requests: 6 },
  ])("ends the turn with its words after $requests requests: $status $told", ({ status, body, told, requests }) =>
    Effect.gen(function* () {
      // Ten refusals are more than the six requests of the longest row, so a turn ends because it
      // gives up and not because the refusals ran out.
      for (let count = 0; count < 10; count++) models.refuse({ status, body }, isStep)
      const { info } = yield* ask()
      expect(info).toMatchObject({ error: { name: "APIError", data: { message: told, statusCode: status } } })
      // A failed answer must be closed as well, or it would look as if it were still being
      // written.
      expect(info.time.completed).toBeGreaterThan(0)
      expect(steps()).toHaveLength(requests)
    }),
  )
})

describe("a stopped turn", () => {
  /** Stops the session as soon as something is seen, and gives what there is once it is idle. */
  const stop = (options: Options, isTime: (client: Client) => void) =>
    within(options, (client) =>
      Effect.gen(function* () {
        const { cancel } = yield* SessionPrompt.Service
        const status = yield* SessionStatus.Service
        // Runs in a fiber of its own, because the test has to stop the turn while `say` is still
        // waiting.
        const running = yield* Effect.forkChild(client.say("Go"))
        // `isTime` says "not yet" by throwing, as a failed `expect` does.
        yield* waitFor(() => isTime(client))
        yield* cancel(client.id)
        // Looked up once and without waiting: the session has to be idle by the time `cancel`
        // returns.
        expect(yield* status.get(client.id)).toEqual({ type: "idle" })
        // Whoever waits is not interrupted by the stop but gets the unfinished answer, so joining
        // must succeed.
        const answer = yield* Fiber.join(running)
        const info = answer.info as V1.Assistant
        expect(info.time.completed).toBeGreaterThan(0)
        return { told: told(answer), error: info.error?.name, ...client }
      }),
    )

  it.live("keeps what the model has said", () =>
    Effect.gen(function* () {
      // This response never ends by itself, so only the stop can end the turn. Waiting for the
      // first delta makes sure that there is some text to keep.
      reply({ text: "I think" }, { pause: Number.POSITIVE_INFINITY })
      const { told, error } = yield* stop({}, ({ heard }) => expect(heard("message.part.delta")).toHaveLength(1))
      expect(told).toEqual(["I think"])
      expect(error).toBe("MessageAbortedError")
    }),
  )

  it.live("leaves no process behind, not even one that wants to stay", () =>
    Effect.gen(function* () {
      // The shell ignores TERM and loops for ever, so asking it politely to end is not enough. It
      // writes down its own process ID for the test to look up later.
      const command = `trap "" TERM; echo $$ > pid; while true; do sleep 0.1; done`
      reply({ text: "Let me wait." }, { tool: "bash", input: { command, description: "Wait" } })
      const files = { keep: "" }
      // Reading throws while there is no file yet, and the line break in the pattern shows that
      // the number was written to its end. A half-written one could name another process.
      const { told, directory } = yield* stop({ files }, ({ directory }) =>
        expect(readFileSync(join(directory, "pid"), "utf8")).toMatch(/\d+\n/),
      )
      expect(told).toEqual(["Let me wait.", "bash error: Tool execution aborted"])
      const pid = Number(readFileSync(join(directory, "pid"), "utf8"))
      // Signal 0 does nothing to a process and just checks that it exists; ESRCH means that it
      // does not. The system may take a moment to clear it away, hence the waiting.
      yield* waitFor(() => expect(() => process.kill(pid, 0)).toThrow("ESRCH"))
    }),
  )

  it.live("is not asked again", () =>
    Effect.gen(function* () {
      // With 600 seconds to wait, the stop surely comes between two attempts, when no request is
      // open.
      models.refuse({ status: 429, headers: { "retry-after": "600" } }, isStep)
      yield* stop({}, ({ heard }) =>
        expect(heard("session.status").at(-1)).toMatchObject({ status: { type: "retry" } }),
      )
      // The attempt that was due has been dropped together with the turn.
      expect(steps()).toHaveLength(1)
    }),
  )
})

// Taking the output from the context leaves 32,000 - 32,000 = 0 tokens. Measured against that, the
// 900 + 50 tokens used here would count as too many, and the session would be compacted after each
// answer. One request and two messages show that it was not.
it.live("a context that holds no more than its output is not compacted for nothing", () =>
  within({ model: { limit: { context: 32_000, output: 32_000 } } }, ({ say, messages }) =>
    Effect.gen(function* () {
      models.reply([{ text: "Yes." }], { matches: isStep, usage: { prompt_tokens: 900, completion_tokens: 50 } })
      yield* say("Is it?")
      expect(steps()).toHaveLength(1)
      expect(yield* messages).toHaveLength(2)
    }),
  ),
)

describe("prompts that come while the model answers", () => {
  it.live("are answered in the same run, and all who wait get the last answer", () =>
    within({}, ({ say, messages, heard }) =>
      Effect.gen(function* () {
        // Holds the first response open until the second prompt is stored. Without it the first
        // turn could be over before that, and the two prompts would not share a run.
        const stored = Promise.withResolvers<void>()
        reply({ text: "One" }, { until: stored.promise })
        reply({ text: "Two" })
        const first = yield* Effect.forkChild(say("1"))
        yield* waitFor(() => expect(heard("message.part.delta")).toHaveLength(1))
        const second = yield* Effect.forkChild(say("2"))
        // The text of the second prompt is heard of here, so the first response may now end.
        yield* waitFor(() => expect(heard("message.part.updated").map(({ part }) => part.text)).toContain("2"))
        stored.resolve()
        const last = yield* Fiber.join(second)
        expect(told(last)).toEqual(["Two"])
        // The first caller gets "Two" as well, not the "One" that answered its own prompt: the
        // work they share ends with a single last answer.
        expect(yield* Fiber.join(first)).toEqual(last)
        expect((yield* messages).flatMap(told)).toEqual(["1", "One", "2", "Two"])
      }),
    ),
  )

  it.live("never stay without an answer, and never get two", () =>
    within({}, ({ say, messages }) =>
      Effect.gen(function* () {
        // Twice as many responses as prompts, so that a surplus answer would show up as such and
        // not as a lack of responses.
        for (let n = 0; n < 40; n++) models.reply([{ text: "Yes" }], { matches: isStep })
        // Spread at random over 200 ms, the prompts arrive before, during and just after an
        // answer. The last case is the delicate one, when a run is about to end.
        const ask = (n: number) => Effect.delay(say(`${n}`), Math.random() * 200)
        yield* Effect.forEach(Array.from({ length: 20 }).keys(), ask, { concurrency: "unbounded" })
        const stored = yield* messages
        const prompts = stored.filter(({ info }) => info.role === "user")
        expect(prompts).toHaveLength(20)
        // Prompts that arrive together may share an answer, so their number is left open. The
        // newest one must have been answered, though.
        expect(stored.at(-1)!.info).toMatchObject({ role: "assistant", parentID: prompts.at(-1)!.info.id })
        const parents = answers(stored).map(({ info }) => (info as V1.Assistant).parentID)
        // Two answers to the same prompt would make the set smaller than the list.
        expect(new Set(parents).size).toBe(parents.length)
      }),
    ),
  )
})

describe("answers in a given form", () => {
  const format = {
    type: "json_schema",
    schema: { $schema: "x", type: "object", properties: { n: { type: "number" } } },
    retryCount: 2,
  } as const

  it.live("come as the input of a tool", () =>
    within({}, ({ say }) =>
      Effect.gen(function* () {
        reply({ tool: "StructuredOutput", input: { n: 1 } })
        const { info, parts } = yield* say("Count", { format })
        expect(info).toMatchObject({ structured: { n: 1 }, finish: "stop" })
        expect(parts).toContainEqual(expect.objectContaining({ type: "tool", tool: "StructuredOutput" }))
        const { tool_choice, tools } = steps()[0]!.body
        // "required" makes the model call some tool, so that it cannot simply answer in words.
        expect(tool_choice).toBe("required")
        const { function: declared } = tools.find((each: any) => each.function.name === "StructuredOutput")
        // `$schema` describes the schema document and not the input, so it is not passed on to the
        // model.
        expect(declared.parameters).not.toHaveProperty("$schema")
      }),
    ),
  )

  it.live("are an error when the model just talks", () =>
    within({}, ({ say, heard }) =>
      Effect.gen(function* () {
        reply({ text: "One" })
        const { info } = yield* say("Count", { format })
        const error = { message: "Model did not produce structured output", retries: 0 }
        expect(info).toMatchObject({ error: { name: "StructuredOutputError", data: error } })
        // The error is found in the answer alone. A blocked answer, in contrast, is also announced
        // as an event.
        expect(heard("session.error")).toEqual([])
      }),
    ),
  )
})

it.live("a blocked answer is an error that clients hear of", () =>
  within({}, ({ say, heard }) =>
    Effect.gen(function* () {
      // The text arrives in full; the reason given for its end is what turns the answer into an
      // error.
      reply({ text: "Well" }, { finish: "content_filter" })
      const { info } = yield* say("Go")
      const error = { name: "ContentFilterError", data: { message: expect.stringContaining("content filter") } }
      expect(info).toMatchObject({ error })
      expect(heard("session.error")).toMatchObject([{ error }])
    }),
  ),
)

it.live("a session gets its title once, from a model of its own", () =>
  within({}, ({ id, say }) =>
    Effect.gen(function* () {
      // The thinking and the line break after it have to be cut off before the rest becomes the
      // title.
      models.reply([{ text: "<think>Hm</think>\nThe greeting" }], { matches: isTitle })
      reply({ text: "Hi" })
      reply({ text: "Hi again" })
      yield* say("Hello")
      const { get } = yield* Session.Service
      // The title is made beside the turn and may come after `say` has returned, so it has to be
      // waited for.
      yield* waitFor(async () => expect((await Effect.runPromise(get(id))).title).toBe("The greeting"))
      yield* say("Hello again")
      expect(models.requests.filter(isTitle)).toHaveLength(1)
    }),
  ),
)

it.live.each(["named by the user", "moved to another server"])(
  "a session that is %s gets no title from the model any more",
  (change) =>
    within({}, ({ id: sessionID, say }) =>
      Effect.gen(function* () {
        const { get, setTitle, setWorkspace } = yield* Session.Service
        // The pause of 200 ms keeps the title on its way while the session is changed below.
        models.reply([{ pause: 200 }, { text: "The greeting" }], { matches: isTitle })
        reply({ text: "Hi" })
        yield* say("Hello")
        if (change === "named by the user") yield* setTitle({ sessionID, title: "Mine" })
        else yield* setWorkspace({ sessionID, workspaceID: WorkspaceID.create() })
        // Read after the change but before the late title could have been stored, so it is the one
        // that must stay.
        const { title } = yield* get(sessionID)
        // Twice as long as the pause: a title that was wrongly stored would be there by now.
        yield* Effect.sleep(400)
        expect((yield* get(sessionID)).title).toBe(title)
      }),
    ),
)

it.live("an agent out of steps is told to sum up", () =>
  within({ config: { agent: { build: { steps: 2 } } }, files: { a: "" } }, ({ say, directory }) =>
    Effect.gen(function* () {
      reply({ tool: "read", input: { filePath: directory } })
      reply({ text: "That is all." })
      yield* say("Go")
      // With two steps allowed, the first request must not carry the notice and the second must.
      // Only the last message of each is looked at, since that is where the notice belongs.
      const last = steps().map(({ body }) => JSON.stringify(body.messages.at(-1)).includes("MAXIMUM STEPS REACHED"))
      expect(last).toEqual([false, true])
    }),
  ),
)

it.live("names that are not known end the turn, and not the session", () =>
  within({}, ({ say, heard, messages }) =>
    Effect.gen(function* () {
      const model = (modelID: string) => ({ providerID: "local", modelID }) as never
      // An unknown name is a defect, which would end the test; `exit` turns it into a value.
      yield* Effect.exit(say("Go", { agent: "none" }))
      yield* Effect.exit(say("Go", { model: model("none") }))
      const errors = heard("session.error").map(({ error }) => error.data.message)
      expect(errors[0]).toMatch(/^Agent not found: "none"\. Available agents: build, /)
      expect(errors[1]).toMatch(/^Model not found: local\/none\./)
      reply({ text: "Yes" })
      expect(told(yield* say("Are you there?", { model: model("m") }))).toEqual(["Yes"])
      // Prompts become false, answers their error or "answered". The unknown agent leaves nothing
      // in the list, because it fails before its prompt is stored. The unknown model leaves a
      // prompt and a failed answer.
      const stored = (yield* messages).map(({ info }) => info.role === "assistant" && (info.error?.data ?? "answered"))
      expect(stored).toMatchObject([false, { message: errors[1] }, false, "answered"])
    }),
  ),
)

it.live("a prompt without a reply is kept for the next one", () =>
  within({}, ({ say, heard }) =>
    Effect.gen(function* () {
      const { get } = yield* Session.Service
      // With `noReply` the stored prompt itself comes back and no work starts, so no status is
      // heard. The entry in `tools` becomes a lasting rule of the session: false turns into "deny"
      // for the pattern "*".
      const kept = yield* say("By the way", { noReply: true, tools: { bash: false } })
      expect(kept.info.role).toBe("user")
      expect(heard("session.status")).toEqual([])
      const { permission } = yield* get(kept.info.sessionID)
      expect(permission).toEqual([{ permission: "bash", pattern: "*", action: "deny" }])
    }),
  ),
)

describe("after a revert", () => {
  // Touches no files, so that these tests depend on messages alone.
  const snapshots = {
    track: () => Effect.succeed("tree"),
    restore: () => Effect.void,
    revert: () => Effect.succeed({ snapshot: "tree", unrestored: [] }),
    diff: () => Effect.succeed(""),
    diffFull: () => Effect.succeed([]),
  }

  /** A session whose second turn the user has taken back. */
  const reverted = ({ say, messages, id }: Client) =>
    Effect.gen(function* () {
      for (const text of ["One", "Two"]) {
        reply({ text })
        yield* say(`${text}?`)
      }
      // The list is "One?", "One", "Two?", "Two", so index 2 is the second prompt. Reverting to it
      // also takes back its answer.
      const second = (yield* messages)[2]!.info.id
      yield* SessionRevert.Service.use((reverts) => reverts.revert({ sessionID: id, messageID: second }))
    })

  it.live("prompts that come together all stay", () =>
    within({ snapshots }, (client) =>
      Effect.gen(function* () {
        yield* reverted(client)
        const texts = ["a", "b", "c"]
        // Each prompt first clears away what was reverted. Without the session lock, one of them
        // could clear away another that had just been stored.
        const kept = Effect.forEach(texts, (text) => client.say(text, { noReply: true }), { concurrency: "unbounded" })
        yield* kept
        const [first, answer, ...others] = (yield* client.messages).flatMap(told)
        // Their order is open, so they are sorted before they are compared.
        expect([first, answer, ...others.sort()]).toEqual(["One?", "One", ...texts])
      }),
    ),
  )

  it.live("a prompt may come again that was taken back", () =>
    within({ snapshots }, (client) =>
      Effect.gen(function* () {
        yield* reverted(client)
        // Reverted messages stay stored until the next prompt, so the ID can still be read. That
        // prompt must clear them before it looks for its own ID, or it would take the old message
        // for itself and "Three?" would be lost.
        const messageID = (yield* client.messages)[2]!.info.id as V1.MessageID
        reply({ text: "Three" })
        yield* client.say("Three?", { messageID })
        expect((yield* client.messages).flatMap(told)).toEqual(["One?", "One", "Three?", "Three"])
      }),
    ),
  )

  it.live("the agent waits until the files are back", () => {
    let isRestored = false
    const revert = () =>
      Effect.delay(
        Effect.sync(() => {
          isRestored = true
          return { snapshot: "tree", unrestored: [] }
        }),
        300,
      )
    return within({ snapshots: { ...snapshots, revert } }, (client) =>
      Effect.gen(function* () {
        const { unrevert } = yield* SessionRevert.Service
        yield* reverted(client)
        // A true left over from `reverted` would let the check below pass without any waiting.
        isRestored = false
        const before: Array<boolean> = []
        // The matcher serves as a probe: it notes whether the files were back at the moment the
        // model was asked. Title requests are turned away first, so they add no entry.
        models.reply([{ text: "Three" }], {
          matches: (request) => {
            if (isTitle(request)) return false
            before.push(isRestored)
            return true
          },
        })
        yield* Effect.forkChild(unrevert({ sessionID: client.id }))
        // Gives `unrevert` time to begin, yet is far shorter than the 300 ms it needs, so the
        // prompt arrives in the middle.
        yield* Effect.sleep(50)
        expect(told(yield* client.say("Three?"))).toEqual(["Three"])
        expect(before).toEqual([true])
        expect((yield* client.messages).flatMap(told)).toEqual(["One?", "One", "Two?", "Two", "Three?", "Three"])
      }),
    )
  })
})

it.live("a prompt that is sent twice is answered once", () =>
  within({}, ({ say, messages }) =>
    Effect.gen(function* () {
      // One response is enough: the second `say` finds its message stored under the same ID and
      // gets the answer that is already there.
      reply({ text: "Yes" })
      const messageID = V1.MessageID.ascending()
      const first = yield* say("Is it?", { messageID })
      expect(yield* say("Is it?", { messageID })).toEqual(first)
      expect((yield* messages).flatMap(told)).toEqual(["Is it?", "Yes"])
    }),
  ),
)
