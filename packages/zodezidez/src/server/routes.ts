// Puts the HTTP application together: the declared routes with their handlers, what surrounds every route, and the
// services below them.

import * as NodeHttpServer from "@effect/platform-node/NodeHttpServer"
import * as MoveSession from "@zodezidez/core/control-plane/move-session"
import * as Database from "@zodezidez/core/database"
import { httpClient } from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { memoMap } from "@zodezidez/core/effect/memo-map"
import * as Event from "@zodezidez/core/event"
import * as LocationServiceMap from "@zodezidez/core/location-service-map"
import * as Observability from "@zodezidez/core/observability"
import * as PermissionSaved from "@zodezidez/core/permission/saved"
import * as SessionV2 from "@zodezidez/core/session"
import * as SessionExecution from "@zodezidez/core/session/execution"
import * as SessionExecutionLocal from "@zodezidez/core/session/execution-local"
import * as SessionStore from "@zodezidez/core/session/store"
import * as ServerAuth from "@zodezidez/server/auth"
import { CorsConfig, type CorsOptions, isAllowedCorsOrigin } from "@zodezidez/server/origin"
import * as PtyTicket from "@zodezidez/server/pty-ticket"
import * as LocationApi from "@zodezidez/server/routes"
import { Context, Effect, Layer } from "effect"
import * as HttpMiddleware from "effect/http/HttpMiddleware"
import * as HttpRouter from "effect/http/HttpRouter"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as UrlParams from "effect/http/UrlParams"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { services } from "../app/services.ts"
import { build } from "../effect/app-node-builder-v1.ts"
import * as InstanceLocation from "../effect/instance-location.ts"
import { isLoopback } from "../util/loopback.ts"
import { InstanceHttpApi, RootHttpApi } from "./api.ts"
import * as EventFeed from "./event-feed.ts"
import { configHandlers } from "./handlers/config.ts"
import { controlHandlers } from "./handlers/control.ts"
import { controlPlaneHandlers } from "./handlers/control-plane.ts"
import { eventHandlers } from "./handlers/event.ts"
import { experimentalHandlers } from "./handlers/experimental.ts"
import { fileHandlers } from "./handlers/file.ts"
import { globalHandlers } from "./handlers/global.ts"
import { instanceHandlers } from "./handlers/instance.ts"
import { mcpHandlers } from "./handlers/mcp.ts"
import { permissionHandlers } from "./handlers/permission.ts"
import { projectHandlers } from "./handlers/project.ts"
import { projectCopyNameHandlers } from "./handlers/project-copy-name.ts"
import { providerHandlers } from "./handlers/provider.ts"
import { ptyHandlers } from "./handlers/pty.ts"
import { ptyConnectHandlers } from "./handlers/pty-connect.ts"
import { questionHandlers } from "./handlers/question.ts"
import { sessionHandlers } from "./handlers/session.ts"
import { syncHandlers } from "./handlers/sync.ts"
import { tuiHandlers } from "./handlers/tui.ts"
import { workspaceHandlers } from "./handlers/workspace.ts"
import * as Authorization from "./middleware/authorization.ts"
import { compression } from "./middleware/compression.ts"
import { failures } from "./middleware/failures.ts"
import { foreignPages } from "./middleware/foreign-pages.ts"
import * as InstanceContext from "./middleware/instance-context.ts"
import * as SchemaError from "./middleware/schema-error.ts"
import * as WorkspaceRouting from "./middleware/workspace-routing.ts"
import { PluginPtyEnvironment } from "./pty-environment.ts"
import { uiRoute } from "./ui/route.ts"
import { fence } from "./workspace/fence.ts"

/**
 * One object feeds three checks: the CORS middleware, the guard against foreign pages in
 * `aroundApis`, and the `CorsConfig` service for the layers beneath the routes. Pass the same
 * `hostname` here as to the listener, as `listen` in server.ts does, since the guard judges by
 * this one and not by the address really bound.
 */
export interface Options extends CorsOptions {
  /** Where the server listens; absent for one that is called within the process. */
  readonly hostname?: string | undefined
}

/**
 * The order of the two provides matters: the middleware lies below the handlers, so both the API
 * layers and the handlers can draw on it. What these layers still need, such as sessions or the
 * database, stays open in their types until `createRoutes` fills it in. A handler group that is
 * declared in an API but absent from this list shows up there as an unmet requirement.
 */
const apis = Layer.mergeAll(HttpApiBuilder.layer(RootHttpApi), HttpApiBuilder.layer(InstanceHttpApi)).pipe(
  Layer.provide([
    configHandlers,
    controlHandlers,
    controlPlaneHandlers,
    eventHandlers,
    experimentalHandlers,
    fileHandlers,
    globalHandlers,
    instanceHandlers,
    mcpHandlers,
    permissionHandlers,
    projectCopyNameHandlers,
    projectHandlers,
    providerHandlers,
    ptyConnectHandlers,
    ptyHandlers,
    questionHandlers,
    sessionHandlers,
    syncHandlers,
    tuiHandlers,
    workspaceHandlers,
  ]),
  Layer.provide([Authorization.layer, SchemaError.layer, WorkspaceRouting.layer, InstanceContext.layer]),
)

