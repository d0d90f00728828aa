/*
 * Checks that a lost model server is waited for only once the provider has had a part in the
 * current turn. The first half runs whole chats against a fake model server, whose replies and
 * refusals are queued in the order in which the steps will ask for them. The second half calls
 * hasAnswered directly on a small history.
 */
import { it } from "@effect/vitest"
import { SessionID } from "@zodezidez/schema/session-id"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import { afterEach, beforeEach, describe, expect } from "vitest"
import { chat, isStep, told } from "../../testing/chat.ts"
import * as ModelServer from "../../testing/model-server.ts"
import { assistantMessage, hurried, partOf, userMessage } from "../../testing/session.ts"
import { hasAnswered } from "./underway.ts"

describe("a model server that a gateway has lost", () => {
  let models: ModelServer.ModelServer
  beforeEach(async () => {
    models = await ModelServer.start()
  })
  afterEach(() => models.close())

  const reply = (step: ModelServer.Step, prompt_tokens = 10) =>
    models.reply([step], { matches: isStep, usage: { prompt_tokens, completion_tokens: 5 } })
  // Queues one refusal for one step, so two calls in a row mean that the same step is refused
  // twice before it gets an answer.
  const lose = () => {
    const refusal = { status: 424, headers: { "retry-after": "3" }, body: { error: { message: "Nobody answers" } } }
    models.refuse(refusal, isStep)
  }
  const look = { tool: "glob", input: { pattern: "*" } }
  const task = { tool: "task", input: { description: "Look", prompt: "Look", subagent_type: "explore" } }

  it.live.each<readonly [when: string, answer: () => void]>([
    ["between two steps", () => reply(look)],
    ["within an answer", () => models.reply([{ text: "Hel" }, { cut: true }], { matches: isStep })],
    [
      "before the first step of a subagent",
      () => {
        // The first reply starts the subagent, the refusal meets the subagent's first step, and
        // the text then answers it. The subagent has answered nothing itself by then, yet it is
        // waited for.
        reply(task)
        lose()
        reply({ text: "All is well." })
      },
    ],
    [
      "before and after a compaction",
      () => {
        // With 30,000 prompt tokens in a context of 32,000, of which 8,000 are for output, the
        // history must be compacted. The next refusal therefore meets the compaction, and "They
        // looked." is its summary.
        reply(look, 30_000)
        lose()
        reply({ text: "They looked." })
      },
    ],
  ])("is waited for %s", ([, answer]) =>
    chat(models, { model: { limit: { context: 32_000, output: 8000 } } }, ({ say }) =>
      Effect.gen(function* () {
        answer()
        lose()
        lose()
        reply({ text: "Done." })
        expect(told(yield* say("Go"))).toEqual(["Done."])
      }),
    ).pipe(hurried),
  )

  it.live("fails a prompt at once that it has not begun to answer", () =>
    chat(models, {}, ({ say }) =>
      Effect.gen(function* () {
        const error = { data: { message: "Nobody answers" } }
        lose()
        expect((yield* say("Hello?")).info).toMatchObject({ error })
        reply({ text: "Hello." })
        expect(told(yield* say("Hello?"))).toEqual(["Hello."])
        // The provider has answered the prompt before this one, but that turn is over. A new
        // prompt starts afresh and fails at once again.
        lose()
        expect((yield* say("Go")).info).toMatchObject({ error })
      }),
    ),
  )
})

const prompt = userMessage(SessionID.make("ses_1"))
const answer = assistantMessage(prompt)
const text = { type: "text", text: "Go on" } as const

it.each<[what: string, isUnderway: boolean, content: Parameters<typeof partOf>[1]]>([
  ["another prompt", false, text],
  ["words of the engine's own", true, { ...text, synthetic: true }],
  ["a compaction that the user wants", false, { type: "compaction", auto: false }],
  ["a compaction that is due", true, { type: "compaction", auto: true }],
])("after an answer comes %s", (_, isUnderway, content) => {
  // Comes after the answer. If it counts as a request of the user, nothing follows it and the turn
  // has no answer yet; if not, the turn still begins at the first prompt and the answer belongs to
  // it.
  const next = userMessage(prompt.sessionID)
  const history: ReadonlyArray<V1.WithParts> = [
    { info: prompt, parts: [partOf(prompt, text)] },
    { info: answer, parts: [partOf(answer, { type: "step-start" })] },
    { info: next, parts: [partOf(next, content)] },
  ]
  expect(hasAnswered(history, "provider")).toBe(isUnderway)
  // The started step counts for the provider that made it and for no other, whatever message comes
  // next.
  expect(hasAnswered(history, "another")).toBe(false)
})
