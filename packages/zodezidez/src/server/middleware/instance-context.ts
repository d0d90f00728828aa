// Runs a handler inside the instance of the request's directory, which boots when this is its first request. A ticket
// boots nothing: nobody has checked it yet, and a good one is for a terminal of an instance that is up.

import { hasPtyConnectTicketURL } from "@zodezidez/server/pty-ticket"
import { Effect, Layer } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { InstanceRef, WorkspaceRef } from "../../effect/instance-ref.ts"
import * as InstanceStore from "../../project/instance-store.ts"
import { WorkspaceRouteContext } from "./workspace-routing.ts"

export class InstanceContextMiddleware extends HttpApiMiddleware.Service<
  InstanceContextMiddleware,
  { requires: WorkspaceRouteContext }
>()("@zodezidez/ExperimentalHttpApiInstanceContext") {}

/** Marks the requests of plugins. */
export const fromPlugin = { "x-zodezidez-plugin": "1" }

/** An instance boots and ends only when its plugins are done, so a plugin that waited for it would wait for ever. */
const changing = HttpServerResponse.text("The project is starting or ending: its plugins can call it only in between", {
  status: 503,
})

export const layer = Layer.effect(
  InstanceContextMiddleware,
  Effect.map(InstanceStore.Service, (store) =>
    InstanceContextMiddleware.of(
      Effect.fnUntraced(function* (handle) {
        const { directory, workspaceID } = yield* WorkspaceRouteContext
        const { url, headers } = yield* HttpServerRequest
        if (headers["x-zodezidez-plugin"] && (yield* store.isChanging(directory))) return changing
        const instance = yield* hasPtyConnectTicketURL(url) ? store.running(directory) : store.load({ directory })
        if (!instance) return HttpServerResponse.empty({ status: 403 })
        return yield* handle.pipe(
          Effect.provideService(InstanceRef, instance),
          Effect.provideService(WorkspaceRef, workspaceID),
        )
      }),
    ),
  ),
)
