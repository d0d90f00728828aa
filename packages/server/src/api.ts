import { makeDefaultApi } from "@zodezidez/protocol/api"
import { LocationMiddleware } from "./middleware/location.ts"

/** The location API as it is served. */
export const Api = makeDefaultApi({ locationMiddleware: LocationMiddleware })