/**
 * The terminals of the location API take their variables from the plugins by way of this layer. It
 * covers `PtyEnvironment.Service` alone; the instance store and the plugins that it needs in turn
 * come from the services that `createRoutes` provides.
 */
const locationApi = Layer.provide(LocationApi.routes, PluginPtyEnvironment)

/** Made on the first request, then kept. */
const document = Effect.runSync(
  Effect.cached(
    Effect.map(
      Effect.promise(() => import("./document.ts")),
      ({ openapi }) => HttpServerResponse.jsonUnsafe(openapi()),
    ),
  ),
)
/**
 * This route is added to the router by hand and belongs to no declared API, so no middleware of an
 * API reaches it. It therefore has to wrap itself in the authorization; without that, the
 * description of all routes would go out without a credential. The wrapped effect is the cached
 * one, so a request that is turned away doesn't load the document module.
 */
const documentRoute = HttpRouter.use((router) =>
  Effect.flatMap(Authorization.authorizationRouterMiddleware, (authorized) =>
    router.add("GET", "/doc", authorized(document)),
  ),
)

// What a request meets before the gates of its route, the last function first.

/** Other sites may link to what is no API. */
const aroundPages = HttpRouter.middleware((handle) => failures(compression(handle))).layer

/**
 * The outer effect runs when the layer is built, so the auth configuration and the fence are
 * fetched once and not for each request. What it returns is the function that wraps every handler
 * of the two instance APIs and the location API. The documentation and the pages of the UI get
 * `aroundPages` instead, which has neither guard nor fence.
 */
const aroundApis = (options: Options) =>
  HttpRouter.middleware(
    Effect.map(Effect.all([ServerAuth.ServerAuthConfig, fence]), ([auth, fenced]) => {
      const open = !ServerAuth.required(auth) && options.hostname && isLoopback(options.hostname)
      const guard = foreignPages({ cors: options.cors, loopback: open ? options.hostname : undefined })
      // A request passes from left to right: failures, compression, guard, fence, handler. The
      // guard has to come before the fence and the handler, so that a foreign page is refused
      // before an instance is loaded for it. `failures` is outermost and so also covers what goes
      // wrong in the other three.
      return (handle) => failures(compression(guard(fenced(handle))))
    }),
  ).layer

/** It also names "Origin" in `vary`, on preflights too, so that no cache gives one page the answer for another. */
const cors = (options: Options) =>
  HttpRouter.middleware(
    HttpMiddleware.cors({ allowedOrigins: (origin) => isAllowedCorsOrigin(origin, options), maxAge: 86_400 }),
    { global: true },
  )

/** The process has one connection to the database, however many graphs use it. */
const sharedDatabase = Layer.effect(
  Database.Service,
  Effect.flatMap(Effect.scope, (scope) =>
    // Only the service: the context names the process's cache of services too, which is not for this graph.
    Effect.map(Layer.buildWithMemoMap(Database.layer, memoMap, scope), Context.get(Database.Service)),
  ),
)

/**
 * Both query parameters carry a credential in the URL. `createRoutes` hands their names to Effect
 * as names to redact, so a new parameter of this kind belongs in this list too.
 */
const secretParameters = [ServerAuth.AUTH_TOKEN_QUERY, PtyTicket.PTY_CONNECT_TICKET_QUERY]

/** Everything but the database is built anew wherever the result is served. */
export const createRoutes = (options: Options = {}, replacements: ReadonlyArray<LayerNode.Replacement> = []) =>
  Layer.mergeAll(
    Layer.provide(Layer.mergeAll(apis, locationApi), aroundApis(options)),
    Layer.provide(Layer.mergeAll(documentRoute, uiRoute), aroundPages),
    cors(options),
  ).pipe(
    Layer.provide([ServerAuth.ServerAuthConfig.layer, Layer.succeed(CorsConfig, options)]),
    Layer.provide(
      build(
        LayerNode.group([
          services,
          httpClient,
          Event.node,
          LocationServiceMap.node,
          InstanceLocation.node,
          EventFeed.node,
          MoveSession.node,
          PtyTicket.node,
          PermissionSaved.node,
          SessionStore.node,
          SessionV2.node,
        ]),
        [[Database.node, sharedDatabase], [SessionExecution.node, SessionExecutionLocal.node], ...replacements],
      ),
    ),
    Layer.provide(NodeHttpServer.layerHttpServices),
    Layer.provideMerge([Observability.layer, Layer.succeed(UrlParams.CurrentRedactedNames, secretParameters)]),
  )
