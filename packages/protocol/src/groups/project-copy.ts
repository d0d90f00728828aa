// Declares the routes for making, removing and refreshing the copies of a project.
import { optional } from "@zodezidez/schema/base"
import * as ProjectCopy from "@zodezidez/schema/project-copy"
import { ProjectID } from "@zodezidez/schema/project-id"
import { Schema, Struct } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { locationQueryOpenApi, LocationQuery as query, titled } from "../declaration.ts"

/**
 * Describes three HTTP endpoints over the copies of one project: their paths, inputs, outputs and
 * failures, with no handling code. Each endpoint spreads the same base object, so each takes the
 * project from the path, the location from the query, and fails with the one error declared here,
 * sent as status 400. The group collects the endpoints and then annotates them together with the
 * location query's OpenAPI details.
 */
export class ProjectCopyError extends Schema.Error<ProjectCopyError>("ProjectCopyError")(
  {
    name: Schema.tag("ProjectCopyError"),
    data: Schema.Struct({
      message: Schema.String,
      /** The copy holds work that only a forced removal throws away. */
      forceRequired: optional(Schema.Boolean),
    }),
  },
  { httpApiStatus: 400 },
) {}

/**
 * Spread first into each endpoint, so a key written after the spread would replace the one given
 * here.
 */
const common = { params: { projectID: ProjectID }, query, error: ProjectCopyError }

/**
 * Create and remove share a path and differ by method. Their bodies leave out projectID, which the
 * path already carries, so the two cannot disagree; create also takes no sourceDirectory from the
 * body. Remove and refresh declare no success schema, so they answer without content.
 */
export const ProjectCopyGroup = HttpApiGroup.make("server.projectCopy")
  .annotateMerge(titled("projectCopy", "Project copy management routes."))
  .add(
    HttpApiEndpoint.post("projectCopy.create", "/experimental/project/:projectID/copy", {
      ...common,
      payload: Schema.Struct(Struct.omit(ProjectCopy.CreateInput.fields, ["projectID", "sourceDirectory"])),
      success: ProjectCopy.Copy,
    }).annotateMerge(OpenApi.annotations({ identifier: "v2.projectCopy.create" })),
    HttpApiEndpoint.delete("projectCopy.remove", "/experimental/project/:projectID/copy", {
      ...common,
      payload: Schema.Struct(Struct.omit(ProjectCopy.RemoveInput.fields, ["projectID"])),
    }).annotateMerge(OpenApi.annotations({ identifier: "v2.projectCopy.remove" })),
    HttpApiEndpoint.post("projectCopy.refresh", "/experimental/project/:projectID/copy/refresh", {
      ...common,
    }).annotateMerge(OpenApi.annotations({ identifier: "v2.projectCopy.refresh" })),
  )
  .annotateEndpointsMerge(locationQueryOpenApi)
