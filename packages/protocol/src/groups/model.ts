// Declares the routes for the models of a location.
import { response } from "@zodezidez/schema/location"
import * as Model from "@zodezidez/schema/model"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import { describe, locationQueryOpenApi, LocationQuery as query, titled } from "../declaration.ts"
import { ServiceUnavailableError } from "../errors.ts"

/**
 * Declares one GET route that lists the models of the requested location. Unlike the agent and
 * command lists it has a declared failure, `ServiceUnavailableError` with status 503, which
 * clients must handle. The order by release date is stated only in the description; the schema
 * does not enforce it.
 */
export const ModelGroup = HttpApiGroup.make("server.model")
  .annotateMerge(titled("models", "Experimental model routes."))
  .add(
    HttpApiEndpoint.get("model.list", "/api/model", {
      query,
      success: response(Schema.Array(Model.Info)),
      error: ServiceUnavailableError,
    }).annotateMerge(describe("v2.model.list", "List models", "Retrieve available models ordered by release date.")),
  )
  .annotateEndpointsMerge(locationQueryOpenApi)
