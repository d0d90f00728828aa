/*
 * Holds one hand-written encoded sample per session event type and runs the event schemas over
 * them. Small fragments such as `step` and `tool` are spread into the samples, which are keyed by
 * event type. `testRecords` gets each definition's data schema with its sample, and the tests
 * below reuse the same table to check the two inventories, the two unions and the manifest of
 * stored events. A new event therefore needs an entry in the table before anything here passes.
 */
import { Schema } from "effect"
import { expect, it } from "vitest"
import * as Manifest from "./durable-event-manifest.ts"
import type { AnyDefinition } from "./event.ts"
import * as SessionEvent from "./session-event.ts"
import { testRecords } from "./testing.ts"

/**
 * The two fields that every session event carries, in encoded form: the time is in milliseconds,
 * and the id has its `ses_` prefix. By itself this is the whole data of
 * `session.next.revert.cleared`.
 */
const base = { timestamp: 1_700_000_000_000, sessionID: "ses_1" }
const message = { ...base, messageID: "msg_1" }
/**
 * Events inside a step name their message as `assistantMessageID`, not `messageID`, so this builds
 * on `base` and not on `message`.
 */
const step = { ...base, assistantMessageID: "msg_1" }
const text = { ...step, textID: "t" }
const reasoning = { ...step, reasoningID: "r" }
const tool = { ...step, callID: "call_1" }
const model = { id: "m", providerID: "p", variant: "high" }
const prompt = { text: "hello", files: [{ uri: "data:,", mime: "text/plain" }] }
const providerMetadata = { p: { signature: "s" } }
const provider = { executed: false, metadata: providerMetadata }
const error = { type: "unknown", message: "broken" }
const output = { structured: { lines: 3 }, content: [{ type: "text", text: "done" }] }
const tokens = { input: 1, output: 2, reasoning: 3, cache: { read: 4, write: 5 } }
const diff = { path: "a.ts", status: "added", additions: 1, deletions: 0, patch: "+a" }

// The data of each event in its encoded form: what it needs, then what it may leave out.
const samples: Record<string, readonly [required: Record<string, unknown>, optional?: Record<string, unknown>]> = {
  "session.next.agent.switched": [{ ...message, agent: "build" }],
  "session.next.model.switched": [{ ...message, model }],
  "session.next.moved": [{ ...base, location: { directory: "/a" } }, { subdirectory: "packages/a" }],
  "session.next.prompted": [{ ...message, prompt, delivery: "steer" }],
  "session.next.prompt.admitted": [{ ...message, prompt, delivery: "queue" }],
  "session.next.context.updated": [{ ...message, text: "It is Monday" }],
  "session.next.synthetic": [{ ...message, text: "Go on" }],
  "session.next.shell.started": [{ ...message, callID: "c", command: "ls" }],
  "session.next.shell.ended": [{ ...base, callID: "c", output: "" }],
  "session.next.step.started": [{ ...step, agent: "build", model }, { snapshot: "a" }],
  "session.next.step.ended": [
    { ...step, finish: "stop", cost: 0, tokens },
    { snapshot: "b", files: ["a.ts"] },
  ],
  "session.next.step.failed": [{ ...step, error }],
  "session.next.text.started": [text],
  "session.next.text.delta": [{ ...text, delta: "H" }],
  "session.next.text.ended": [{ ...text, text: "Hi" }],
  "session.next.reasoning.started": [reasoning, { providerMetadata }],
  "session.next.reasoning.delta": [{ ...reasoning, delta: "H" }],
  "session.next.reasoning.ended": [{ ...reasoning, text: "Hm" }, { providerMetadata }],
  "session.next.tool.input.started": [{ ...tool, name: "read" }],
  "session.next.tool.input.delta": [{ ...tool, delta: '{"' }],
  "session.next.tool.input.ended": [{ ...tool, text: "{}" }],
  "session.next.tool.called": [{ ...tool, tool: "read", input: { path: "a" }, provider }],
  "session.next.tool.progress": [{ ...tool, ...output }],
  "session.next.tool.success": [{ ...tool, ...output, provider }, { outputPaths: ["/tmp/out"] }],
  "session.next.tool.failed": [{ ...tool, error, provider }],
  "session.next.retried": [{ ...base, attempt: 1, error: { message: "busy", statusCode: 529, isRetryable: true } }],
  "session.next.compaction.started": [{ ...message, reason: "auto" }],
  "session.next.compaction.delta": [{ ...message, text: "s" }],
  "session.next.compaction.ended": [{ ...message, reason: "manual", text: "s", recent: "r" }],
  "session.next.revert.staged": [{ ...base, revert: { messageID: "msg_1", snapshot: "a", diff: "+a", files: [diff] } }],
  "session.next.revert.cleared": [base],
  "session.next.revert.committed": [message],
}

