// Declares the routes for the references of a location.
import { response } from "@zodezidez/schema/location"
import * as Reference from "@zodezidez/schema/reference"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import { describe, locationQueryOpenApi, LocationQuery as query, titled } from "../declaration.ts"

/**
 * Describes a single read endpoint that lists the references of the location given in the query,
 * as an array passed through the `response` helper. It declares no error of its own, and the
 * location's OpenAPI details are merged after the endpoint has been added, so that they reach it.
 */
export const ReferenceGroup = HttpApiGroup.make("server.reference")
  .annotateMerge(titled("reference", "Location-scoped project references."))
  .add(
    HttpApiEndpoint.get("reference.list", "/api/reference", {
      query,
      success: response(Schema.Array(Reference.Info)),
    }).annotateMerge(
      describe("v2.reference.list", "List references", "List references available in the requested location."),
    ),
  )
  .annotateEndpointsMerge(locationQueryOpenApi)
