// Signs the user in to model providers, by the methods that plugins offer, and stores the credentials that come of it.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { optional } from "@zodezidez/schema/base"
import type { AuthMethod, Authorization, OAuthResult } from "@zodezidez-ai/plugin"
import { Context, Effect, Layer, Schema } from "effect"
import * as Auth from "../auth/index.ts"
import * as EffectBridge from "../effect/bridge.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as Plugin from "../plugin/index.ts"
import { describeMethods, type Methods, type ProviderAuthMethod } from "./auth-method.ts"

export { Methods, ProviderAuthMethod } from "./auth-method.ts"

/**
 * The part of a plugin's authorization that clients get to see. Its callback is a function and
 * stays behind in the instance's state.
 */
export const ProviderAuthAuthorization = Schema.Struct({
  url: Schema.String,
  /** "auto" completes by itself, for "code" the user brings back a code. */
  method: Schema.Literals(["auto", "code"]),
  instructions: Schema.String,
}).annotate({ identifier: "ProviderAuthAuthorization" })
export type ProviderAuthAuthorization = typeof ProviderAuthAuthorization.Type

/**
 * Position in the provider's own list, counted from 0. The schema accepts any finite number; one
 * that is no position, such as -1 or 1.5, ends in `MethodUnknown`.
 */
const method = Schema.Finite.annotate({ description: "Auth method index" })

export const AuthorizeInput = Schema.Struct({
  method,
  inputs: optional(Schema.Record(Schema.String, Schema.String)).annotate({ description: "Prompt inputs" }),
})
export type AuthorizeInput = typeof AuthorizeInput.Type

/**
 * The code is optional here because only the pending sign-in tells whether one is needed.
 */
export const CallbackInput = Schema.Struct({
  method,
  code: optional(Schema.String).annotate({ description: "OAuth authorization code" }),
})
export type CallbackInput = typeof CallbackInput.Type

/** No plugin offers the provider, or it has no method of that index. */
export class MethodUnknown extends Schema.TaggedError<MethodUnknown>()("ProviderAuthMethodUnknown", {
  providerID: Schema.String,
}) {}

/** No sign-in to the provider has begun. */
export class OauthMissing extends Schema.TaggedError<OauthMissing>()("ProviderAuthOauthMissing", {
  providerID: Schema.String,
}) {}

/**
 * The pending sign-in wants a code and got none, or an empty one. It stays pending, so the call
 * can be repeated with the code.
 */
export class OauthCodeMissing extends Schema.TaggedError<OauthCodeMissing>()("ProviderAuthOauthCodeMissing", {
  providerID: Schema.String,
}) {}

/**
 * The plugin reported no success, or its result holds no credential that fits the schema. Nothing
 * is stored.
 */
export class OauthCallbackFailed extends Schema.TaggedError<OauthCallbackFailed>()(
  "ProviderAuthOauthCallbackFailed",
  {},
) {}

/** A plugin refuses the answer to one of its prompts. */
export class ValidationFailed extends Schema.TaggedError<ValidationFailed>()("ProviderAuthValidationFailed", {
  field: Schema.String,
  message: Schema.String,
}) {}

type ForProvider<Input> = Input & { readonly providerID: string }

