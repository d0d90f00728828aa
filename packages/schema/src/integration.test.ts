/*
 * Runs sample records of credentials, connections and integrations against their schemas, then
 * tries unknown kinds and the prefixes of new identifiers. The samples at the top are shared
 * between the table and the rejection cases.
 */
import { Schema } from "effect"
import { expect, it } from "vitest"
import * as Connection from "./connection.ts"
import * as Credential from "./credential.ts"
import * as Integration from "./integration.ts"
import { testRecords } from "./testing.ts"

const when = { key: "plan", op: "eq", value: "team" }
/**
 * The fraction is deliberate in effect: attempt times are any finite numbers, unlike the `expires`
 * of an OAuth credential, which must be an integer.
 */
const time = { created: 1, expires: 2.5 }
const method = { id: "browser", type: "oauth", label: "Sign in" }
const attempt = { attemptID: "con_1", url: "https://example.test", instructions: "Paste the code", mode: "code", time }

// A row holds a name, a schema and a value with the required fields; a fourth entry, where
// present, holds optional fields of the same record.
testRecords([
  [
    "an OAuth credential",
    Credential.Value,
    { type: "oauth", methodID: "browser", refresh: "r", access: "a", expires: 0 },
    { metadata: { account: { id: 1 } } },
  ],
  ["a key credential", Credential.Value, { type: "key", key: "k" }, { metadata: {} }],
  ["a connection by credential", Connection.Info, { type: "credential", id: "cred_1", label: "Work" }],
  ["a connection by variable", Connection.Info, { type: "env", name: "SOME_KEY" }],
  ["a text prompt", Integration.Prompt, { type: "text", key: "host", message: "Host?" }, { placeholder: "x", when }],
  [
    "a select prompt",
    Integration.Prompt,
    { type: "select", key: "plan", message: "Plan?", options: [{ label: "Team", value: "team", hint: "for many" }] },
    { when },
  ],
  ["an OAuth method", Integration.Method, method, { prompts: [{ type: "text", key: "host", message: "Host?" }] }],
  ["a key method", Integration.Method, { type: "key" }, { label: "API key" }],
  [
    "an integration",
    Integration.Info,
    {
      id: "some",
      name: "Some",
      methods: [method, { type: "env", names: ["SOME_KEY"] }],
      connections: [{ type: "env", name: "SOME_KEY" }],
    },
  ],
  ["an attempt", Integration.Attempt, attempt],
  ["a pending attempt's status", Integration.AttemptStatus, { status: "pending", time }],
  ["a failed attempt's status", Integration.AttemptStatus, { status: "failed", message: "denied", time }],
])

// The first two cases change one field of a sample that is otherwise valid, so the failure can
// only come from that field. In the third, `env` is a kind of connection and of method but not of
// credential.
it("rejects unknown kinds", () => {
  expect(() => Schema.decodeUnknownSync(Integration.Attempt)({ ...attempt, mode: "manual" })).toThrow()
  expect(() => Schema.decodeUnknownSync(Integration.Method)({ ...method, type: "password" })).toThrow()
  expect(() => Schema.decodeUnknownSync(Credential.Value)({ type: "env", key: "k" })).toThrow()
})

// The 26 characters are 12 hexadecimal digits of time and 14 random ones, all matched by `\w`.
it("makes identifiers with their prefixes", () => {
  expect(Credential.ID.create()).toMatch(/^cred_\w{26}$/)
  expect(Integration.AttemptID.create()).toMatch(/^con_\w{26}$/)
})
