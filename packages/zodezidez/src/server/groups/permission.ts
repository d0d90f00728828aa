// What the agent asks leave for before it goes on.
import { ID, ReplyBody, Request } from "@zodezidez/schema/v1/permission"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"
import { PermissionNotFoundError } from "../errors.ts"

/**
 * Declares the two routes by which a client sees and answers permission requests. The list takes
 * no request ID and gives whole Request values; the reply names one request by ID in the path and
 * carries the decision as a ReplyBody.
 */
const query = WorkspaceRoutingQuery

/**
 * Only the reply declares an error, since the list names no request and can answer with an empty
 * array. The key `requestID` must be spelled as in the path, because the segment is decoded under
 * it.
 */
export const PermissionApi = instanceApi(
  HttpApiGroup.make("permission")
    .annotateMerge(OpenApi.annotations({ title: "permission", description: "Experimental HttpApi permission routes." }))
    .add(
      HttpApiEndpoint.get("list", "/permission", {
        query,
        success: Schema.Array(Request).annotate({ description: "List of pending permissions" }),
      }).annotateMerge(
        describe(
          "permission.list",
          "List pending permissions",
          "Get all pending permission requests across all sessions.",
        ),
      ),
      HttpApiEndpoint.post("reply", "/permission/:requestID/reply", {
        params: { requestID: ID },
        query,
        payload: ReplyBody,
        success: Schema.Boolean.annotate({ description: "Permission processed successfully" }),
        error: PermissionNotFoundError,
      }).annotateMerge(
        describe(
          "permission.reply",
          "Respond to permission request",
          "Approve or deny a permission request from the AI assistant.",
        ),
      ),
    ),
)
