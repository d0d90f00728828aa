// Declares the routes for permission requests, their replies, and the permissions that were saved.
import * as Agent from "@zodezidez/schema/agent"
import { optional } from "@zodezidez/schema/base"
import { response } from "@zodezidez/schema/location"
import * as Permission from "@zodezidez/schema/permission"
import * as PermissionSaved from "@zodezidez/schema/permission-saved"
import { ProjectID } from "@zodezidez/schema/project-id"
import { SessionID } from "@zodezidez/schema/session-id"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import type * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { data, describe, type Gate, LocationQuery, locationQueryOpenApi, titled } from "../declaration.ts"
import { PermissionNotFoundError, SessionNotFoundError } from "../errors.ts"

/**
 * Declares two sets of permission routes with different gates. The first three, for pending
 * requests across a location and for saved permissions, get the location gate through the group.
 * The four under a session each carry the session gate themselves. The order of the chain keeps
 * them apart: group middleware covers only endpoints added before it, so moving
 * `.middleware(location)` to the end would put the location gate on the session routes too.
 * `delete` is a reserved word and cannot be unpacked here like `get` and `post`.
 */
const { get, post } = HttpApiEndpoint
/**
 * For the routes that name a session but no request yet: creating and listing.
 */
const session = { params: { sessionID: SessionID }, error: SessionNotFoundError }
/**
 * For the routes that name one request. Both errors have status 404, so a client tells them apart
 * by `_tag`. `as const` keeps the error list a tuple of these two classes.
 */
const request = {
  params: { sessionID: SessionID, requestID: Permission.ID },
  error: [SessionNotFoundError, PermissionNotFoundError],
} as const
/**
 * Used by both lists of pending requests: the one for a location wraps it with `response`, the one
 * for a session with `data`.
 */
const Requests = Schema.Array(Permission.Request)
/**
 * Taken from the request schema so that the payload for creating one follows any change to these
 * fields. The payload differs in that `id` is optional and an optional `agent` is added; the
 * session comes from the path.
 */
const { action, resources, save, metadata, source } = Permission.Request.fields

/**
 * The OpenAPI annotation for `location` is merged into a single endpoint because no other route
 * here declares that query. The saved permissions take no location query but still pass the
 * location gate; leaving out `projectID` lists them without the project filter. Creating answers
 * with an `effect` beside the id, because a request is evaluated first and may not need approval.
 * A reply has no success body.
 */
export const makePermissionGroup = <I extends HttpApiMiddleware.AnyId, S, J extends HttpApiMiddleware.AnyId, T>(
  location: Gate<I, S>,
  sessionLocation: Gate<J, T>,
) =>
  HttpApiGroup.make("server.permission")
    .annotateMerge(titled("permissions", "Experimental permission routes."))
    .add(
      get("permission.request.list", "/api/permission/request", { query: LocationQuery, success: response(Requests) })
        .annotateMerge(locationQueryOpenApi)
        .annotateMerge(
          describe(
            "v2.permission.request.list",
            "List pending permission requests",
            "Retrieve pending permission requests for a location.",
          ),
        ),
      get("permission.saved.list", "/api/permission/saved", {
        query: { projectID: Schema.optionalKey(ProjectID) },
        success: data(Schema.Array(PermissionSaved.Info)),
      }).annotateMerge(
        describe(
          "v2.permission.saved.list",
          "List saved permissions",
          "Retrieve saved permissions, optionally filtered by project.",
        ),
      ),
      HttpApiEndpoint.delete("permission.saved.remove", "/api/permission/saved/:id", {
        params: { id: PermissionSaved.ID },
      }).annotateMerge(
        describe("v2.permission.saved.remove", "Remove saved permission", "Remove a saved permission by ID."),
      ),
    )
    .middleware(location)
    .add(
      post("session.permission.create", "/api/session/:sessionID/permission", {
        ...session,
        payload: Schema.Struct({
          id: optional(Permission.ID),
          action,
          resources,
          save,
          metadata,
          source,
          agent: optional(Agent.ID),
        }),
        success: data(Schema.Struct({ id: Permission.ID, effect: Permission.Effect })),
      })
        .middleware(sessionLocation)
        .annotateMerge(
          describe(
            "v2.session.permission.create",
            "Create permission request",
            "Evaluate and, when approval is required, create a permission request for a session.",
          ),
        ),
      get("session.permission.list", "/api/session/:sessionID/permission", { ...session, success: data(Requests) })
        .middleware(sessionLocation)
        .annotateMerge(
          describe(
            "v2.session.permission.list",
            "List session permission requests",
            "Retrieve pending permission requests owned by a session.",
          ),
        ),
      get("session.permission.get", "/api/session/:sessionID/permission/:requestID", {
        ...request,
        success: data(Permission.Request),
      })
        .middleware(sessionLocation)
        .annotateMerge(
          describe(
            "v2.session.permission.get",
            "Get permission request",
            "Retrieve a pending permission request owned by a session.",
          ),
        ),
      post("session.permission.reply", "/api/session/:sessionID/permission/:requestID/reply", {
        ...request,
        payload: Schema.Struct({ reply: Permission.Reply, message: optional(Schema.String) }),
      })
        .middleware(sessionLocation)
        .annotateMerge(
          describe(
            "v2.session.permission.reply",
            "Reply to pending permission request",
            "Respond to a pending permission request owned by a session.",
          ),
        ),
    )
