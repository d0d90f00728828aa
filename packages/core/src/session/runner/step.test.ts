// A step from a provider's events to the message that they are folded into.
import { route } from "@zodezidez/llm/protocols/openai-compatible-chat"
import { LLMEvent } from "@zodezidez/llm/schema/events"
import { lowered } from "@zodezidez/llm/testing/provider"
import * as Agent from "@zodezidez/schema/agent"
import * as Model from "@zodezidez/schema/model"
import { SessionID } from "@zodezidez/schema/session-id"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { Cause, Effect, Exit, Schema, Stream } from "effect"
import { expect, it } from "vitest"
import type * as Event from "../../event.ts"
import type { Materialization } from "../../tool/registry.ts"
import * as Updater from "../message-updater.ts"
import { createLLMEventPublisher } from "./publisher.ts"
import * as Step from "./step.ts"
import { toLLMMessages } from "./to-llm-messages.ts"

const caller = { sessionID: SessionID.create(), agent: Agent.ID.make("build") }
const model = Schema.decodeSync(Model.Ref)({ id: "m", providerID: "p" })
const decode = Schema.decodeUnknownSync(SessionMessage.Assistant)

/**
 * Runs a whole step over a fixed list of events, with the real publisher and message updater and
 * an event store in memory. The outcome is what `Step.run` returns, or its failure as a string. A
 * case must publish something, as there is no message to decode otherwise. The default `settle`
 * dies, so a case that runs a tool must bring its own.
 */
const run = async (
  events: ReadonlyArray<object>,
  settle: Materialization["settle"] = () => Effect.die("unused"),
  log: Array<string> = [],
) => {
  const state = { messages: [] }
  const publish = ({ type }: any, data: unknown) => {
    // `settle` may write to the same log, which shows its order relative to the events.
    log.push(type)
    return Updater.update(Updater.memory(state), { type, data } as any)
  }
  const exit = await Effect.runPromiseExit(
    Step.run({
      ...caller,
      stream: Stream.fromIterable(events as ReadonlyArray<LLMEvent>),
      publisher: createLLMEventPublisher({ publish } as unknown as Event.Interface, {
        ...caller,
        model,
        snapshot: Effect.undefined,
      }),
      tools: { settle },
      // No failure counts as one of the history, so `recover` is not reached and an overflow is
      // published as a plain provider error.
      isHistoryRefused: () => false,
      recover: Effect.succeed(false),
      changes: { reportsOf: () => ({}) as never, finish: Effect.succeed({}) },
    }),
  )
  const outcome = Exit.isSuccess(exit) ? exit.value : String(Cause.squash(exit.cause))
  // The round trip through JSON drops undefined fields and gives the stored form, which `decode`
  // then checks against the schema.
  return { outcome, message: decode(JSON.parse(JSON.stringify(state.messages[0]))) }
}

/**
 * The 10 output tokens include the 4 for reasoning, so the message has 6 as its output.
 */
const finish = LLMEvent.stepFinish({ index: 0, reason: "stop", usage: { outputTokens: 10, reasoningTokens: 4 } })
const call = (id: string, more = {}) => ({ type: "tool-call", id, name: "t", input: "x", ...more })
/**
 * The runner starts no task for this call, because the provider runs it; its result has to come
 * from the stream.
 */
const hosted = call("h", { providerExecuted: true })
const text = [
  { type: "text-start", id: "1" },
  { type: "text-delta", id: "1", text: "a" },
  { type: "text-delta", id: "1", text: "b" },
]
const failed = (message: string) => ({ state: { status: "error", error: { message } } })
const UNFINISHED = "Provider stream ended without a terminal finish event"

// An outcome is "stop" unless given, as none of these calls is run by the runner: they are hosted,
// never completed, or come after an error. In the overflow case the later call and finish are
// dropped, so the content is the text alone. The last case puts no demand on the message and looks
// only at the defect.
it.each<[string, ReadonlyArray<object>, object, string?]>([
  ["text that is still open at the finish", [...text, finish], { content: [{ text: "ab" }], tokens: { output: 6 } }],
  [
    "a provider's tool without a result",
    [hosted, finish],
    { content: [failed("Provider did not return a tool result")] },
  ],
  ["a stream that just ends", [hosted], { error: { message: UNFINISHED }, content: [failed(UNFINISHED)] }],
  [
    "a call whose input never ends",
    [{ type: "tool-input-start", id: "c", name: "t" }, finish],
    { finish: "stop", content: [failed("Tool execution interrupted")] },
  ],
  [
    "an overflow after the answer began, and nothing after it",
    [...text, { type: "provider-error", message: "Too long", classification: "context-overflow" }, call("c"), finish],
    { finish: "error", error: { message: "Too long" }, content: [{ text: "ab" }] },
  ],
  ["events out of order", [hosted, hosted], {}, "Error: Duplicate tool call: h"],
])("settles %s", async (_, events, message, outcome = "stop") => {
  expect(await run(events)).toMatchObject({ outcome, message })
})

