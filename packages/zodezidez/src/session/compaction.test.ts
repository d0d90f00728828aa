/*
 * Checks compaction by running it on stored conversations, with a local server playing the model.
 * `compact` drives a test: it stores the turns through `tell`, then in each round asks for a
 * compaction, reads the history and hands both to `process`. What comes back is the outcomes and
 * the history left for the model, which `texts` reduces to strings, while `sent` reads what the
 * server was asked. Replies and refusals have to be queued on `models` before `compact` runs, in
 * the order in which the requests will use them up.
 */
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import type { SessionID } from "@zodezidez/schema/session-id"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { Effect, Layer, Logger } from "effect"
import { afterEach, beforeEach, describe, expect } from "vitest"
import * as Agent from "../agent/agent.ts"
import * as Snapshot from "../snapshot/index.ts"
import { scripted, type World } from "../testing/model.ts"
import * as ModelServer from "../testing/model-server.ts"
import { assistantMessage, partOf, userMessage, withDatabase } from "../testing/session.ts"
import * as SessionCompaction from "./compaction.ts"
import { filterCompacted, latest } from "./message/history.ts"
import * as Session from "./session.ts"

let models: ModelServer.ModelServer
// A fresh server for each test keeps the indexes honest: `sent(0)` is the first request of this
// test, and no queued reply is left over from another.
beforeEach(async () => {
  models = await ModelServer.start()
})
afterEach(() => models.close())

interface Options extends World {
  /**
   * Fields given here replace those of the usual compaction agent; "none" makes the lookup find no
   * agent.
   */
  readonly agent?: Partial<Agent.Info> | "none"
  readonly auto?: boolean
  readonly overflow?: boolean
  /** Arrives while the summary is being written. */
  readonly prompt?: string
}

/**
 * The parts may belong to either side of the turn; `tell` sorts them by type.
 */
type Turn = readonly [prompt: string, ...parts: ReadonlyArray<Parameters<typeof partOf>[1]>]

const text = (text: string) => ({ type: "text" as const, text })
const model = { providerID: "local" as never, modelID: "m" as never }

/**
 * Files go to the user's message and the other parts to an answer. A turn without such parts gets
 * no answer at all, as with `["Look", image]`, and so stands for a prompt that nothing was done
 * about yet.
 */
const tell = Effect.fnUntraced(function* (sessionID: SessionID, [prompt, ...parts]: Turn) {
  const sessions = yield* Session.Service
  const user = yield* sessions.updateMessage(userMessage(sessionID, { model, time: { created: Date.now() } }))
  yield* sessions.updatePart(partOf(user, text(prompt)))
  const own = parts.filter((part) => part.type === "file")
  yield* Effect.forEach(own, (part) => sessions.updatePart(partOf(user, part)))
  const answers = parts.filter((part) => part.type !== "file")
  if (answers.length === 0) return
  // `finish` matters: after a refusal, `process` tries a shortened history only if the
  // conversation holds a finished answer or the request came from an overflow.
  const answer = yield* sessions.updateMessage(
    assistantMessage(user, { ...model, finish: "stop", time: { created: Date.now() } }),
  )
  yield* Effect.forEach(answers, (part) => sessions.updatePart(partOf(answer, part)))
})

/**
 * The newest message comes last, and `compact` relies on that to find the request it has just
 * made.
 */
const history = (sessionID: SessionID) =>
  Session.Service.use((sessions) => sessions.messages({ sessionID })).pipe(
    Effect.map((messages) => filterCompacted(messages.toReversed())),
  )

/** Has a conversation, compacts it as often as there are answers, and gives the outcomes beside what the model sees then. */
const compact = (conversation: ReadonlyArray<Turn>, options: Options = {}, times = 1) =>
  Effect.gen(function* () {
    const { id: sessionID } = yield* Session.Service.use((sessions) => sessions.create())
    for (const turn of conversation) yield* tell(sessionID, turn)
    // Both flags go to `create` and to `process`, since `process` acts on its input and not on the
    // flags stored with the request.
    const { auto = true, overflow } = options
    const outcomes: Array<string> = []
    for (let time = 0; time < times; time++) {
      yield* SessionCompaction.use.create({ sessionID, agent: "build", model, auto, overflow })
      const messages = yield* history(sessionID)
      // Stored after the history was read, so `process` isn't given this prompt in `messages` and
      // only meets it when it looks up the newest user message before telling the model to
      // continue.
      if (options.prompt) yield* tell(sessionID, [options.prompt])
      const parentID = messages.at(-1)!.info.id
      outcomes.push(yield* SessionCompaction.use.process({ messages, parentID, sessionID, auto, overflow }))
    }
    return { outcomes, messages: yield* history(sessionID) }
  }).pipe(
    Effect.provide(
      withDatabase(LayerNode.group([SessionCompaction.node, Session.node]), [
        ...scripted(models, options),
        [Snapshot.node, Layer.mock(Snapshot.Service, { track: () => Effect.undefined })],
        [Agent.node, Layer.mock(Agent.Service, { get: () => Effect.succeed(compactionAgent(options.agent)) })],
      ]),
    ),
    Effect.provide(Logger.layer([])),
  )

