/*
 * Pins down which first-generation parts, tool states, messages, errors, sessions and events
 * decode, and that they encode to what they were. The samples at the top are shared. `testRecords`
 * and `expectRecord` take the required fields and the further ones apart, while the later tests
 * spread samples into larger records or spoil one field to see it refused. A change to a sample
 * therefore reaches several tests at once.
 */
import { Schema } from "effect"
import { describe, expect, it } from "vitest"
import * as FileDiff from "../file-diff.ts"
import { expectRecord, testRecords } from "../testing.ts"
import * as SessionV1 from "./session.ts"

const ids = { id: "prt_1", sessionID: "ses_1", messageID: "msg_1" }
/**
 * Token counts need not be whole: the 0.5 in `write` has to come back as it is.
 */
const tokens = { input: 1, output: 2, reasoning: 0, cache: { read: 0, write: 0.5 } }
const diff = { additions: 1, deletions: 0 }
/**
 * The null lies inside free-form JSON and must survive, although the optional field `metadata`
 * itself refuses null.
 */
const metadata = { provider: { signature: "s", nothing: null } }
const span = { start: 1, end: 2 }
const model = { providerID: "openai", modelID: "gpt" }
const apiError = { name: "APIError", data: { message: "busy", isRetryable: true } }

const named = { text: { value: "@a", start: 0, end: 2 } }
const position = { line: 0, character: 3 }
/**
 * Serves as a part and as an attachment of a completed tool state, because attachments are whole
 * file parts with identifiers of their own.
 */
const filePart = { ...ids, type: "file", mime: "text/plain", url: "file:///a" }

/**
 * Each entry holds the required fields and, where given, the further ones; its key names the test.
 * A further value replaces a required one whole, so `step-finish` repeats the tokens beside
 * `total`. `satisfies` checks the shape but keeps the exact types, which the tests below need when
 * they take single fields out of an entry.
 */
const parts = {
  text: [
    { ...ids, type: "text", text: "" },
    { synthetic: true, ignored: false, time: span, metadata },
  ],
  subtask: [
    { ...ids, type: "subtask", prompt: "p", description: "d", agent: "a" },
    { model, command: "c" },
  ],
  reasoning: [
    { ...ids, type: "reasoning", text: "", time: { start: 1 } },
    { metadata, time: span },
  ],
  file: [filePart, { filename: "a", source: { ...named, type: "file", path: "/a" } }],
  "file with a symbol": [
    filePart,
    {
      source: {
        ...named,
        type: "symbol",
        path: "/a",
        range: { start: position, end: position },
        name: "f",
        kind: 12,
      },
    },
  ],
  "file with a resource": [filePart, { source: { ...named, type: "resource", clientName: "m", uri: "u:1" } }],
  tool: [
    { ...ids, type: "tool", callID: "c", tool: "read", state: { status: "pending", input: {}, raw: "" } },
    { metadata },
  ],
  "step-start": [{ ...ids, type: "step-start" }, { snapshot: "s" }],
  "step-finish": [
    { ...ids, type: "step-finish", reason: "stop", cost: 0.1, tokens },
    { snapshot: "s", tokens: { total: 3, ...tokens } },
  ],
  snapshot: [{ ...ids, type: "snapshot", snapshot: "s" }],
  patch: [{ ...ids, type: "patch", hash: "h", files: ["/a"] }],
  agent: [{ ...ids, type: "agent", name: "a" }, { source: { value: "@a", start: 0, end: 2 } }],
  retry: [{ ...ids, type: "retry", attempt: 1, error: apiError, time: { created: 1 } }],
  compaction: [
    { ...ids, type: "compaction", auto: true },
    { overflow: true, tail_start_id: "msg_1" },
  ],
} satisfies Record<string, [object, object?]>

/**
 * The pending state is covered by the `tool` part above. `compacted` comes with the whole span,
 * since `compacted: 3` alone would replace `start` and `end`.
 */
const states = {
  running: [
    { status: "running", input: { path: "a" }, time: { start: 1 } },
    { title: "t", metadata },
  ],
  completed: [
    { status: "completed", input: {}, output: "o", title: "t", metadata: {}, time: span },
    { time: { ...span, compacted: 3 }, attachments: [filePart] },
  ],
  error: [{ status: "error", input: {}, error: "e", time: span }, { metadata: { interrupted: true } }],
} satisfies Record<string, [object, object?]>

/**
 * A user message takes any non-negative number as `created`, so 1.5 is valid here. An assistant
 * message needs a whole number, and the same 1.5 is refused there further down.
 */
