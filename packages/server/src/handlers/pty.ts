// The terminals of a location. Unlike on the instance API, one whose program has exited is still there.
import * as Location from "@zodezidez/core/location"
import * as Pty from "@zodezidez/core/pty"
import { ForbiddenError } from "@zodezidez/protocol/errors"
import { Effect } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { response } from "../location.ts"
import { ptyNotFound } from "../not-found.ts"
import * as PtyEnvironment from "../pty-environment.ts"
import * as PtyTicket from "../pty-ticket.ts"
import * as RequestUrl from "../request-url.ts"
import * as TerminalSocket from "../terminal-socket.ts"

const use = <A>(operation: (pty: Pty.Interface) => Effect.Effect<A, Pty.NotFoundError>) =>
  Effect.mapError(Pty.Service.use(operation), ptyNotFound)

export const PtyHandler = HttpApiBuilder.group(
  Api,
  "server.pty",
  Effect.fnUntraced(function* (handlers) {
    const environment = yield* PtyEnvironment.Service
    const tickets = yield* PtyTicket.Service

    return handlers.handleAll({
      "pty.list": () => response(Pty.Service.use((pty) => pty.list())),
      "pty.create": Effect.fnUntraced(function* ({ payload }) {
        const { directory } = yield* Location.Service
        const cwd = payload.cwd || directory
        const env = { ...payload.env, ...(yield* environment.get({ directory, cwd })) }
        return yield* response(Pty.Service.use((pty) => pty.create({ ...payload, cwd, env })))
      }),
      "pty.get": ({ params: { ptyID } }) => response(use((pty) => pty.get(ptyID))),
      "pty.update": ({ params: { ptyID }, payload }) => response(use((pty) => pty.update(ptyID, payload))),
      "pty.remove": ({ params: { ptyID } }) => use((pty) => pty.remove(ptyID)),
      "pty.connectToken": Effect.fnUntraced(function* ({ request, params: { ptyID } }) {
        if (request.headers[PtyTicket.PTY_CONNECT_TOKEN_HEADER] !== PtyTicket.PTY_CONNECT_TOKEN_HEADER_VALUE) {
          return yield* new ForbiddenError({ message: "Invalid PTY connect token request" })
        }
        yield* use((pty) => pty.get(ptyID))
        return yield* response(tickets.issue({ ptyID, ...Location.toRef(yield* Location.Service) }))
      }),
      // The location middleware has checked the ticket.
      "pty.connect": Effect.fn("PtyHandler.connect")(function* ({ request, params: { ptyID } }) {
        const pty = yield* Pty.Service
        if (yield* Effect.isFailure(pty.get(ptyID))) return HttpServerResponse.empty({ status: 404 })
        const cursor = TerminalSocket.position(RequestUrl.query(request.url).get("cursor") ?? undefined)
        yield* TerminalSocket.serve(request, (client) => pty.attach(ptyID, client), cursor)
        return HttpServerResponse.empty()
      }),
    })
  }),
)
