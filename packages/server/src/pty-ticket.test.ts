import { it } from "@effect/vitest"
import { compile } from "@zodezidez/core/effect/layer-node"
import { Effect } from "effect"
import { TestClock } from "effect/testing"
import { expect } from "vitest"
import * as PtyTicket from "./pty-ticket.ts"

const terminal = { ptyID: "pty_1", directory: "/a" }

it.effect("a ticket opens one connection to its own terminal, for a minute", () =>
  Effect.gen(function* () {
    const tickets = yield* PtyTicket.Service
    const { ticket, expires_in } = yield* tickets.issue(terminal)
    expect(expires_in).toBe(60)
    for (const other of [{ ptyID: "pty_2" }, { directory: "/b" }, { workspaceID: "wrk_1" }]) {
      expect(yield* tickets.consume({ ...terminal, ...other, ticket })).toBe(false)
    }
    const together = yield* Effect.all(
      [1, 2].map(() => tickets.consume({ ...terminal, ticket })),
      { concurrency: 2 },
    )
    expect(together.toSorted()).toEqual([false, true])

    const late = yield* tickets.issue(terminal)
    yield* TestClock.adjust("60 seconds")
    expect(yield* tickets.consume({ ...terminal, ticket: late.ticket })).toBe(false)
  }).pipe(Effect.provide(compile(PtyTicket.node))),
)

it.effect("beyond ten thousand tickets the oldest gives way", () =>
  Effect.gen(function* () {
    const tickets = yield* PtyTicket.Service
    const issued = yield* Effect.forEach(Array.from({ length: 10_001 }), () => tickets.issue(terminal))
    const open = ({ ticket }: PtyTicket.ConnectToken) => tickets.consume({ ...terminal, ticket })
    expect(yield* Effect.all([open(issued[0]!), open(issued[1]!), open(issued.at(-1)!)])).toEqual([false, true, true])
  }).pipe(Effect.provide(compile(PtyTicket.node))),
)

it.each([
  ["/pty/pty_1/connect?ticket=a", true],
  ["/pty/pty_1/connect?cursor=1&ticket=a", true],
  ["/pty/pty_1/connect?ticket=", false],
  ["/pty/pty_1/connect", false],
  ["/pty/pty_1/connect/?ticket=a", false],
  ["/pty/a/b/connect?ticket=a", false],
  ["/session?ticket=a", false],
])("%s shows a ticket: %s", (url, shown) => {
  expect(PtyTicket.hasPtyConnectTicketURL(url)).toBe(shown)
})
