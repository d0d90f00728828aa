// Integrations connect model providers: the ways to sign in, what each way asks the user, and a sign-in under way.
import { Schema } from "effect"
import { optional } from "./base.ts"
import * as Connection from "./connection.ts"
import { define, inventory } from "./event.ts"
import { AttemptID, ID, MethodID } from "./integration-id.ts"

export { AttemptID, ID, MethodID }

/** A prompt with this is asked only when the answer to the earlier prompt `key` equals or differs from `value`. */
export const When = Schema.Struct({
  key: Schema.String,
  op: Schema.Literals(["eq", "neq"]),
  value: Schema.String,
}).annotate({ identifier: "Integration.When" })
export type When = typeof When.Type

export const TextPrompt = Schema.Struct({
  type: Schema.Literal("text"),
  key: Schema.String,
  message: Schema.String,
  placeholder: optional(Schema.String),
  when: optional(When),
}).annotate({ identifier: "Integration.TextPrompt" })
export type TextPrompt = typeof TextPrompt.Type

export const SelectPrompt = Schema.Struct({
  type: Schema.Literal("select"),
  key: Schema.String,
  message: Schema.String,
  options: Schema.Array(Schema.Struct({ label: Schema.String, value: Schema.String, hint: optional(Schema.String) })),
  when: optional(When),
}).annotate({ identifier: "Integration.SelectPrompt" })
export type SelectPrompt = typeof SelectPrompt.Type

export const Prompt = Schema.Union([TextPrompt, SelectPrompt])
export type Prompt = typeof Prompt.Type

export const OAuthMethod = Schema.Struct({
  id: MethodID,
  type: Schema.Literal("oauth"),
  label: Schema.String,
  /** Asked before the sign-in starts. */
  prompts: optional(Schema.Array(Prompt)),
}).annotate({ identifier: "Integration.OAuthMethod" })
export type OAuthMethod = typeof OAuthMethod.Type

export const KeyMethod = Schema.Struct({
  type: Schema.Literal("key"),
  label: optional(Schema.String),
}).annotate({ identifier: "Integration.KeyMethod" })
export type KeyMethod = typeof KeyMethod.Type

export const EnvMethod = Schema.Struct({
  type: Schema.Literal("env"),
  /** The variables that connect the integration when they are set. */
  names: Schema.Array(Schema.String),
}).annotate({ identifier: "Integration.EnvMethod" })
export type EnvMethod = typeof EnvMethod.Type

export const Method = Schema.Union([OAuthMethod, KeyMethod, EnvMethod]).annotate({ identifier: "Integration.Method" })
export type Method = typeof Method.Type

/** The answers to a method's prompts, by the prompt's `key`. */
export const Inputs = Schema.Record(Schema.String, Schema.String).annotate({ identifier: "Integration.Inputs" })
export type Inputs = typeof Inputs.Type

export const Ref = Schema.Struct({ id: ID, name: Schema.String }).annotate({ identifier: "Integration.Ref" })
export type Ref = typeof Ref.Type

export const Info = Schema.Struct({
  id: ID,
  name: Schema.String,
  methods: Schema.Array(Method),
  connections: Schema.Array(Connection.Info),
}).annotate({ identifier: "Integration.Info" })
export type Info = typeof Info.Type

/** Epoch milliseconds. */
export const AttemptTime = Schema.Struct({ created: Schema.Finite, expires: Schema.Finite })
export type AttemptTime = typeof AttemptTime.Type

export const Attempt = Schema.Struct({
  attemptID: AttemptID,
  /** Where the user signs in. */
  url: Schema.String,
  instructions: Schema.String,
  /** `auto` completes by itself; for `code` the user hands in the code that the sign-in page shows. */
  mode: Schema.Literals(["auto", "code"]),
  time: AttemptTime,
}).annotate({ identifier: "Integration.Attempt" })
export type Attempt = typeof Attempt.Type

export const AttemptStatus = Schema.Union([
  Schema.Struct({ status: Schema.Literal("pending"), time: AttemptTime }),
  Schema.Struct({ status: Schema.Literal("complete"), time: AttemptTime }),
  Schema.Struct({ status: Schema.Literal("failed"), message: Schema.String, time: AttemptTime }),
  Schema.Struct({ status: Schema.Literal("expired"), time: AttemptTime }),
]).annotate({ identifier: "Integration.AttemptStatus" })
export type AttemptStatus = typeof AttemptStatus.Type

const Updated = define({ type: "integration.updated", schema: {} })
const ConnectionUpdated = define({ type: "integration.connection.updated", schema: { integrationID: ID } })
export const Event = { Updated, ConnectionUpdated, Definitions: inventory(Updated, ConnectionUpdated) }
