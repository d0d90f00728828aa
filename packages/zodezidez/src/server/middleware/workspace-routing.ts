// Chooses where a request is served: in a directory here, or by the server of its workspace. Nothing boots for it: that
// is left to the next step.
import { Flag } from "@zodezidez/core/flag/flag"
import { SessionID } from "@zodezidez/schema/session-id"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { decodeDirectory } from "@zodezidez/server/location"
import * as RequestUrl from "@zodezidez/server/request-url"
import { Context, Effect, Layer, Schema } from "effect"
import * as HttpRouter from "effect/http/HttpRouter"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import * as Workspace from "../../control-plane/workspace.ts"
import * as Session from "../../session/session.ts"
import { proxyRemote } from "../workspace/forward.ts"
import { isLocalWorkspaceRoute } from "../workspace/rules.ts"

/**
 * What the routing found out, for the steps after it: the instance middleware loads the directory
 * and hands the workspace on to the handler.
 */
export class WorkspaceRouteContext extends Context.Service<
  WorkspaceRouteContext,
  { readonly directory: string; readonly workspaceID?: WorkspaceID | undefined }
>()("@zodezidez/ExperimentalHttpApiWorkspaceRouteContext") {}

/**
 * Has to run outside the instance middleware, which requires the context that this one provides.
 */
export class WorkspaceRoutingMiddleware extends HttpApiMiddleware.Service<
  WorkspaceRoutingMiddleware,
  { provides: WorkspaceRouteContext }
>()("@zodezidez/ExperimentalHttpApiWorkspaceRouting") {}

export const unknownWorkspace = (id: string) =>
  HttpServerResponse.text(`Workspace not found: ${id}`, { status: 500, contentType: "text/plain; charset=utf-8" })

const make = Effect.gen(function* () {
  const sessions = yield* Session.Service
  const workspaces = yield* Workspace.Service
  // Read once, when the layer is built, like the two services; the rest is worked out anew for
  // each request.
  const own = Flag.ZODEZIDEZ_WORKSPACE_ID

  /** The session that the route is about. A failed read is no "not found": the work would go on in another folder. */
  const session = Effect.gen(function* () {
    const { sessionID } = yield* HttpRouter.params
    // A route without a session ends here too, as does an id of the wrong form: both are routed by
    // the request alone.
    if (!Schema.is(SessionID)(sessionID)) return undefined
    return yield* Effect.catchTag(sessions.get(sessionID), "NotFoundError", () => Effect.undefined)
  })

  return WorkspaceRoutingMiddleware.of(
    Effect.fnUntraced(function* (handle) {
      const { method, url, headers } = yield* HttpServerRequest
      const query = RequestUrl.query(url)
      const known = yield* session
      const serve = (directory: string, workspaceID?: WorkspaceID) =>
        Effect.provideService(handle, WorkspaceRouteContext, { directory, workspaceID })
      // An empty value counts as none, which is why this is no "??": with "?directory=" and an
      // empty header the process's own directory is left.
      const directory =
        known?.directory || query.get("directory") || decodeDirectory(headers["x-zodezidez-directory"]) || process.cwd()

      // The server of a workspace has none of its own.
      if (own) return yield* serve(directory, WorkspaceID.make(own))
      // The session's workspace comes before the one in the query, because the work belongs where
      // the session is.
      const id = known?.workspaceID ?? query.get("workspace")
      if (!id) return yield* serve(directory)

      // An id of the wrong form is not looked up, and gets the same answer as one that nobody
      // knows.
      const workspace = Schema.is(WorkspaceID)(id) ? yield* workspaces.get(id) : undefined
      if (!workspace) return unknownWorkspace(id)
      // Such a route stays in the directory found above, even when the workspace has its target
      // elsewhere.
      if (isLocalWorkspaceRoute(method, RequestUrl.path(url))) return yield* serve(directory, workspace.id)
      const target = yield* workspaces.target(workspace)
      // The target replaces the directory of the request: "?workspace=wrk_local&directory=/query"
      // is served in the workspace's directory, not in "/query".
      if (target.type === "local") return yield* serve(target.directory, workspace.id)
      // The handler is not run here at all, so no instance boots on this side for a remote
      // workspace.
      return yield* proxyRemote(workspaces, workspace.id, target)
    }),
  )
})

export const layer = Layer.effect(WorkspaceRoutingMiddleware, make)