const user = {
  id: "msg_1",
  sessionID: "ses_1",
  role: "user",
  time: { created: 1.5 },
  agent: "build",
  model,
}
/**
 * Spreading `model` puts `providerID` and `modelID` at the top level, where an assistant message
 * has them; a user message keeps them under `model`.
 */
const assistant = {
  id: "msg_2",
  sessionID: "ses_1",
  role: "assistant",
  time: { created: 1 },
  parentID: "msg_1",
  ...model,
  mode: "build",
  agent: "build",
  path: { cwd: "/p", root: "/p" },
  cost: 0,
  tokens,
}
const session = {
  id: "ses_1",
  slug: "quiet-fox",
  projectID: "global",
  directory: "/p",
  title: "t",
  version: "1.0.0",
  time: { created: 1, updated: 2 },
}

describe("parts", () => {
  // The samples go through the unions and not through their own schemas, so `type` or `status` has
  // to lead to the right member. `as const` makes each row a tuple, as `testRecords` expects.
  testRecords([
    ...Object.entries(parts).map(([name, part]) => [name, SessionV1.Part, ...part] as const),
    ...Object.entries(states).map(
      ([name, state]) => [`a tool state "${name}"`, SessionV1.ToolState, ...state] as const,
    ),
  ])

  it("are posted without the message they will belong to", () => {
    const inputs = [
      [SessionV1.TextPartInput, parts.text],
      [SessionV1.FilePartInput, parts.file],
      [SessionV1.AgentPartInput, parts.agent],
      [SessionV1.SubtaskPartInput, parts.subtask],
    ] as const
    // Takes the three identifiers out and gives back `id` alone, as an optional field. For a text,
    // `minimal` is `{ type: "text", text: "" }`, which must pass without an `id` and with "prt_1",
    // but not with a null one.
    for (const [schema, [{ id, sessionID, messageID, ...minimal }, more]] of inputs) {
      expectRecord(schema, minimal, { id, ...more })
    }
  })
})

describe("messages", () => {
  // `retryCount: 0` must stay 0, as the default of 2 is only for an absent key.
  it("user", () =>
    expectRecord(SessionV1.Info, user, {
      format: { type: "json_schema", schema: { type: "object" }, retryCount: 0 },
      summary: { title: "t", body: "b", diffs: [diff] },
      model: { ...model, variant: "high" },
      system: "s",
      tools: { bash: false },
    }))

  // `structured` is put among the required fields because `expectRecord` demands that null be
  // refused in each further one.
  it("assistant", () => {
    expectRecord(SessionV1.Info, assistant, {
      time: { created: 1, completed: 2 },
      error: apiError,
      summary: true,
      variant: "high",
      finish: "stop",
    })
    // A structured answer may itself be null.
    for (const structured of [{ a: 1 }, "a", null]) expectRecord(SessionV1.Info, { ...assistant, structured })
  })

  // Looks at the decoded value, which has gained a `retryCount`; `expectRecord` compares only what
  // has been encoded again.
  it("an answer that must follow a schema is tried again twice unless told otherwise", () => {
    const decode = Schema.decodeUnknownSync(SessionV1.Format)
    expect(decode({ type: "json_schema", schema: {} })).toStrictEqual({
      type: "json_schema",
      schema: {},
      retryCount: 2,
    })
  })
})

it("errors of messages", () => {
  // Optional fields lie inside `data`, where `expectRecord` doesn't try them one by one, so the
  // forms with and without them are samples of their own.
  const errors = [
    { name: "ProviderAuthError", data: { providerID: "openai", message: "m" } },
    { name: "UnknownError", data: { message: "m" } },
    { name: "UnknownError", data: { message: "m", ref: "err_1" } },
    { name: "MessageOutputLengthError", data: {} },
    { name: "MessageAbortedError", data: { message: "m" } },
    { name: "StructuredOutputError", data: { message: "m", retries: 0 } },
    { name: "ContextOverflowError", data: { message: "m", responseBody: "b" } },
    { name: "ContentFilterError", data: { message: "m" } },
    { name: "StandstillError", data: { message: "m" } },
    apiError,
    {
      name: "APIError",
      data: { ...apiError.data, statusCode: 429, responseHeaders: { a: "b" }, responseBody: "b", metadata: { a: "b" } },
    },
  ]
  for (const error of errors) expectRecord(SessionV1.AssistantError, error)
})

