// Answers the routes for model providers and signing in to them.
import * as ModelFeed from "@zodezidez/core/model-feed"
import { Effect, Schema } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import type * as Auth from "../../auth/index.ts"
import * as Config from "../../config/config.ts"
import * as ProviderAuth from "../../provider/auth.ts"
import { listAll } from "../../provider/listing.ts"
import * as Provider from "../../provider/provider.ts"
import { ProviderApi, ProviderAuthError } from "../groups/provider.ts"

type SignInFailure =
  | ProviderAuth.OauthMissing
  | ProviderAuth.OauthCodeMissing
  | ProviderAuth.OauthCallbackFailed
  | ProviderAuth.ValidationFailed
  | Auth.AuthError

/** What the client is told besides the name of the failure. */
const details = (failure: SignInFailure) => {
  // A failed callback and a failed store fall to the default and tell the client nothing more. A
  // new failure that has details for the client needs a case here.
  switch (failure._tag) {
    case "ProviderAuthOauthMissing":
    case "ProviderAuthOauthCodeMissing":
      return { providerID: failure.providerID }
    case "ProviderAuthValidationFailed":
      return { field: failure.field, message: failure.message }
    default:
      return {}
  }
}

/**
 * The tag of a failure serves as its public name, so renaming a tag changes what clients receive.
 * `AuthError` is the exception and goes out as "BadRequest".
 */
export const mapProviderAuthError = (failure: SignInFailure) =>
  new ProviderAuthError({
    name: failure._tag === "AuthError" ? "BadRequest" : failure._tag,
    data: details(failure),
  })

/**
 * Parses the text and checks its shape in one step, so broken JSON and a wrong field fail in the
 * same way.
 */
const decodeAuthorize = Schema.decodeEffect(Schema.fromJsonString(ProviderAuth.AuthorizeInput))

export const providerHandlers = HttpApiBuilder.group(
  ProviderApi,
  "provider",
  Effect.fnUntraced(function* (handlers) {
    const config = yield* Config.Service
    const feed = yield* ModelFeed.Service
    const provider = yield* Provider.Service
    const signIn = yield* ProviderAuth.Service
    return handlers
      .handleAll({
        list: Effect.fn("ProviderHttpApi.list")(function* () {
          // Puts together the known providers from the feed, the connected ones and the project's
          // settings.
          const listing = listAll(yield* feed.get(), yield* provider.list(), yield* config.get())
          // The listing is plain JSON, and too long to be checked on every request.
          return HttpServerResponse.jsonUnsafe(listing)
        }),
        auth: Effect.fn("ProviderHttpApi.auth")(() => signIn.methods()),
        callback: Effect.fn("ProviderHttpApi.callback")(function* ({ params, payload }) {
          // The log entry has to come before the mapping: afterwards the tag is gone, and the
          // client's answer does not hold the cause. Failures other than `AuthError` are not
          // logged here.
          yield* signIn.callback({ ...params, ...payload }).pipe(
            Effect.tapErrorTag("AuthError", (error) => Effect.logError("failed to store a credential", error)),
            Effect.mapError(mapProviderAuthError),
          )
          return true
        }),
      })
      .handleRaw(
        "authorize",
        Effect.fn("ProviderHttpApi.authorizeRaw")(function* ({ request, params }) {
          // The route is raw, so the body is read and decoded by hand. Whatever is wrong with its
          // content becomes a "BadRequest" without details, while a failure to read it is a defect
          // that this mapping does not touch.
          const input = yield* Effect.mapError(
            Effect.flatMap(Effect.orDie(request.text), decodeAuthorize),
            () => new ProviderAuthError({ name: "BadRequest", data: {} }),
          )
          // An unknown method is turned into a defect first, because `SignInFailure` has no such
          // member and the mapping could not take it.
          const authorization = yield* signIn
            .authorize({ ...params, ...input })
            .pipe(
              Effect.catchTag("ProviderAuthMethodUnknown", Effect.die),
              Effect.mapError(mapProviderAuthError),
              Effect.withSpan("ProviderHttpApi.authorize"),
            )
          // JSON has no `undefined`, so a method that needs no authorization is answered with
          // null.
          return authorization ?? null
        }),
      )
  }),
)
