/*
 * Runs one session through busy, busy again and idle, against a status service whose event bridge
 * is replaced by a recorder. The announcements and the stored state are checked after each stage,
 * so the order of the steps matters.
 */
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { SessionID } from "@zodezidez/schema/session-id"
import { Effect } from "effect"
import { expect } from "vitest"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { inInstance, recordEvents } from "../testing/instance.ts"
import * as SessionStatus from "./status.ts"

it.effect("a status is announced each time, and kept until the session is idle", () => {
  const { published, layer } = recordEvents()
  const sessionID = SessionID.make("ses_1")
  const busy = { type: "busy" } as const
  return Effect.gen(function* () {
    const status = yield* SessionStatus.Service
    yield* status.set(sessionID, busy)
    yield* status.set(sessionID, busy)
    const before = yield* status.list()
    // Taking the events out with splice empties the record, so the later check sees only what
    // going idle publishes.
    expect(published.splice(0)).toEqual([
      ["session.status", { sessionID, status: busy }],
      ["session.status", { sessionID, status: busy }],
    ])
    expect(yield* status.get(sessionID)).toEqual(busy)
    // Each instance keeps a map of its own, so the busy entry does not show here.
    expect(yield* status.get(sessionID).pipe(inInstance("/elsewhere"))).toEqual({ type: "idle" })
    yield* status.set(sessionID, { type: "idle" })
    expect(published).toEqual([
      ["session.status", { sessionID, status: { type: "idle" } }],
      ["session.idle", { sessionID }],
    ])
    // The first list is a copy made while the session was busy, so the later deletion leaves it
    // unchanged.
    expect([[...before], [...(yield* status.list())]]).toEqual([[[sessionID, busy]], []])
  }).pipe(Effect.provide(LayerNode.compile(SessionStatus.node, [[EventV2Bridge.node, layer]])), inInstance("/project"))
})
