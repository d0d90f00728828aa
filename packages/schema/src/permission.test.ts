/*
 * Checks the permission records of both generations, and the agent record that carries
 * second-generation rules. `expectRecord` is given a schema, a value and, in places, optional
 * fields; `accepts` serves the cases where a plain yes or no is wanted. The sample rules and the
 * tool call at the top are shared by the tests below.
 */
import { Schema } from "effect"
import { expect, it } from "vitest"
import * as Agent from "./agent.ts"
import * as Permission from "./permission.ts"
import { expectRecord } from "./testing.ts"
import * as PermissionV1 from "./v1/permission.ts"

/**
 * Decoding to an Exit turns a refusal into false instead of a throw, so valid and invalid values
 * can be compared in one table.
 */
const accepts = (schema: Schema.Codec<any, any>, value: unknown) =>
  Schema.decodeUnknownExit(schema)(value)._tag === "Success"

/**
 * `action` changes its meaning between the two: here it is the outcome, "deny", but in `second` it
 * is what is attempted, "edit", and the outcome moves to `effect`.
 */
const first = { permission: "edit", pattern: "*", action: "deny" }
const second = { action: "edit", resource: "*", effect: "deny" }
const call = { messageID: "msg_1", callID: "c" }

it("the first generation's records", () => {
  const question = {
    sessionID: "ses_1",
    permission: "edit",
    patterns: ["a"],
    metadata: { diff: "d" },
    always: ["*"],
  }
  expectRecord(PermissionV1.Request, { id: "per1", ...question }, { tool: call })
  expectRecord(PermissionV1.AskInput, { ...question, ruleset: [first] }, { id: "per_1", tool: call })
  expectRecord(PermissionV1.ReplyBody, { reply: "reject" }, { message: "no" })
  expectRecord(PermissionV1.ReplyInput, { requestID: "per_1", reply: "once" }, { message: "yes" })
  expectRecord(PermissionV1.Event.Asked.data, { id: "per_1", ...question })
  expectRecord(PermissionV1.Event.Replied.data, { sessionID: "ses_1", requestID: "per_1", reply: "always" })
  // A required list that is present but undefined is refused, just as a missing one would be.
  expect(accepts(PermissionV1.Request, { id: "per_1", ...question, always: undefined })).toBe(false)
})

it("the second generation's records", () => {
  const request = { id: "per1", sessionID: "ses_1", action: "edit", resources: ["a"] }
  const source = { type: "tool", ...call }
  expectRecord(Permission.Request, request, { save: ["*"], metadata: {}, source })
  expectRecord(Permission.Event.Asked.data, request)
  const replied = { sessionID: "ses_1", requestID: "per_1", reply: "once" }
  expectRecord(Permission.Event.Replied.data, replied)
  // "deny" is an effect of a rule, not an answer of the user; the answers are once, always and
  // reject.
  expect(accepts(Permission.Event.Replied.data, { ...replied, reply: "deny" })).toBe(false)
  expect(accepts(Permission.Source, { ...source, type: "user" })).toBe(false)
})

it("the rules of one generation are no rules of the other", () => {
  // One row for each rule, one column for each generation. `first` fails in the second column
  // because it has no `resource` or `effect`.
  const both = [first, second].map((rule) => [accepts(PermissionV1.Rule, rule), accepts(Permission.Rule, rule)])
  expect(both).toEqual([
    [true, false],
    [false, true],
  ])
})

it("a new identifier is made only where none is given", () => {
  for (const make of [PermissionV1.ID.ascending, Permission.ID.create]) {
    expect(make("per1")).toBe("per1")
    // An empty string counts as no id, which `Permission.ID.create` gets by using `||` rather than
    // `??`.
    for (const none of [undefined, ""]) expect(make(none)).toMatch(/^per_\w{26}$/)
    // A given id is still checked: one with a foreign prefix throws and isn't replaced by a new
    // one.
    expect(() => make("ses_1")).toThrow()
  }
})

it("agents", () => {
  expectRecord(Agent.Info, Agent.Info.empty(Agent.ID.make("build")), {
    model: { id: "gpt", providerID: "openai" },
    system: "s",
    description: "d",
    color: "#00aaFF",
    steps: 1,
    permissions: [second],
  })
  // Theme names and six hex digits in either case pass; three digits, seven digits and an unlisted
  // name don't.
  const colors = { accent: true, "#00aaFF": true, "#fff": false, "#0000000": false, red: false }
  for (const [color, valid] of Object.entries(colors)) expect(accepts(Agent.Color, color), color).toBe(valid)
  // The limit must be a whole number of at least 1, the value accepted above.
  for (const steps of [0, 2.5]) expect(accepts(Agent.Info.fields.steps, steps)).toBe(false)
})
