/*
 * Builds small histories in memory and checks two functions on them: one that decides whether the
 * newest prompt has its answer, and one that orders messages for the model. The table cases share
 * one prompt, created at 10, and vary the fields and parts of its answer and the time of an
 * optional second prompt.
 */
import { SessionID } from "@zodezidez/schema/session-id"
import type * as V1 from "@zodezidez/schema/v1/session"
import { expect, it } from "vitest"
import { assistantMessage, partOf, userMessage } from "../../testing/session.ts"
import { latest } from "../message/history.ts"
import { inTurns, isAnswered } from "./progress.ts"

const prompt = userMessage(SessionID.make("ses_1"), { time: { created: 10 } })
/**
 * Created at 20, so that a second prompt can fall before it (15) or after it (30). The given
 * fields replace the defaults, and an explicit undefined for finish leaves the answer unfinished.
 */
const answer = (fields: Partial<V1.Assistant> = {}) =>
  assistantMessage(prompt, { finish: "stop", time: { created: 20 }, ...fields })
/**
 * The second argument becomes metadata of the part itself, where providerExecuted is looked up.
 * The mark of an interruption sits one level deeper, in the metadata of the state.
 */
const call = (state: object, metadata?: object) =>
  ({ type: "tool", callID: "c", tool: "run", state, metadata }) as Parameters<typeof partOf>[1]
const aborted = { status: "error", error: "Tool execution aborted", metadata: { interrupted: true } }

type Content = Parameters<typeof partOf>[1]

// A prompt at 15 is older than the answer at 20 and still counts as unanswered: it is compared
// with the prompt that the answer is for, and 15 is later than 10.
it.each<
  [what: string, expected: boolean, fields: Partial<V1.Assistant>, parts?: ReadonlyArray<Content>, later?: number]
>([
  ["a finished answer", true, {}],
  ["an answer that broke off", false, { finish: undefined }],
  ["an answer of unknown finish", true, { finish: "unknown" }],
  ["a text that claims to end with calls", true, { finish: "tool-calls" }, [{ type: "text", text: "Done" }]],
  ["calls whose results the model has not seen", false, { finish: "tool-calls" }],
  ["the same, although the provider says that it stopped", false, {}, [call({ status: "completed" })]],
  ["a call that the provider ran", true, {}, [call({ status: "completed" }, { providerExecuted: true })]],
  ["an answer in a given form", true, { structured: null }, [call({ status: "completed" })]],
  ["an interrupted call", true, {}, [call(aborted)]],
  ["a prompt that came while the answer was written", false, {}, [], 15],
  ["a prompt after the answer", false, {}, [], 30],
])("%s", (_, expected, fields, contents = [], later) => {
  const info = answer(fields as Partial<V1.Assistant>)
  const history = [
    { info: prompt, parts: [] },
    { info, parts: contents.map((content) => partOf(info, content)) },
    ...(later ? [{ info: userMessage(prompt.sessionID, { time: { created: later } }), parts: [] }] : []),
  ]
  expect(isAnswered(history, latest(history))).toBe(expected)
})

it("shows the model a prompt that has no answer yet behind all answers", () => {
  const info = answer()
  const late = userMessage(prompt.sessionID, { time: { created: 15 } })
  // Its own prompt is left out of the history, so it keeps its place, 0. The newer answer moves
  // from place 3 to that of its prompt, 1, and so comes before the late prompt at 2.
  const older = assistantMessage(userMessage(prompt.sessionID), { time: { created: 1 } })
  const messages = (...infos: ReadonlyArray<V1.Info>) => infos.map((each) => ({ info: each, parts: [] }))
  expect(inTurns(messages(older, prompt, late, info))).toEqual(messages(older, prompt, info, late))
})
