// The route that takes whatever no other one does, and answers with the web UI. The desktop's page is not this UI.
import * as RequestUrl from "@zodezidez/server/request-url"
import { Effect, FileSystem } from "effect"
import * as HttpClient from "effect/http/HttpClient"
import * as HttpRouter from "effect/http/HttpRouter"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as RuntimeFlags from "../../effect/runtime-flags.ts"
import { authorizationRouterMiddleware } from "../middleware/authorization.ts"
import { embeddedTable, notFound, serveEmbeddedUIEffect } from "./embedded.ts"
import { serveHostedUI } from "./hosted.ts"

/**
 * Collected once when the route is built, and handed to each request.
 */
interface Sources {
  readonly fs: FileSystem.FileSystem
  readonly http: HttpClient.HttpClient
  readonly disableEmbeddedWebUi: boolean
}

/**
 * The build's own table wins unless the flag turns it off. Next comes the hosted origin, and with
 * neither the answer is a 404. The address is read from the environment on each request, so an
 * empty or missing one takes effect at once.
 */
export const serveUIEffect = (request: HttpServerRequest, { fs, http, disableEmbeddedWebUi }: Sources) => {
  if (embeddedTable && !disableEmbeddedWebUi) {
    return serveEmbeddedUIEffect(RequestUrl.path(request.url), fs, embeddedTable)
  }
  const origin = process.env.ZODEZIDEZ_WEB_UI_URL
  return origin ? serveHostedUI(request, http, origin) : Effect.succeed(notFound)
}

export const uiRoute = HttpRouter.use(
  Effect.fnUntraced(function* (router) {
    const authorized = yield* authorizationRouterMiddleware
    const { disableEmbeddedWebUi } = yield* RuntimeFlags.Service
    const sources = { fs: yield* FileSystem.FileSystem, http: yield* HttpClient.HttpClient, disableEmbeddedWebUi }
    // Only a description here: it runs anew for each request and takes that request from its
    // context. `authorized` wraps it, so the check covers hosted and embedded pages alike.
    const serve = Effect.flatMap(HttpServerRequest, (request) => serveUIEffect(request, sources))
    yield* router.add("*", "/*", authorized(serve))
  }),
)