testRecords(
  SessionEvent.Definitions.map((definition) => {
    // An event without a sample falls back to an empty object, which lacks even `timestamp` and
    // `sessionID`, so its schema can't accept it.
    const [required, optional] = samples[definition.type] ?? [{}]
    return [definition.type, definition.data, required, optional]
  }),
)

const types = (definitions: Iterable<AnyDefinition>) => Array.from(definitions, ({ type }) => type)

it("lists every event, and apart from the deltas every one as durable", () => {
  // The comparison heeds order: the keys of `samples` must stand in the same order as the
  // arguments of `Definitions`.
  expect(types(SessionEvent.Definitions)).toEqual(Object.keys(samples))
  const durable = Object.keys(samples).filter((type) => !type.endsWith(".delta"))
  // Sorted on both sides, since `DurableDefinitions` lists the tool events before the reasoning
  // ones and `samples` has them the other way round.
  expect(types(SessionEvent.DurableDefinitions).sort()).toEqual(durable.sort())
})

it("tells events apart by type and checks their data", () => {
  const event = (type: string, data: unknown) => ({ id: "evt_1", type, data })
  const accepts = (schema: Schema.Codec<any, any>, value: unknown) => {
    try {
      // Decodes and encodes again, so a value that comes back strictly equal has lost no field on
      // the way and had none changed.
      return Schema.encodeSync(schema)(Schema.decodeUnknownSync(schema)(value))
    } catch {
      // A failed decode becomes a plain value, so that acceptance and rejection can be compared in
      // the same way.
      return "rejected"
    }
  }
  for (const [type, [data]] of Object.entries(samples)) {
    expect(accepts(SessionEvent.All, event(type, data))).toStrictEqual(event(type, data))
    // `All` takes a delta and `Durable` must refuse it: `session.next.text.delta` comes back whole
    // from the first and as "rejected" from the second.
    const stored = type.endsWith(".delta") ? "rejected" : event(type, data)
    expect(accepts(SessionEvent.Durable, event(type, data))).toStrictEqual(stored)
  }
  // Each row breaks one thing: a type that isn't defined, a missing `messageID`, an id without its
  // underscore, and a word outside the literals for `reason` and for `delivery`.
  for (const [type, data] of [
    ["session.next.unknown", base],
    ["session.next.revert.committed", base],
    ["session.next.revert.committed", { ...message, messageID: "msg1" }],
    ["session.next.compaction.started", { ...message, reason: "full" }],
    ["session.next.prompted", { ...message, prompt, delivery: "now" }],
  ] as const) {
    expect(accepts(SessionEvent.All, event(type, data))).toBe("rejected")
  }
})

it("the manifest reads back what either engine stores", () => {
  // Keys are the event type and its version, joined by a dot. These seven come first, and the
  // session events follow in their own order.
  expect([...Manifest.Durable.keys()].slice(0, 7)).toEqual([
    "session.created.1",
    "session.updated.1",
    "session.deleted.1",
    "message.updated.1",
    "message.removed.1",
    "message.part.updated.1",
    "message.part.removed.1",
  ])
  expect([...Manifest.Durable.keys()].slice(7)).toEqual([...Manifest.SessionDurable.definitions.keys()])
  // The 32 samples less the four deltas of text, reasoning, tool input and compaction.
  expect(Manifest.SessionDurable.definitions.size).toBe(28)
  // The version is part of the key, so this fails if either event that closes a step falls back to
  // the default version 1.
  const settled = [...Manifest.Durable.keys()].filter((key) => /step\.(ended|failed)/.test(key))
  expect(settled).toEqual(["session.next.step.ended.2", "session.next.step.failed.2"])
  for (const definition of Manifest.Durable.values()) expect(definition.durable?.aggregate).toBe("sessionID")
})