/** Every operation is about the current instance. What a plugin's code throws is a defect. */
export interface Interface {
  /**
   * A provider whose methods can't be described is missing from the answer.
   */
  readonly methods: () => Effect.Effect<Methods>
  /** Begins a sign-in, in place of one that is pending. Gives nothing for methods that only ask for a key. */
  readonly authorize: (
    input: ForProvider<AuthorizeInput>,
  ) => Effect.Effect<ProviderAuthAuthorization | undefined, MethodUnknown | ValidationFailed>
  /** Waits for the pending sign-in, whichever method it is of, and stores the credential. */
  readonly callback: (
    input: ForProvider<CallbackInput>,
  ) => Effect.Effect<void, OauthMissing | OauthCodeMissing | OauthCallbackFailed | Auth.AuthError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/ProviderAuth") {}

/**
 * Checks only answers to text prompts that were actually given, and stops at the first refusal. A
 * missing answer is no error.
 */
const validate = (declared: AuthMethod, answers: Readonly<Record<string, string>> = {}) => {
  for (const prompt of declared.prompts ?? []) {
    // `hasOwn` keeps a prompt key such as `constructor` from matching something inherited by the
    // answers object.
    if (prompt.type !== "text" || !Object.hasOwn(answers, prompt.key)) continue
    // The plugin returns a message to refuse. `undefined` and an empty string both count as
    // acceptance.
    const message = prompt.validate?.(answers[prompt.key]!)
    if (message) return Effect.fail(new ValidationFailed({ field: prompt.key, message }))
  }
  return Effect.void
}

/**
 * Plugin results are typed but not checked at runtime, so this tests the real value. It also
 * rejects `undefined`, which lets `callback` treat a missing and a malformed credential alike.
 */
const isCredential = Schema.is(Auth.Info)

/** Of a result that brings both kinds of credential, the OAuth tokens remain. */
const credentialOf = (result: OAuthResult | undefined): Auth.Info | undefined => {
  if (result?.type !== "success") return undefined
  if ("refresh" in result) {
    // The provider named by the plugin is dropped, as the credential is stored under the id the
    // caller gave. `type` has to follow the spread, which still carries "success".
    const { provider: _, ...tokens } = result
    return { ...tokens, type: "oauth" }
  }
  const { key, metadata } = result
  // An empty key is no credential.
  if (!key) return undefined
  // `metadata` is added only when present, so the credential never has the key with an undefined
  // value.
  return { type: "api", key, ...(metadata && { metadata }) }
}

const make = Effect.gen(function* () {
  const auth = yield* Auth.Service
  const plugins = yield* Plugin.Service

  // Kept per instance and in memory only. `pending` is keyed by provider, so a provider has at
  // most one sign-in under way, and a new one replaces it.
  const state = yield* InstanceState.make(
    Effect.fn("ProviderAuth.state")(function* () {
      // Plugins without a provider to sign in to drop out. The map built from the rest keeps the
      // last entry for a provider, so with plugins for a, b and a again, the second a counts.
      const hooks = (yield* plugins.list()).flatMap((each) => (each.auth?.provider ? [each.auth] : []))
      return {
        methods: new Map(hooks.map((each) => [each.provider, each.methods])),
        pending: new Map<string, Authorization>(),
      }
    }),
  )

  const methods = Effect.fn("ProviderAuth.methods")(function* () {
    const described: Array<[string, ReadonlyArray<ProviderAuthMethod>]> = []
    for (const [providerID, declared] of (yield* InstanceState.get(state)).methods) {
      // Describing throws on a malformed declaration. Catching it for each provider means that one
      // bad plugin costs a log entry and not the whole list.
      yield* Effect.try(() => described.push([providerID, describeMethods(declared)])).pipe(
        Effect.catch(({ cause }) =>
          Effect.logError("plugin declares unusable sign-in methods", { providerID, error: errorMessage(cause) }),
        ),
      )
    }
    return Object.fromEntries(described)
  })

  // The order matters: an unknown method, a key method or a refused answer returns before the
  // plugin is called, and leaves an earlier pending sign-in as it was.
  const authorize: Interface["authorize"] = Effect.fn("ProviderAuth.authorize")(function* (input) {
    const { methods, pending } = yield* InstanceState.get(state)
    // An unknown provider and an index outside its list both give `undefined` here. With two
    // methods, index 2 is already unknown.
    const declared = methods.get(input.providerID)?.[input.method]
    if (!declared) return yield* new MethodUnknown({ providerID: input.providerID })
    if (declared.type !== "oauth") return undefined
    yield* validate(declared, input.inputs)
    const authorization = yield* EffectBridge.fromPromise(() => declared.authorize(input.inputs))
    // Reached only when the plugin's promise has resolved, so a failed start doesn't displace the
    // earlier sign-in.
    pending.set(input.providerID, authorization)
    // Picks the fields one by one so that the callback isn't handed out.
    const { url, method, instructions } = authorization
    return { url, method, instructions }
  })

  // Finds the sign-in by provider alone, so `authorize` must have run for it in the same instance.
  const callback: Interface["callback"] = Effect.fn("ProviderAuth.callback")(function* ({ providerID, code }) {
    // Looks the entry up without removing it, which is what allows another try after a missing
    // code.
    const pending = (yield* InstanceState.get(state)).pending.get(providerID)
    if (!pending) return yield* new OauthMissing({ providerID })
    if (pending.method === "code" && !code) return yield* new OauthCodeMissing({ providerID })
    // For "auto" this waits as long as the plugin takes to learn the outcome. For "code" the check
    // above guarantees a non-empty code.
    const result = yield* EffectBridge.fromPromise(() =>
      pending.method === "code" ? pending.callback(code!) : pending.callback(),
    )
    const credential = credentialOf(result)
    // Also catches values the types allow but the schema doesn't, such as an `expires` of NaN,
    // before anything is written.
    if (!isCredential(credential)) return yield* new OauthCallbackFailed()
    yield* auth.set(providerID, credential)
  })

  return Service.of({ methods, authorize, callback })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [Auth.node, Plugin.node] })
export const use = serviceUse(Service)