it("stops the other tools before it reports them as failed", async () => {
  const log: Array<string> = []
  // Never ends by itself, so "stopped" can only be logged by an interruption.
  const slow = Effect.onInterrupt(Effect.never, () => Effect.sync(() => log.push("stopped")))
  const settle = ({ call }: { call: { id: string } }) =>
    call.id === "slow" ? slow : Effect.andThen(Effect.yieldNow, Effect.die(new Error("Disk full")))
  // Both calls carry the failure of "bad": every call still without a result when a tool breaks
  // gets the same message.
  const both = [failed("Tool execution failed: Disk full"), failed("Tool execution failed: Disk full")]
  expect(await run([call("slow"), call("bad"), finish], settle, log)).toMatchObject({
    outcome: "continue",
    message: { content: both, finish: "stop" },
  })
  // "stopped" has to come before both failures. Otherwise a tool could go on writing after it was
  // reported as failed. The step ends last, when its calls are settled.
  expect(log.slice(-4)).toEqual([
    "stopped",
    ...["tool.failed", "tool.failed", "step.ended"].map((it) => `session.next.${it}`),
  ])
})

it("gives what a provider attached back to the same model only", async () => {
  // Keyed by the provider's name, "p", the same that `sent` passes on.
  const providerMetadata = { p: { signature: "s" } }
  const [found, own] = [{ type: "json", value: [1] } as const, { type: "text", value: "own" } as const]
  const { message } = await run(
    [
      { type: "reasoning-start", id: "r" },
      { type: "reasoning-delta", id: "r", text: "hm" },
      { type: "reasoning-end", id: "r", providerMetadata },
      hosted,
      { type: "tool-result", id: "h", name: "t", result: found },
      call("c"),
      finish,
    ],
    () => Effect.succeed({ result: own }),
  )
  // The hosted call and its result stay together in the assistant's message, while the result of
  // "c" follows in a tool message. The bare input "x" is wrapped as `{ value: "x" }`, so that the
  // input is an object.
  const rest = [{ type: "tool-call", input: { value: "x" } }, { type: "tool-result", result: found }, { id: "c" }]
  const tool = { role: "tool", content: [{ id: "c", result: own }] }
  // `more` overrides fields of the stored message, such as adding an error to it.
  const sent = (id: string, more = {}) => toLLMMessages([{ ...message, ...more }], { id, provider: "p" })
  expect(sent("m")).toMatchObject([{ content: [{ type: "reasoning", providerMetadata }, ...rest] }, tool])
  // For another model the thought "hm" becomes plain text, without the metadata.
  expect(sent("other")).toMatchObject([{ content: [{ type: "text", text: "hm" }, ...rest] }, tool])
  // After a failed step the signature is left out even for the same model.
  expect(JSON.stringify(sent("m", { error: { type: "unknown", message: "" } }))).not.toContain("signature")
})

// The dot in "functions.read" becomes an underscore in the call and in its result alike, so that
// the two still match.
it("gives an invented tool a name that every provider takes", async () => {
  const invented = call("c", { name: "functions.read" })
  const { message } = await run([invented, finish], () => Effect.succeed({ result: { type: "error", value: "none" } }))
  const own = [{ id: "c", name: "functions_read" }]
  expect(toLLMMessages([message], { id: "m", provider: "p" })).toMatchObject([{ content: own }, { content: own }])
})

// The step has no reasoning at all and came from the model "m". One model still gets an empty
// `reasoning_content` with the call, and for the other the field must be absent, not just empty.
it("gives a model that wants thoughts some for every step, also for another model's", async () => {
  const { message } = await run([call("c"), finish], () => Effect.succeed({ result: { type: "text", value: "own" } }))
  // Lowers the messages through the real chat protocol, because the field shows only in the
  // provider's own request format.
  const sent = async (id: string) =>
    (await lowered(route, { messages: toLLMMessages([message], { id, provider: "p" }) })).messages[0]
  expect(await sent("deepseek-v4")).toMatchObject({ tool_calls: [{ id: "c" }], reasoning_content: "" })
  expect(await sent("other")).not.toHaveProperty("reasoning_content")
})
