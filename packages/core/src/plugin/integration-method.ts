// A way to connect an integration, from the form in which a plugin gives it to the one that the registry holds.
import { OAuth } from "@zodezidez/schema/credential"
import { Effect, Schema } from "effect"
import type { Authorization, Implementation, OAuthImplementation } from "../integration/draft.ts"

/** Plugins in promise form have no tasks to give: a promise, or the value itself, stands for one. */
const task = <A>(step: () => Effect.Effect<A, unknown, any>) =>
  Effect.suspend(() => {
    const result: unknown = step()
    return Effect.isEffect(result) ? result : Effect.tryPromise({ try: async () => result, catch: (error) => error })
  }) as Effect.Effect<A, unknown>

const toOAuth = ({ integrationID, method, authorize, refresh, label }: OAuthImplementation): OAuthImplementation => {
  const tokens = (step: () => Effect.Effect<OAuth, unknown>) =>
    Effect.flatMap(task(step), ({ refresh, access, expires, metadata }) => {
      const value = { type: "oauth", methodID: method.id, refresh, access, expires, ...(metadata && { metadata }) }
      // The schema's own complaint would quote the tokens.
      return Schema.is(OAuth)(value) ? Effect.succeed(value) : Effect.fail(new Error("The tokens have no valid form"))
    })

  const withTokens = (given: Authorization): Authorization =>
    given.mode === "auto"
      ? { ...given, callback: tokens(() => given.callback) }
      : { ...given, callback: (code) => tokens(() => given.callback(code)) }

  return {
    integrationID,
    method: { ...method, type: "oauth" },
    authorize: (inputs) => task(() => authorize(inputs)).pipe(Effect.map(withTokens)),
    refresh: refresh && ((value) => tokens(() => refresh(value))),
    label,
  }
}

export const toImplementation = (input: Implementation): Implementation => {
  if ("authorize" in input) return toOAuth(input)
  const { integrationID, method } = input
  return {
    integrationID,
    method: method.type === "env" ? { type: "env", names: method.names } : { type: "key", label: method.label },
  }
}
