// Declares the routes for the agents of a location.
import * as Agent from "@zodezidez/schema/agent"
import { response } from "@zodezidez/schema/location"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import { describe, locationQueryOpenApi, LocationQuery as query } from "../declaration.ts"

/**
 * Declares one GET route that lists the agents of the requested location. The OpenAPI annotation
 * comes after `add` because it reaches only endpoints already in the group; it documents
 * `location` as a deep object, as in `location[directory]=...`.
 */
export const AgentGroup = HttpApiGroup.make("server.agent")
  .add(
    HttpApiEndpoint.get("agent.list", "/api/agent", {
      query,
      success: response(Schema.Array(Agent.Info)),
    }).annotateMerge(describe("v2.agent.list", "List agents", "Retrieve currently registered agents.")),
  )
  .annotateEndpointsMerge(locationQueryOpenApi)
