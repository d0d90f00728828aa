// Runs a handler with the services of the location in which the session of its path is stored, whatever the request names.
import * as LocationServiceMap from "@zodezidez/core/location-service-map"
import type { LocationServices } from "@zodezidez/core/location-services"
import { AskedAt } from "@zodezidez/core/session"
import * as SessionStore from "@zodezidez/core/session/store"
import { InvalidRequestError, SessionNotFoundError } from "@zodezidez/protocol/errors"
import { SessionID } from "@zodezidez/schema/session-id"
import { Effect, Layer, Schema } from "effect"
import * as HttpRouter from "effect/http/HttpRouter"
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { sessionNotFound } from "../session-errors.ts"

export class SessionLocationMiddleware extends HttpApiMiddleware.Service<
  SessionLocationMiddleware,
  { provides: LocationServices }
>()("@zodezidez/HttpApiSessionLocation", { error: [InvalidRequestError, SessionNotFoundError] }) {}

const isSessionID = Schema.is(SessionID)

export const sessionLocationLayer = Layer.effect(
  SessionLocationMiddleware,
  Effect.gen(function* () {
    const locations = yield* LocationServiceMap.Service
    const store = yield* SessionStore.Service

    return SessionLocationMiddleware.of(
      Effect.fnUntraced(function* (handle) {
        // Before the location boots, and the body is read.
        const asked = performance.now()
        const { sessionID } = yield* HttpRouter.params
        if (!isSessionID(sessionID)) {
          return yield* new InvalidRequestError({ message: "Invalid session ID", field: "sessionID" })
        }
        const session = (yield* store.get(sessionID)) ?? (yield* sessionNotFound({ sessionID }))
        const place = (yield* store.place(session)) ?? session.location
        return yield* Effect.provide(Effect.provideService(handle, AskedAt, asked), Layer.orDie(locations.get(place)))
      }),
    )
  }),
)