it("sessions and file diffs", () => {
  expectRecord(SessionV1.SessionInfo, session, {
    workspaceID: "wrk_1",
    path: "packages/a",
    parentID: "ses_0",
    summary: { additions: 1, deletions: 2, files: 1, diffs: [diff] },
    cost: 0.25,
    tokens,
    share: { url: "u" },
    agent: "build",
    model: { id: "gpt", providerID: "openai", variant: "default" },
    metadata,
    time: { created: 1, updated: 2, compacting: 3, archived: 4.5 },
    permission: [{ permission: "edit", pattern: "*", action: "deny" }],
    revert: { messageID: "msg_1", partID: "prt_1", snapshot: "s", diff: "d" },
  })
  // The two counts are enough for a diff; file, patch and status may be absent.
  expectRecord(FileDiff.Info, diff, { file: "a", patch: "p", status: "added" })
})

it("rejects a record as a whole when one field is wrong", () => {
  // No other member of the union has the type "reasoning", so without its `time` the part fits
  // none.
  const { time: _, ...untimed } = parts.reasoning[0]
  const [completed] = states.completed
  const [error] = states.error
  // Where a row spreads a full sample, one field is spoilt and the rest stays valid, so the
  // refusal comes from that field. A completed state with an undefined `title` fails, for
  // instance, though a running one may lack it.
  const wrong: ReadonlyArray<[Schema.Codec<any, any>, unknown]> = [
    [SessionV1.MessageID, "MSG_1"],
    [SessionV1.MessageID, "message"],
    [SessionV1.PartID, "part_1"],
    [SessionV1.Part, { ...ids, type: "image", url: "u" }],
    [SessionV1.Part, untimed],
    [SessionV1.Part, { ...parts.text[0], time: { start: 1, end: null } }],
    [SessionV1.Part, { ...parts["step-finish"][0], cost: Number.NaN }],
    [SessionV1.ToolState, { ...completed, title: undefined }],
    [SessionV1.ToolState, { ...completed, metadata: undefined }],
    [SessionV1.ToolState, { ...error, time: { start: 1 } }],
    [SessionV1.ToolState, { status: "pending", input: {} }],
    [SessionV1.Info, { ...assistant, time: { created: 1.5 } }],
    [SessionV1.Info, { ...user, role: "system" }],
    [SessionV1.Format, { type: "json_schema", schema: {}, retryCount: 1.5 }],
    [SessionV1.AssistantError, { name: "MessageOutputLengthError" }],
    [SessionV1.AssistantError, { name: "OtherError", data: { message: "m" } }],
    [SessionV1.AssistantError, { name: "APIError", data: { message: "m" } }],
    [SessionV1.AssistantError, { name: "APIError", data: { ...apiError.data, statusCode: 404.5 } }],
  ]
  for (const [schema, value] of wrong) {
    // The JSON tells which row failed. It leaves out undefined fields and writes NaN as null, so
    // those rows read differently from their values.
    expect(() => Schema.decodeUnknownSync(schema)(value), JSON.stringify(value)).toThrow()
  }
  // The prefix is `msg` without the underscore, so "msg1" passes, while "MSG_1" differs in case
  // and "message" begins with "mes".
  expect(Schema.decodeUnknownSync(SessionV1.MessageID)("msg1")).toBe("msg1")
})

it("announces every change", () => {
  // The keys stand in the order of `Definitions`, because the comparison of types below heeds
  // order. That comparison comes first, so each later lookup by type finds its sample.
  const events = {
    "session.created": { sessionID: "ses_1", info: session },
    "session.updated": { sessionID: "ses_1", info: session },
    "session.deleted": { sessionID: "ses_1", info: session },
    "message.updated": { sessionID: "ses_1", info: assistant },
    "message.removed": { sessionID: "ses_1", messageID: "msg_1" },
    "message.part.updated": { sessionID: "ses_1", part: parts.text[0], time: 5 },
    "message.part.removed": { sessionID: "ses_1", messageID: "msg_1", partID: "prt_1" },
    "message.part.delta": { sessionID: "ses_1", messageID: "msg_1", partID: "prt_1", field: "text", delta: "a" },
    "session.diff": { sessionID: "ses_1", diff: [] },
    "session.error": {},
  }
  const { Definitions } = SessionV1.Event
  expect(Definitions.map((definition) => definition.type)).toEqual(Object.keys(events))
  for (const definition of Definitions) expectRecord(definition.data, events[definition.type])
  const kept = Definitions.filter((definition) => definition.durable)
  // The first seven events are durable; the delta, the diff and the error are not. A new durable
  // event changes this number and belongs before those three.
  expect(kept).toEqual(Definitions.slice(0, 7))
  // `aggregate` names a field of the event's data, and all seven samples carry a `sessionID`.
  for (const definition of kept) expect(definition.durable).toEqual({ aggregate: "sessionID", version: 1 })
  expectRecord(SessionV1.Error.data, {}, { sessionID: "ses_1", error: apiError })
})
