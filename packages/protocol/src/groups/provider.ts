// Declares the routes for the model providers of a location.
import { response } from "@zodezidez/schema/location"
import * as Provider from "@zodezidez/schema/provider"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import { describe, locationQueryOpenApi, LocationQuery as query, titled } from "../declaration.ts"
import { ProviderNotFoundError, ServiceUnavailableError } from "../errors.ts"

/**
 * Describes two read endpoints, one for the whole list of providers and one for a single provider
 * by ID, with no handling code. Both take the location query and pass the schema of their answer
 * through the same `response` helper. Either can report that the service is unavailable, but only
 * the lookup by ID can report an unknown provider. The location query's OpenAPI details are merged
 * last, because that step reaches only endpoints already in the group.
 */
export const ProviderGroup = HttpApiGroup.make("server.provider")
  .annotateMerge(titled("providers", "Experimental provider routes."))
  .add(
    HttpApiEndpoint.get("provider.list", "/api/provider", {
      query,
      success: response(Schema.Array(Provider.Info)),
      error: ServiceUnavailableError,
    }).annotateMerge(
      describe(
        "v2.provider.list",
        "List providers",
        "Retrieve active AI providers so clients can show provider availability and configuration.",
      ),
    ),
    HttpApiEndpoint.get("provider.get", "/api/provider/:providerID", {
      params: { providerID: Provider.ID },
      query,
      success: response(Provider.Info),
      error: [ProviderNotFoundError, ServiceUnavailableError],
    }).annotateMerge(
      describe(
        "v2.provider.get",
        "Get provider",
        "Retrieve a single AI provider so clients can inspect its availability and endpoint settings.",
      ),
    ),
  )
  .annotateEndpointsMerge(locationQueryOpenApi)
