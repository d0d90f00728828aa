/*
 * Runs the bridge on a real event service with an in-memory database and collects what arrives on
 * the process's bus. Tests publish either through the bridge, wrapped in `inside` to give the task
 * an instance and a workspace, or straight through the event service. The bus is shared by the
 * whole process, so `withFrames` adds its listener before the server is built and removes it
 * whatever the outcome.
 */
import { it } from "@effect/vitest"
import * as Database from "@zodezidez/core/database"
import * as EventV2 from "@zodezidez/core/event"
import { AbsolutePath } from "@zodezidez/schema/base"
import * as SessionEvent from "@zodezidez/schema/session-event"
import { SessionID } from "@zodezidez/schema/session-id"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { DateTime, Effect, Layer, Schema } from "effect"
import { describe, expect } from "vitest"
import { type Frame, GlobalBus } from "./bus/global.ts"
import type { InstanceContext } from "./effect/instance-context.ts"
import { InstanceRef, WorkspaceRef } from "./effect/instance-ref.ts"
import * as EventV2Bridge from "./event-v2-bridge.ts"

/**
 * Not durable, so publishing it puts a single frame on the bus, without a sync record.
 */
const Live = EventV2.define({ type: "test.live", schema: { value: Schema.Finite } })
const session = SessionID.make("ses_1")
const data = {
  sessionID: session,
  timestamp: DateTime.makeUnsafe(1000),
  messageID: SessionMessage.ID.make("msg_1"),
  text: "Hello",
}

const workspace = WorkspaceID.make("wrk_1")
const instance = { directory: "/repo/sub", worktree: "/repo", project: { id: "project" } } as InstanceContext
const inside = <A, E, R>(effect: Effect.Effect<A, E, R>) =>
  effect.pipe(Effect.provideService(InstanceRef, instance), Effect.provideService(WorkspaceRef, workspace))

/**
 * `provideMerge` leaves the event service visible beside the bridge, so that a test can publish
 * past the bridge on the same server.
 */
const server = () =>
  EventV2Bridge.layer.pipe(Layer.provideMerge(EventV2.layer), Layer.provide(Database.layerFromPath(":memory:")))

/** Runs with the frames that reach the bus meanwhile. */
const withFrames = <A, E>(
  test: (frames: Array<Frame>) => Effect.Effect<A, E, EventV2Bridge.Service | EventV2.Service>,
) =>
  Effect.acquireUseRelease(
    Effect.sync(() => {
      const frames: Array<Frame> = []
      const listener = (frame: Frame) => void frames.push(frame)
      GlobalBus.on("event", listener)
      return { frames, listener }
    }),
    ({ frames }) => Effect.provide(test(frames), server()),
    ({ listener }) => Effect.sync(() => GlobalBus.off("event", listener)),
  )

describe("an event that is published inside an instance", () => {
  it.effect("gets the instance's location and reaches the bus, a durable one also as a sync record", () =>
    withFrames((frames) =>
      Effect.gen(function* () {
        const { publish } = yield* EventV2Bridge.Service
        const live = yield* inside(publish(Live, { value: 1 }))
        // The frame names the opened directory, whereas the location's project below carries the
        // root of the repository.
        const place = { directory: "/repo/sub", project: "project", workspace }
        expect(live.location).toEqual({
          directory: "/repo/sub",
          workspaceID: workspace,
          project: { id: "project", directory: "/repo" },
        })
        // `splice(0)` also empties the array, so the next expectation sees only the frames of the
        // second event.
        expect(frames.splice(0)).toEqual([
          { ...place, payload: { id: live.id, type: "test.live", properties: { value: 1 } } },
        ])

        const { id } = yield* inside(publish(SessionEvent.Synthetic, data))
        // The sync record differs from the plain frame: its type ends in a version, its sequence
        // starts at 0 for this session, and its data is the encoded form, with the time as the
        // number 1000.
        const syncEvent = {
          id,
          type: "session.next.synthetic.1",
          seq: 0,
          aggregateID: session,
          data: { ...data, timestamp: 1000 },
        }
        expect(frames).toEqual([
          { ...place, payload: { id, type: "session.next.synthetic", properties: syncEvent.data } },
          { ...place, payload: { id, type: "sync", syncEvent } },
        ])
      }),
    ),
  )

  it.effect("keeps a location of its own", () =>
    withFrames((frames) =>
      Effect.gen(function* () {
        const { publish } = yield* EventV2Bridge.Service
        const location = { directory: AbsolutePath.make("/other") }
        expect((yield* inside(publish(Live, { value: 1 }, { location }))).location).toBe(location)
        // Only the directory follows the given location. Project and workspace still come from the
        // publishing task.
        expect(frames).toMatchObject([{ directory: "/other", project: "project", workspace }])
      }),
    ),
  )
})

it.effect("what the bus carries can be replayed by another server, which tells its own bus only when asked", () =>
  withFrames((frames) =>
    Effect.gen(function* () {
      // Published outside an instance and not through the bridge, yet mirrored to the bus all the
      // same.
      yield* (yield* EventV2.Service).publish(SessionEvent.Synthetic, data)
      // Index 1 is the sync frame, which follows the plain one. The trip through JSON leaves only
      // what another process could receive.
      const sync = JSON.parse(JSON.stringify(frames.splice(0)[1]?.payload)) as { syncEvent: EventV2.SerializedEvent }
      // False has to come first: `frames` is not emptied between the rounds, so the empty list
      // could not be expected after the round that publishes.
      for (const publish of [false, true]) {
        const replay = Effect.flatMap(EventV2Bridge.Service, (events) => events.replay(sync.syncEvent, { publish }))
        // `fresh` keeps the build from sharing layers with the surrounding server, which has this
        // event already.
        yield* Effect.provide(replay, Layer.fresh(server()))
        // This server's listener is on the same bus, but hears nothing of the other's events.
        expect(frames.map(({ payload }) => (payload as { type: string }).type)).toEqual(
          publish ? ["session.next.synthetic", "sync"] : [],
        )
      }
    }),
  ),
)

it("the bus names what has no name", () => {
  const frames: Array<{ id?: string }> = []
  const listener = ({ payload }: Frame) => void frames.push(payload as { id?: string })
  GlobalBus.on("event", listener)
  // In turn: a payload with its own id, one that takes the id of its sync record, and one that
  // gets a generated id.
  for (const payload of [{ id: "own" }, { syncEvent: { id: "evt_1" } }, { type: "any" }])
    GlobalBus.emit("event", { payload })
  GlobalBus.off("event", listener)
  expect(frames.map(({ id }) => id)).toEqual(["own", "evt_1", expect.stringMatching(/^evt_/)])
})