const compactionAgent = (given: Options["agent"] = {}): Agent.Info | undefined =>
  given === "none"
    ? undefined
    : { name: "compaction", mode: "primary", prompt: "Sum up.", permission: [], options: {}, ...given }

/**
 * Texts of one message are joined by a comma, and a message without text gives an empty string. A
 * compaction request therefore shows up as "", and a prompt with two texts as "Look,[Attached
 * image/png: file]".
 */
const texts = (messages: ReadonlyArray<SessionV1.WithParts>) =>
  messages.map(({ parts }) => parts.flatMap((part) => (part.type === "text" ? [part.text] : [])).join())

/** What the model was sent, without its instructions. */
const sent = (request = 0): Array<string> =>
  models.requests[request]!.body.messages.slice(1).map(({ content }: any) =>
    typeof content === "string" ? content : JSON.stringify(content),
  )

/**
 * The name, a space and 40,000 letters: `long("file")` has 40,005 characters.
 */
const long = (name: string) => `${name} ${"x".repeat(40_000)}`
const image = { type: "file" as const, mime: "image/png", url: "data:image/png;base64,AAAA" }
const CONTINUE = "Continue if you have next steps, or stop and ask for clarification if you are unsure how to proceed."

it.live("puts a summary in the place of older turns, and keeps the newest", () =>
  Effect.gen(function* () {
    models.reply([{ text: "They met." }])
    const state = { status: "completed" as const, input: {}, title: "", metadata: {}, time: { start: 1, end: 2 } }
    const tool = { type: "tool" as const, tool: "read", callID: "c", state: { ...state, output: long("file") } }
    const { outcomes, messages } = yield* compact([
      ["First", image, tool],
      ["Second", text(long("answer"))],
      ["Third", text("Fine")],
    ])
    expect(outcomes).toEqual(["continue"])
    expect(texts(messages)).toEqual(["", "They met.", "Third", "Fine", CONTINUE])
    const request = sent().join()
    expect(request).toContain("[Attached image/png: file]")
    // Tool outputs are cut to 2,000 characters for the summary, and 40,005 - 2,000 = 38,005.
    expect(request).toContain("[Tool output truncated for compaction: omitted 38005 chars]")
    expect(request).not.toContain("Third")
  }),
)

it.live("brings the summary up to date the next time", () =>
  Effect.gen(function* () {
    models.reply([{ text: "They greeted." }])
    models.reply([{ text: "They met." }])
    const hooks: Options["hooks"] = {
      "experimental.session.compacting": (_, { context }) => void context.push("Mind the gap."),
    }
    const { messages } = yield* compact([["First", text("Hi")]], { hooks }, 2)
    expect(texts(messages)).toEqual(["", "They met.", CONTINUE])
    expect(sent(0).at(-1)).toMatch(
      /^Create a new anchored summary from the conversation history\.\n\n.*\n\nMind the gap\.$/s,
    )
    // The first summary travels inside the prompt. Its message and the request for it are hidden
    // from the history, so all that is left to send before the prompt is the "Continue" message
    // which the first round stored.
    expect(sent(1).at(-1)).toContain("<previous-summary>\nThey greeted.\n</previous-summary>")
    expect(sent(1).slice(0, -1)).toEqual([CONTINUE])
  }),
)

describe("afterwards", () => {
  const turns: ReadonlyArray<Turn> = [["First", text("Hi")]]

  it.live.each([
    { name: "nothing is said when the user asked for it", options: { auto: false }, last: "Summary" },
    { name: "a new prompt is next", options: { prompt: "And now?" }, last: "And now?" },
    {
      name: "nothing is said when a plugin is against it",
      options: {
        hooks: {
          "experimental.compaction.autocontinue": (_: unknown, output: { enabled: boolean }) => {
            // The hook returns nothing; it changes the object that `resume` reads `enabled` from.
            output.enabled = false
          },
        },
      },
      last: "Summary",
    },
    { name: "the model is told to continue", options: {}, last: CONTINUE },
  ])("$name", ({ options, last }) =>
    Effect.gen(function* () {
      models.reply([{ text: "Summary" }])
      const { messages } = yield* compact(turns, options)
      expect(texts(messages).at(-1)).toBe(last)
    }),
  )

  it.live("a request that was too large is made again, without its images", () =>
    Effect.gen(function* () {
      models.reply([{ text: "Summary" }])
      const small: Turn = ["Well", text("Fine")]
      const { messages } = yield* compact([...turns, small, small, ["Look", image]], { overflow: true })
      expect(texts(messages)).toEqual(["", "Summary", "Look,[Attached image/png: file]"])
      // The unanswered prompt is held back from the summary's request and stored anew after the
      // summary, with a text where the image was. No "Continue" message follows, as the prompt
      // itself keeps the session going.
      expect(sent().join()).not.toContain("Look")
    }),
  )

  it.live("a request that was worked on already is not made again", () =>
    Effect.gen(function* () {
      models.reply([{ text: "Summary" }])
      // Here the last prompt has an answer, so there is nothing to replay: the whole conversation
      // is summed up, and the model is told to continue with a note on the overflow.
      const { messages } = yield* compact([...turns, ["Look", text("I have looked")]], { overflow: true })
      expect(texts(messages).at(-1)).toMatch(/^The previous request exceeded.*\n\nContinue if/s)
      expect(sent().join()).toContain("I have looked")
    }),
  )
})

