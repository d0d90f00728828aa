// Declares the routes for the skills of a location.
import { response } from "@zodezidez/schema/location"
import * as Skill from "@zodezidez/schema/skill"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import { describe, locationQueryOpenApi, LocationQuery as query, titled } from "../declaration.ts"

/**
 * Describes two endpoints over the skills of a location: a GET that reads the registered ones and
 * a POST that refreshes their discovery. Both use this one success schema, so a client can handle
 * the two answers with the same code. Neither declares an error of its own.
 */
const success = response(Schema.Array(Skill.Info))

export const SkillGroup = HttpApiGroup.make("server.skill")
  .annotateMerge(titled("skills", "Experimental skill routes."))
  .add(
    HttpApiEndpoint.get("skill.list", "/api/skill", { query, success }).annotateMerge(
      describe("v2.skill.list", "List skills", "Retrieve currently registered skills."),
    ),
    HttpApiEndpoint.post("skill.refresh", "/api/skill/refresh", { query, success }).annotateMerge(
      describe("v2.skill.refresh", "Refresh skills", "Refresh skill discovery after local skill files change."),
    ),
  )
  .annotateEndpointsMerge(locationQueryOpenApi)
