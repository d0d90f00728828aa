/*
 * Checks the message schemas with encoded samples: what each kind of message, content part and
 * tool state needs, and what it may leave out. The fragments at the top are spread into the rows
 * given to `testRecords`, and `compaction` and `tool` serve again as the valid starting points for
 * the rejected values. The remaining tests cover what the rows don't show, namely a null result
 * and times in memory.
 */
import { DateTime, Schema } from "effect"
import { expect, it } from "vitest"
import * as SessionMessage from "./session-message.ts"
import { testRecords } from "./testing.ts"

const base = { id: "msg_1", time: { created: 1_700_000_000_000 } }
const metadata = { metadata: { from: "cli" } }
const span = { created: 1, completed: 2 }
const model = { id: "m", providerID: "p" }
const providerMetadata = { p: { signature: "s" } }
const error = { type: "unknown", message: "broken" }
const file = { uri: "data:,", mime: "text/plain" }
const content = [
  { type: "text", text: "done" },
  { type: "file", uri: "file:///a.png", mime: "image/png" },
]
/**
 * What the running, completed and failed states have in common. The pending state takes none of
 * it, as its input is still text.
 */
const output = { input: { path: "a" }, structured: { lines: 3 }, content }
/**
 * The input stops in the middle of a key on purpose: a pending call holds whatever text has
 * arrived, which need not be valid JSON.
 */
const tool = { type: "tool", id: "call_1", name: "read", state: { status: "pending", input: '{"pa' }, time: span }
const compaction = { ...base, type: "compaction", reason: "auto", summary: "s", recent: "r" }

// Each row has a name, a schema, the required fields and, where there are any, the optional ones.
// Whole messages go through the `Message` union and not their own schema, so the rows also show
// that `type` leads to the right member.
testRecords([
  ["an agent switch", SessionMessage.Message, { ...base, type: "agent-switched", agent: "build" }, metadata],
  ["a model switch", SessionMessage.Message, { ...base, type: "model-switched", model }, metadata],
  [
    "a user message",
    SessionMessage.Message,
    { ...base, type: "user", text: "hello" },
    { ...metadata, files: [file], agents: [{ name: "plan" }] },
  ],
  ["a synthetic message", SessionMessage.Message, { ...base, type: "synthetic", sessionID: "ses_1", text: "" }],
  ["a system message", SessionMessage.Message, { ...base, type: "system", text: "It is Monday" }],
  [
    "a shell message",
    SessionMessage.Message,
    { ...base, type: "shell", callID: "c", command: "ls", output: "", time: span },
  ],
  ["a compaction", SessionMessage.Message, compaction, metadata],
  [
    "an assistant message",
    SessionMessage.Message,
    { ...base, type: "assistant", agent: "build", model, content: [{ type: "text", id: "t", text: "Hi" }, tool] },
    {
      snapshot: { start: "a", end: "b", files: ["src/a.ts"] },
      finish: "stop",
      cost: 0.5,
      tokens: { input: 1, output: 2, reasoning: 3, cache: { read: 4, write: 5 } },
      error,
    },
  ],
  [
    "reasoning",
    SessionMessage.AssistantContent,
    { type: "reasoning", id: "r", text: "Hm" },
    { providerMetadata, time: span },
  ],
  [
    "a tool call",
    SessionMessage.AssistantContent,
    tool,
    { provider: { executed: true, metadata: providerMetadata, resultMetadata: providerMetadata } },
  ],
  ["a running call", SessionMessage.ToolState, { status: "running", ...output }],
  [
    "a completed call",
    SessionMessage.ToolState,
    { status: "completed", ...output },
    { attachments: [file], outputPaths: ["/tmp/out"] },
  ],
  ["a failed call", SessionMessage.ToolState, { status: "error", ...output, error }],
])

// Null must stay distinct from an absent `result`. If `optional` dropped it, the encoded state
// would lack the key and the strict comparison would fail.
it("a provider's own result may be any JSON value, null too", () => {
  const state = { status: "completed", ...output, result: null }
  const decoded = Schema.decodeUnknownSync(SessionMessage.ToolState)(state)
  expect(Schema.encodeSync(SessionMessage.ToolState)(decoded)).toStrictEqual(state)
})

it("times are date-times in memory", () => {
  const message = Schema.decodeUnknownSync(SessionMessage.Message)(compaction)
  expect(DateTime.toEpochMillis(message.time.created)).toBe(1_700_000_000_000)
})

// Each row spoils one field of an otherwise valid value. The two rows on input are mirror images:
// a pending call needs text and refuses `{}`, a running one needs a map and refuses the text "{}".
// The last row has a `time` without `created`, the one part of it that is required.
it.each([
  ["an id without the underscore", SessionMessage.Message, { ...compaction, id: "msg1" }],
  ["an unknown compaction reason", SessionMessage.Message, { ...compaction, reason: "full" }],
  ["an unknown message type", SessionMessage.Message, { ...compaction, type: "note" }],
  ["a pending call with decoded input", SessionMessage.ToolState, { status: "pending", input: {} }],
  ["a running call with raw input", SessionMessage.ToolState, { status: "running", ...output, input: "{}" }],
  ["a tool call that never began", SessionMessage.AssistantContent, { ...tool, time: {} }],
])("rejects %s", (_name, schema, value) => {
  // The rows hold schemas of different types, and the cast gives them one that `decodeUnknownSync`
  // can take.
  expect(() => Schema.decodeUnknownSync(schema as Schema.Codec<unknown, unknown>)(value)).toThrow()
})
