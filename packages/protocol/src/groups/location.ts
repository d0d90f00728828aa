// Declares the routes for the location that a request resolves to.
import * as Location from "@zodezidez/schema/location"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import { describe, locationQueryOpenApi, LocationQuery as query } from "../declaration.ts"

/**
 * Declares one GET route that tells a client which location its query resolves to; the answer is
 * `Location.Info` itself, without the `response` wrapper, since the location is the whole result.
 */
export const LocationGroup = HttpApiGroup.make("server.location")
  .add(
    HttpApiEndpoint.get("location.get", "/api/location", { query, success: Location.Info }).annotateMerge(
      describe("v2.location.get", "Get location", "Resolve the requested location or the server default location."),
    ),
  )
  .annotateEndpointsMerge(locationQueryOpenApi)
