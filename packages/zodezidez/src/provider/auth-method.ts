// The ways to sign in to a provider, as clients are told about them.
import { optional } from "@zodezidez/schema/base"
import type { AuthMethod, Prompt } from "@zodezidez-ai/plugin"
import { Schema } from "effect"

const prompt = {
  key: Schema.String,
  message: Schema.String,
  /** The prompt applies only when an earlier answer equals the value, or differs from it. */
  when: optional(Schema.Struct({ key: Schema.String, op: Schema.Literals(["eq", "neq"]), value: Schema.String })),
}

const ProviderAuthPrompt = Schema.Union([
  Schema.Struct({ type: Schema.Literal("text"), ...prompt, placeholder: optional(Schema.String) }),
  Schema.Struct({
    type: Schema.Literal("select"),
    ...prompt,
    options: Schema.Array(Schema.Struct({ label: Schema.String, value: Schema.String, hint: optional(Schema.String) })),
  }),
])

export const ProviderAuthMethod = Schema.Struct({
  type: Schema.Literals(["oauth", "api"]),
  label: Schema.String,
  prompts: optional(Schema.Array(ProviderAuthPrompt)),
}).annotate({ identifier: "ProviderAuthMethod" })
export type ProviderAuthMethod = typeof ProviderAuthMethod.Type

/** By the provider's id. */
export const Methods = Schema.Record(Schema.String, Schema.Array(ProviderAuthMethod))
export type Methods = typeof Methods.Type

const encode = Schema.encodeUnknownSync(Schema.Array(ProviderAuthMethod))

const withoutEmptyPlaceholder = (prompt: Prompt) =>
  prompt.type === "text" ? { ...prompt, placeholder: prompt.placeholder || undefined } : prompt

/** Leaves out what only the plugin can use. Throws when a plugin declares something other than methods. */
export const describeMethods = (methods: ReadonlyArray<AuthMethod>): ReadonlyArray<ProviderAuthMethod> =>
  encode(methods.map((method) => ({ ...method, prompts: method.prompts?.map(withoutEmptyPlaceholder) })))
