// Turns the headers of a request into authenticated ones just before it is sent. Credentials are held redacted and
// loaded anew for every request.
import { Config, ConfigProvider, Context, Data, Effect, Predicate, Redacted } from "effect"
import { Headers } from "effect/http"
import { Authentication, InvalidRequest, LLMError } from "../schema/errors.ts"
import type { LLMRequest } from "../schema/request.ts"

/**
 * `source` is a label or the name of a variable, and it ends up in the message, so never pass the
 * secret itself.
 */
export class MissingCredentialError extends Data.TaggedError("MissingCredentialError")<{ readonly source: string }> {
  override get message() {
    return `Missing auth credential: ${this.source}`
  }
}

export type AuthError = MissingCredentialError | Config.ConfigError | LLMError

/**
 * `headers` are those gathered so far; in a chain, each auth receives the result of the one
 * before.
 */
export interface AuthInput {
  readonly request: LLMRequest
  readonly method: string
  readonly url: string
  /** The very text that will be sent. */
  readonly body: string
  readonly headers: Headers.Headers
}

export interface Auth {
  /** Gives all headers to send. */
  readonly apply: (input: AuthInput) => Effect.Effect<Headers.Headers, AuthError>
  readonly andThen: (next: Auth) => Auth
  readonly orElse: (other: Auth) => Auth
  readonly pipe: <A>(f: (auth: Auth) => A) => A
}

export interface Credential {
  readonly load: Effect.Effect<Redacted.Redacted, AuthError>
  readonly orElse: (other: Credential) => Credential
  readonly bearer: () => Auth
  readonly header: (name: string) => Auth
  readonly pipe: <A>(f: (credential: Credential) => A) => A
}

type Secret = string | Redacted.Redacted
export type SecretSource = Secret | Config.Config<Secret> | Effect.Effect<Secret, AuthError>
type Source = SecretSource | Credential

export const custom = (apply: Auth["apply"]): Auth => {
  const auth: Auth = {
    apply,
    // The second auth sees the headers the first one returned, so order matters: Azure removes
    // authorization first and then adds its key.
    andThen: (next) => custom((input) => Effect.flatMap(apply(input), (headers) => next.apply({ ...input, headers }))),
    // The other auth starts from the original input, so nothing of the failed attempt remains. Any
    // failure in the error channel leads here, a config error as much as a missing credential, and
    // if both fail the second error is the one reported.
    orElse: (other) => custom((input) => Effect.catch(apply(input), () => other.apply(input))),
    pipe: (f) => f(auth),
  }
  return auth
}

/**
 * The secret is unwrapped only while the header is being written. `load` is an effect that runs on
 * each application, which is how a changed variable takes effect without a new model.
 */
const setHeader = (load: Credential["load"], name: string, prefix = "") =>
  custom((input) => Effect.map(load, (secret) => Headers.set(input.headers, name, prefix + Redacted.value(secret))))

export const effect = (load: Credential["load"]): Credential => {
  const credential: Credential = {
    load,
    // Falls back while loading, before any header exists, so the header name is chosen once for
    // the whole chain.
    orElse: (other) => effect(Effect.catch(load, () => other.load)),
    bearer: () => setHeader(load, "authorization", "Bearer "),
    header: (name) => setHeader(load, name),
    pipe: (f) => f(credential),
  }
  return credential
}

const redacted = (secret: Secret) => (typeof secret === "string" ? Redacted.make(secret) : secret)

export const value = (source: SecretSource, label = "value"): Credential => {
  const secret: Effect.Effect<Redacted.Redacted, AuthError> =
    typeof source === "string" || Redacted.isRedacted(source)
      ? Effect.succeed(redacted(source as Secret))
      : Effect.map(source as Effect.Effect<Secret, AuthError>, redacted)
  const missing = () => new MissingCredentialError({ source: label })
  // An empty secret is a missing one. Without this check, an empty key would be sent as a header,
  // and `orElse` would not go on to the next source.
  return effect(Effect.filterOrFail(secret, (secret) => Redacted.value(secret) !== "", missing))
}

/**
 * Undefined becomes the empty string, which fails on load. That makes an absent key a valid start
 * for a chain: `optional(undefined).orElse(config("X"))` ends up reading X.
 */
export const optional = (source: SecretSource | undefined, label = "optional value") => value(source ?? "", label)

/** An environment variable, as it stands when the request is made. */
export const config = (name: string): Credential => {
  // The runtime's default provider is a copy of the environment, made once, in which an empty variable is an unset one.
  const environment = () => ConfigProvider.fromEnv({ preserveEmptyStrings: true })
  // A config provider in the caller's context wins. Otherwise the environment is read afresh, with
  // empty variables preserved, so that `value` reports them as missing and not as unset.
  const read = Effect.contextWith((context: Context.Context<never>) =>
    Config.Redacted(name).parse(Context.getOrUndefined(context, ConfigProvider.ConfigProvider) ?? environment()),
  )
  return value(read, name)
}

/**
 * A credential is told from other sources by its `load` property alone.
 */
const isCredential = (source: Source): source is Credential => Predicate.hasProperty(source, "load")
const credentialOf = (source: Source) => (isCredential(source) ? source : value(source))

/**
 * The result can be called with name and source together, or with the name alone to get a function
 * awaiting the source, which suits `pipe`. With the prefix "Bearer ", name "x-own" and source
 * "mine" give `x-own: Bearer mine`.
 */
const headerAuth = (prefix: string) => {
  function build(name: string): (source: Source) => Auth
  function build(name: string, source: Source): Auth
  function build(name: string, source?: Source) {
    const from = (source: Source) => setHeader(credentialOf(source).load, name, prefix)
    return source === undefined ? from : from(source)
  }
  return build
}

export const bearer = (source: Source) => credentialOf(source).bearer()
export const apiKey = bearer
export const header = headerAuth("")
export const bearerHeader = headerAuth("Bearer ")
/**
 * Fixed values replace headers of the same name that are already set.
 */
export const headers = (fixed: Headers.Input) => custom((input) => Effect.succeed(Headers.setAll(input.headers, fixed)))
export const remove = (name: string) => custom((input) => Effect.succeed(Headers.remove(input.headers, name)))
/**
 * Leaves the headers as they are and cannot fail.
 */
export const none = custom((input) => Effect.succeed(input.headers))
export const passthrough = none

/**
 * Checks the shape only: an object with a function `apply` passes, whether or not it has the
 * combinators.
 */
export const isAuth = (value: unknown): value is Auth => Predicate.isObject(value) && Predicate.isFunction(value.apply)

/**
 * An `LLMError` passes through unchanged. A credential that could not be read becomes an invalid
 * request, and an empty or absent one an authentication failure of kind "missing".
 */
const toLLMError = (error: AuthError) => {
  if (error._tag !== "MissingCredentialError" && error._tag !== "ConfigError") return error
  const reason =
    error._tag === "ConfigError"
      ? new InvalidRequest({ message: `Failed to resolve auth config: ${error.message}` })
      : new Authentication({ message: error.message, kind: "missing" })
  return new LLMError({ module: "Auth", method: "apply", reason })
}

/**
 * Errors are translated here, at the outer end, so `orElse` inside a chain still works with the
 * original ones.
 */
export const toEffect = (auth: Auth) => (input: AuthInput) => Effect.mapError(auth.apply(input), toLLMError)
