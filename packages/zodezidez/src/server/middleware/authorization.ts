// The gates that a request passes before anything else looks at it.

import * as ServerAuth from "@zodezidez/server/auth"
import { hasPtyConnectTicketURL } from "@zodezidez/server/pty-ticket"
import * as RequestUrl from "@zodezidez/server/request-url"
import { Effect, Layer } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"

/** For every endpoint of the root and instance APIs. */
export class ExperimentalHttpApiAuthorization extends HttpApiMiddleware.Service<ExperimentalHttpApiAuthorization>()(
  "@zodezidez/ExperimentalHttpApiAuthorization",
) {}

/** For the socket of a terminal, which browsers open without headers: a ticket in the URL stands in for the credential. */
export class ExperimentalHttpApiPtyConnectAuthorization extends HttpApiMiddleware.Service<ExperimentalHttpApiPtyConnectAuthorization>()(
  "@zodezidez/ExperimentalHttpApiPtyConnectAuthorization",
) {}

const refused = HttpServerResponse.empty({ status: 401, headers: { "www-authenticate": ServerAuth.WWW_AUTHENTICATE } })

type Passes = (request: HttpServerRequest) => boolean

const gate = (config: typeof ServerAuth.ServerAuthConfig.Service, passes: Passes) => {
  if (!ServerAuth.required(config))
    return <E, R>(handle: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>) => handle
  return <E, R>(handle: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>) =>
    Effect.flatMap(HttpServerRequest, (request) =>
      passes(request) || ServerAuth.authorized(ServerAuth.credentialFromRequest(request), config)
        ? handle
        : Effect.succeed(refused),
    )
}

/** What a browser asks for before the user could sign in. */
const PUBLIC_UI_PATHS = ["/site.webmanifest", "/web-app-manifest-192x192.png", "/web-app-manifest-512x512.png"]
export const isPublicUIPath = (method: string, path: string) => method === "GET" && PUBLIC_UI_PATHS.includes(path)

/** For routes outside the APIs. */
export const authorizationRouterMiddleware = Effect.map(ServerAuth.ServerAuthConfig, (config) =>
  gate(config, ({ method, url }) => isPublicUIPath(method, RequestUrl.path(url))),
)

export const layer = Layer.mergeAll(
  Layer.effect(
    ExperimentalHttpApiAuthorization,
    Effect.map(ServerAuth.ServerAuthConfig, (config) => gate(config, () => false)),
  ),
  Layer.effect(
    ExperimentalHttpApiPtyConnectAuthorization,
    Effect.map(ServerAuth.ServerAuthConfig, (config) => gate(config, ({ url }) => hasPtyConnectTicketURL(url))),
  ),
)
