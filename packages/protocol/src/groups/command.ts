// Declares the routes for the slash commands of a location.
import * as Command from "@zodezidez/schema/command"
import { response } from "@zodezidez/schema/location"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import { describe, locationQueryOpenApi, LocationQuery as query, titled } from "../declaration.ts"

/**
 * Declares one GET route that lists the commands of the requested location, wrapped by `response`
 * like the other location-bound lists. Keep `annotateEndpointsMerge` last: an endpoint added after
 * it would be documented without the deep-object form of the `location` parameter.
 */
export const CommandGroup = HttpApiGroup.make("server.command")
  .annotateMerge(titled("commands", "Experimental command routes."))
  .add(
    HttpApiEndpoint.get("command.list", "/api/command", {
      query,
      success: response(Schema.Array(Command.Info)),
    }).annotateMerge(describe("v2.command.list", "List commands", "Retrieve currently registered commands.")),
  )
  .annotateEndpointsMerge(locationQueryOpenApi)
