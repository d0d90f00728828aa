// Binds the declared location API to this server's middleware, which finds the location of a request.
import { makeDefaultApi } from "@zodezidez/protocol/api"
import { LocationMiddleware } from "./middleware/location.ts"
import { SessionLocationMiddleware } from "./middleware/session-location.ts"

export const gates = { locationMiddleware: LocationMiddleware, sessionLocationMiddleware: SessionLocationMiddleware }

/** The location API as it is served. */
export const Api = makeDefaultApi(gates)
