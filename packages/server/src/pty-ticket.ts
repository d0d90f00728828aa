// Tickets with which a web page opens the socket of a terminal. Each is good for one connection, within a minute, to the
// terminal that it was issued for.
import { makeGlobalNode } from "@zodezidez/core/effect/app-node"
import { ConnectToken } from "@zodezidez/protocol/groups/pty"
import { Clock, Context, Duration, Effect, Layer } from "effect"
import * as RequestUrl from "./request-url.ts"

export { ConnectToken }

export const PTY_CONNECT_TICKET_QUERY = "ticket"
/** A page of another site can't set this header without the server's leave. */
export const PTY_CONNECT_TOKEN_HEADER = "x-zodezidez-ticket"
export const PTY_CONNECT_TOKEN_HEADER_VALUE = "1"
const PTY_CONNECT_PATH = /^(?:\/api)?\/pty\/[^/]+\/connect$/

/** The one reading of the ticket in a URL: what lets a request in for its ticket is what the ticket is checked by. */
export const ticketOf = (target: string) =>
  (PTY_CONNECT_PATH.test(RequestUrl.path(target)) && RequestUrl.query(target).get(PTY_CONNECT_TICKET_QUERY)) ||
  undefined

export const hasPtyConnectTicketURL = (target: string) => ticketOf(target) !== undefined

/** What a ticket opens. */
export interface Scope {
  readonly ptyID: string
  readonly directory?: string | undefined
  readonly workspaceID?: string | undefined
}

export interface Interface {
  readonly issue: (scope: Scope) => Effect.Effect<ConnectToken>
  /** Whether the ticket opens this. If so, it is spent. */
  readonly consume: (input: Scope & { readonly ticket: string }) => Effect.Effect<boolean>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/PtyTicket") {}

const TIME_TO_LIVE = Duration.seconds(60)
const CAPACITY = 10_000

const make = Effect.sync(() => {
  /** The oldest first. */
  const tickets = new Map<string, Scope & { readonly expires: number }>()

  const drop = (now: number) => {
    for (const [ticket, { expires }] of tickets) {
      if (expires > now && tickets.size < CAPACITY) return
      tickets.delete(ticket)
    }
  }

  return Service.of({
    issue: Effect.fn("PtyTicket.issue")(function* ({ ptyID, directory, workspaceID }) {
      const now = yield* Clock.currentTimeMillis
      drop(now)
      const ticket = crypto.randomUUID()
      tickets.set(ticket, { ptyID, directory, workspaceID, expires: now + Duration.toMillis(TIME_TO_LIVE) })
      return { ticket, expires_in: Duration.toSeconds(TIME_TO_LIVE) }
    }),
    consume: Effect.fn("PtyTicket.consume")(function* ({ ticket, ptyID, directory, workspaceID }) {
      const issued = tickets.get(ticket)
      if (!issued || issued.expires <= (yield* Clock.currentTimeMillis)) return false
      if (issued.ptyID !== ptyID || issued.directory !== directory || issued.workspaceID !== workspaceID) return false
      return tickets.delete(ticket)
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [] })
