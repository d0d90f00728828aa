// Names a copy of a project. The copies themselves are made through the location API.
import { optional } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"

/**
 * Declares one POST route that answers with a name for a copy of the project in the path.
 * `context` is optional, so a body of {} passes and whoever serves the route must cope without it.
 * The group's key is projectCopyName, by which handlers are bound to it, while the published title
 * is projectCopy; changing one does not change the other.
 */
export const ProjectCopyNameApi = instanceApi(
  HttpApiGroup.make("projectCopyName")
    .annotateMerge(OpenApi.annotations({ title: "projectCopy", description: "Project copy naming routes." }))
    .add(
      HttpApiEndpoint.post("generateName", "/experimental/project/:projectID/copy/generate-name", {
        params: { projectID: ProjectID },
        query: WorkspaceRoutingQuery,
        payload: Schema.Struct({ context: optional(Schema.String) }),
        success: Schema.Struct({ name: Schema.String }),
      }).annotateMerge(
        describe(
          "experimental.projectCopy.generateName",
          "Generate project copy name",
          "Generate a short name for a project copy from task context.",
        ),
      ),
    ),
)