const refusal = { status: 400, body: { error: { message: "prompt is too long" } } }

it.live("what the provider has not accepted is left out of the summary's request, which is one plain text", () =>
  Effect.gen(function* () {
    models.reply([{ text: "Summary" }])
    const state = { status: "completed" as const, input: {}, title: "", metadata: {}, time: { start: 1, end: 2 } }
    const tool = (output: string) => ({ type: "tool" as const, tool: "read", callID: "c", state: { ...state, output } })
    const turns: ReadonlyArray<Turn> = [["First", tool("apple")], ["Second", tool("snowman")], ["Draw a snowman"]]
    const { outcomes } = yield* compact([...turns, ["Well?"]], { overflow: true })
    expect(outcomes).toEqual(["continue"])
    // After an overflow the history isn't tried whole first; the retold text is the first request.
    expect(sent()).toHaveLength(1)
    // "apple" stays because a later answer shows that it was accepted. The output "snowman" and
    // the prompt after it have no answer behind them, hence two gaps. "Well?" is replayed instead,
    // so it is missing too.
    expect(sent()[0]).toMatch(/First.*read\(\{\}\).*apple.*Second.*read.*\[Left out.*\[Left out/s)
    expect(sent()[0]).not.toMatch(/snowman|Well/)
  }),
)

it.live("a history that is too large for its summary is sent again without the middle of its long texts", () =>
  Effect.gen(function* () {
    models.refuse(refusal)
    models.reply([{ text: "Summary" }])
    // Counting numbers make it visible which end of the text survived. The log has 288,890 digits
    // and 59,999 spaces, 348,889 characters in all, so the second request must stay below 174,445.
    const log = Array.from({ length: 60_000 }, (_, line) => line).join(" ")
    const { outcomes, messages } = yield* compact([[`Look: ${log} Why?`, text("Hm")]])
    expect(outcomes).toEqual(["continue"])
    expect(texts(messages)).toContain("Summary")
    expect(sent(0)[0]).toContain(log)
    expect(sent(1)).toHaveLength(1)
    expect(sent(1)[0]).toMatch(
      /^\[user\]: Look: 0 1 .*\n\n\[The middle was left out.*\]\n\n.* 59999 Why\?\n\nCreate a new/s,
    )
    expect(sent(1)[0]!.length).toBeLessThan(log.length / 2)
  }),
)

describe("a compaction that fails", () => {
  it.live.each([
    {
      why: "the history is too large for it",
      error: "Session too large to compact - context exceeds model limit even after stripping media",
    },
    {
      why: "there is no such model",
      options: { agent: { model: { ...model, modelID: "gone" as never } } },
      error: /^Model not found: local\/gone\./,
    },
    { why: "there is no such agent", options: { agent: "none" as const }, error: 'Agent not found: "compaction".' },
    { why: "the model only thinks", isSilent: true, error: "The model has written no summary of the conversation" },
  ])("because $why says so, and is not pending any more", ({ options = {}, isSilent, error }) =>
    Effect.gen(function* () {
      // A missing agent or model ends the compaction before anything is sent, so in those two
      // cases the queued refusals stay unused.
      if (isSilent) models.reply([{ reasoning: "Hm" }])
      // Once more without the middle of long texts.
      else for (const _ of ["whole", "shortened"]) models.refuse(refusal)
      const { outcomes, messages } = yield* compact([["First", text("Hi")]], options)
      expect(outcomes).toEqual(["stop"])
      const { info } = messages.at(-1)!
      expect(info).toMatchObject({ summary: true, finish: "error", time: { completed: expect.any(Number) } })
      // A string given to `stringMatching` becomes a regular expression, so it may match anywhere
      // in the message and its dots stand for any character.
      expect(info).toMatchObject({ error: { data: { message: expect.stringMatching(error) } } })
      // The failed request must not count as a task any more, or the session's loop would take it
      // up again.
      expect(latest(messages).tasks).toEqual([])
    }),
  )
})
