// Serves a request for a remote workspace: by its server, and only while this one follows what happens there.
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { hasPtyConnectTicketURL } from "@zodezidez/server/pty-ticket"
import { Effect } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import type * as Workspace from "../../control-plane/workspace.ts"
import type { RemoteTarget } from "../../control-plane/workspace-server.ts"
import * as Fence from "./fence.ts"
import { http } from "./http-proxy.ts"
import { workspaceProxyURL } from "./rules.ts"
import { websocket } from "./websocket-proxy.ts"

const unavailable = (text: string) =>
  HttpServerResponse.text(text, { status: 503, contentType: "text/plain; charset=utf-8" })

export const proxyRemote = Effect.fnUntraced(function* (
  workspaces: Workspace.Interface,
  id: WorkspaceID,
  target: RemoteTarget,
) {
  if (!(yield* workspaces.isSyncing(id))) return unavailable(`broken sync connection for workspace: ${id}`)
  const request = yield* HttpServerRequest
  const url = workspaceProxyURL(target.url, request.url)
  if (request.headers.upgrade?.toLowerCase() === "websocket") return yield* websocket(request, url)

  // Whoever brings a ticket has shown no credential here, and is not lent the one for the other server.
  const answer = yield* http(url, hasPtyConnectTicketURL(request.url) ? undefined : target.headers, request)
  const state = Fence.parse(answer.headers)
  if (!state) return answer
  const signal = request.source instanceof Request ? request.source.signal : undefined
  return yield* Effect.match(Fence.wait(workspaces, id, state, signal), {
    onSuccess: () => answer,
    onFailure: ({ message }) => unavailable(message),
  })
})
