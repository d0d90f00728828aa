// Starts and stops the HTTP server. Each listener has services of its own; the database, the bus of the process and the
// mDNS advertisement are shared.
import { memoMap } from "@zodezidez/core/effect/memo-map"
import * as Child from "@zodezidez/core/process/child"
import * as ServerAuth from "@zodezidez/server/auth"
import type { CorsOptions } from "@zodezidez/server/origin"
import * as Tracker from "@zodezidez/server/websocket-tracker"
import { Context, Effect, Exit, Layer, Scope } from "effect"
import * as HttpRouter from "effect/http/HttpRouter"
import * as HttpServer from "effect/http/HttpServer"
import { isInetAddress } from "effect/net/NetAddress"
import * as ServerAccess from "../plugin/server-access.ts"
import { isLoopback } from "../util/loopback.ts"
import { createZodezidezClient } from "./client.ts"
import { ListenerServer, serverLayer } from "./listener.ts"
import * as MDNS from "./mdns.ts"
import { fromPlugin } from "./middleware/instance-context.ts"
import { createRoutes } from "./routes.ts"

export interface Options extends CorsOptions {
  readonly hostname: string
  /** 0 stands for 4096, or any free port when that one is taken. */
  readonly port: number
  /** Makes the server known on the local network, unless only this machine can reach it. */
  readonly mdns?: boolean | undefined
  /** The host name that the advertisement gives. */
  readonly mdnsDomain?: string | undefined
}

export interface Listener {
  readonly hostname: string
  readonly port: number
  readonly url: URL
  /** Lets running requests end, for a second. With `close`, every connection is closed at once. Never rejects. */
  readonly stop: (close?: boolean) => Promise<void>
}

const USUAL_PORT = 4096

/** Where the listener that was started last can be reached. */
export let url: URL | undefined

const serving = { disableLogger: true, disableListenLog: true }

type Routes = Layer.Layer<never, unknown, HttpRouter.HttpRouter>

const startListener = Effect.fnUntraced(function* (routes: Routes, hostname: string, port: number) {
  const scope = yield* Scope.make()
  const layer = HttpRouter.serve(routes, serving).pipe(Layer.provideMerge([serverLayer(port, hostname), Tracker.layer]))
  const build = Layer.buildWithMemoMap(layer, Layer.makeMemoMapUnsafe(), scope)
  const services = yield* Effect.onError(build, (cause) =>
    Effect.ignoreCause(Scope.close(scope, Exit.failCause(cause))),
  )
  return { scope, services }
})
type State = Effect.Success<ReturnType<typeof startListener>>

const startWithPortFallback = (routes: Routes, { hostname, port }: Options) =>
  port === 0
    ? Effect.catchCause(startListener(routes, hostname, USUAL_PORT), () => startListener(routes, hostname, 0))
    : startListener(routes, hostname, port)

const forceClose = ({ services }: State) =>
  Effect.all(
    [Context.get(services, ListenerServer).closeAll, Context.get(services, Tracker.WebSocketTracker)!.closeAll],
    {
      concurrency: "unbounded",
    },
  )

const once = (task: Effect.Effect<unknown, unknown>) => {
  let run: Promise<void> | undefined
  return () => {
    run ??= Effect.runPromise(Effect.ignoreCause(task))
    return run
  }
}

const makeStop = (state: State, address: URL, unpublish: Effect.Effect<void>) => {
  const steps = {
    unpublish: once(unpublish),
    force: once(forceClose(state)),
    close: once(
      Effect.ensuring(
        // A cancelled turn doesn't wait for its commands.
        Effect.andThen(Scope.close(state.scope, Exit.void), Child.groupsEnded),
        Effect.sync(() => {
          if (url === address) url = undefined
        }),
      ),
    ),
  }
  return async (close = false) => {
    await steps.unpublish()
    if (close) await steps.force()
    await steps.close()
  }
}

const setupMdns = Effect.fnUntraced(function* ({ mdns, hostname, mdnsDomain }: Options, port: number) {
  if (!mdns) return Effect.void
  if (isLoopback(hostname)) {
    yield* Effect.logWarning("mDNS enabled but hostname is loopback; skipping mDNS publish")
    return Effect.void
  }
  yield* Effect.promise(() => MDNS.publish(port, mdnsDomain))
  return Effect.promise(MDNS.unpublish)
})

/** Serves any routes. */
export const start = Effect.fn("Server.listen")(function* (routes: Routes, options: Options) {
  const state = yield* startWithPortFallback(routes, options)
  const { address } = Context.get(state.services, HttpServer.HttpServer)
  if (!isInetAddress(address)) {
    yield* Effect.ignoreCause(Scope.close(state.scope, Exit.void))
    return yield* Effect.fail(new Error(`Unexpected HttpServer address tag: ${address._tag}`))
  }
  const { hostname } = options
  const { port } = address
  const own = new URL(`http://${hostname.includes(":") ? `[${hostname}]` : hostname}:${port}`)
  const unpublish = yield* Effect.provideContext(setupMdns(options, port), state.services)
  url = own
  return { hostname, port, url: own, stop: makeStop(state, own, unpublish) }
})

export const listen = (options: Options): Promise<Listener> => Effect.runPromise(start(createRoutes(options), options))

/** Describes every route; made anew on each call. */
export const openapi = async () => (await import("./document.ts")).openapi()

type Fetch = (request: Request) => Promise<Response>
let handler: Fetch | undefined

/** Answers requests within the process, with or without a listener. */
export const Default = () => {
  handler ??= HttpRouter.toWebHandler(createRoutes(), { memoMap, disableLogger: true }).handler
  const fetch = handler
  const request = (input: Request | URL | string, init?: RequestInit) =>
    fetch(input instanceof Request ? input : new Request(new URL(input, "http://localhost"), init))
  return { app: { fetch, request } }
}

ServerAccess.register({
  url: () => url,
  headers: () => ({ ...ServerAuth.headers(), ...fromPlugin }),
  fetch: (request) => Default().app.fetch(request),
  // Plugins are written against looser types, which don't follow the routes.
  createClient: createZodezidezClient as unknown as ServerAccess.Interface["createClient"],
})
