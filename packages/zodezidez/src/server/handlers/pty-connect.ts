// Attaches a client to a terminal over a WebSocket.
import type * as Pty from "@zodezidez/core/pty"
import * as PtyTicket from "@zodezidez/server/pty-ticket"
import * as TerminalSocket from "@zodezidez/server/terminal-socket"
import { Effect } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as HttpApiError from "effect/http-api/HttpApiError"
import { PtyConnectApi } from "../groups/pty.ts"
import * as Terminals from "../terminals.ts"

export const ptyConnectHandlers = HttpApiBuilder.group(
  PtyConnectApi,
  "pty-connect",
  Effect.fnUntraced(function* (handlers) {
    const terminals = yield* Terminals.make
    const tickets = yield* PtyTicket.Service

    return handlers.handleAll({
      connect: Effect.fn("PtyHttpApi.connect")(function* ({ request, params: { ptyID }, query: { cursor } }) {
        // Without a ticket the check is skipped. With one, it must be consumed for this very
        // terminal and the scope of this request.
        const ticket = PtyTicket.ticketOf(request.url)
        // Before anything else: whoever brings a ticket has shown no credential.
        if (ticket && !(yield* tickets.consume({ ticket, ptyID, ...(yield* Terminals.ticketScope) }))) {
          return yield* new HttpApiError.Forbidden()
        }
        // Looks the terminal up while a plain HTTP answer is still possible, so an unknown ID
        // gives 404 and not a socket that closes at once.
        yield* Effect.mapError(
          terminals.useOne(ptyID, () => Effect.void),
          () => new HttpApiError.NotFound(),
        )
        // Looks the terminal up again when the client is attached, as it may have ended since the
        // check above.
        const attach = (client: Pty.AttachInput) => terminals.useOne(ptyID, (pty) => pty.attach(ptyID, client))
        yield* TerminalSocket.serve(request, attach, TerminalSocket.position(cursor))
        // The socket has carried everything by now, but a handler still has to return a response.
        return HttpServerResponse.empty()
      }),
    })
  }),
)
