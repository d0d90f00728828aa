// Runs a handler with the services of the request's location, which boots when this is its first request. A ticket boots
// nothing: whoever brings one has shown no credential, and a good one is for a terminal of a location that is up.
import * as LocationServiceMap from "@zodezidez/core/location-service-map"
import type { LocationServices } from "@zodezidez/core/location-services"
import { InvalidRequestError } from "@zodezidez/protocol/errors"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Effect, Layer, Schema } from "effect"
import * as HttpRouter from "effect/http/HttpRouter"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { ref } from "../location.ts"
import * as PtyTicket from "../pty-ticket.ts"

export class LocationMiddleware extends HttpApiMiddleware.Service<LocationMiddleware, { provides: LocationServices }>()(
  "@zodezidez/HttpApiLocation",
  { error: InvalidRequestError },
) {}

export const locationLayer = Layer.effect(
  LocationMiddleware,
  Effect.gen(function* () {
    const locations = yield* LocationServiceMap.Service
    const tickets = yield* PtyTicket.Service

    return LocationMiddleware.of(
      Effect.fnUntraced(function* (handle) {
        const request = yield* HttpServerRequest
        const reference = ref(request)
        const ticket = PtyTicket.ticketOf(request.url)
        if (ticket) {
          const { ptyID = "" } = yield* HttpRouter.params
          const isGood = (yield* tickets.consume({ ticket, ptyID, ...reference })) && (yield* locations.has(reference))
          if (!isGood) return HttpServerResponse.empty({ status: 403 })
        }
        if (reference.workspaceID && !Schema.is(WorkspaceID)(reference.workspaceID)) {
          return yield* new InvalidRequestError({ message: "Invalid workspace ID", field: "workspace" })
        }
        return yield* Effect.provide(handle, Layer.orDie(locations.get(reference)))
      }),
    )
  }),
)
