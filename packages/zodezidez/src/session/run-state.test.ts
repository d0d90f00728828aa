/*
 * Checks how sessions become busy, refuse work and stop, with the run state and the background
 * jobs wired together and the event bridge replaced by a recorder. Each test goes through `run`,
 * which builds the services, sets the project instance and hands over a reader of the recorded
 * statuses. Work is forked and held open on a latch or on an effect that never ends, so that the
 * session is still busy when the test cancels, disposes or asks for more.
 */
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { SessionID } from "@zodezidez/schema/session-id"
import type { WithParts } from "@zodezidez/schema/v1/session"
import { Effect, Fiber, Latch } from "effect"
import { expect } from "vitest"
import * as BackgroundJob from "../background/job.ts"
import { disposeInstance } from "../effect/instance-registry.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { inInstance, recordEvents } from "../testing/instance.ts"
import * as RunState from "./run-state.ts"

const [session, child, grandchild] = ["ses_1", "ses_2", "ses_3"].map((id) => SessionID.make(id)) as [
  SessionID,
  SessionID,
  SessionID,
]
/**
 * Only identity counts, as results are compared with `toBe`. The cast stands in for the fields
 * left out.
 */
const message = (id: string) => ({ info: { id }, parts: [] }) as unknown as WithParts
const [done, last] = [message("done"), message("last")]

type Services = RunState.Service | BackgroundJob.Service

/** Runs a test with the services, and with a look at the statuses announced since the last one. */
const run = <A, E>(test: (statuses: () => ReadonlyArray<string>) => Effect.Effect<A, E, Services>) => {
  const { published, layer } = recordEvents()
  const graph = LayerNode.compile(LayerNode.group([BackgroundJob.node, RunState.node]), [[EventV2Bridge.node, layer]])
  // `splice(0)` empties the record, so a second call gives only what was announced in between. An
  // event without a status shows its own type, as in "ses_1 session.idle".
  const statuses = () =>
    published.splice(0).map(([type, { sessionID, status }]) => `${sessionID} ${status?.type ?? type}`)
  return test(statuses).pipe(Effect.provide(graph), inInstance("/project"))
}

/**
 * The yields let the child get to where it waits. Without them a test could cancel work that
 * hasn't begun.
 */
const fork = <A, E, R>(effect: Effect.Effect<A, E, R>) =>
  Effect.tap(Effect.forkChild(effect), () => Effect.yieldNow.pipe(Effect.repeat({ times: 10 })))

it.effect("a busy session refuses commands and changes until it is idle again", () =>
  run((statuses) =>
    Effect.gen(function* () {
      const state = yield* RunState.Service
      const gate = Latch.makeUnsafe()
      yield* state.assertNotBusy(session)
      const shell = yield* fork(state.startShell(session, Effect.succeed(last), Effect.as(gate.await, done)))
      // These are only descriptions until the loop below runs them. A shell that was wrongly
      // accepted would hang here, as its work never ends.
      const refused = [state.assertNotBusy(session), state.startShell(session, Effect.never, Effect.never)]
      for (const attempt of refused) {
        expect(yield* Effect.flip(attempt)).toMatchObject({ _tag: "SessionBusyError", sessionID: session })
      }
      yield* state.assertNotBusy(child)
      yield* gate.open
      expect(yield* Fiber.join(shell)).toBe(done)
      yield* state.assertNotBusy(session)
      // The refused attempts leave no trace: there is one busy, and one end.
      expect(statuses()).toEqual(["ses_1 busy", "ses_1 idle", "ses_1 session.idle"])
    }),
  ),
)

it.effect("cancelling a session stops its loop and the subagents below it", () =>
  run((statuses) =>
    Effect.gen(function* () {
      const state = yield* RunState.Service
      const jobs = yield* BackgroundJob.Service
      const loop = (id: SessionID) => state.ensureRunning(id, Effect.succeed(last), () => Effect.never)
      // The loop belongs to the instance, so interrupting the job wouldn't end it. That is why the
      // job cancels its own session when interrupted.
      const subagent = (id: SessionID, parentSessionId: SessionID) =>
        jobs.start({
          id,
          type: "task",
          metadata: { sessionId: id, parentSessionId },
          run: Effect.onInterrupt(Effect.as(loop(id), ""), () => state.cancel(id)),
        })
      const main = yield* fork(loop(session))
      // Started before its parent, so one pass over the jobs isn't enough: from ses_1 the first
      // finds ses_2, and only then does the next find ses_3.
      yield* subagent(grandchild, child)
      yield* subagent(child, session)
      yield* jobs.start({ id: "other", type: "task", metadata: { parentSessionId: "ses_9" }, run: Effect.never })
      yield* fork(Effect.void)
      yield* state.cancel(session)
      expect(yield* Fiber.join(main)).toBe(last)
      expect((yield* jobs.list()).map(({ id, status }) => `${id} ${status}`)).toEqual([
        "ses_3 cancelled",
        "ses_2 cancelled",
        "other running",
      ])
      for (const id of [session, child, grandchild]) yield* state.assertNotBusy(id)

      // Drops what the first stop announced. A stop without a run name announces idle even when
      // nothing runs.
      statuses()
      yield* state.cancel(session)
      expect(statuses()).toEqual(["ses_1 idle", "ses_1 session.idle"])
    }),
  ),
)

it.effect("a session that is stopped does not go on with the end of its subagents", () =>
  run(() =>
    Effect.gen(function* () {
      const state = yield* RunState.Service
      const jobs = yield* BackgroundJob.Service
      // Takes a few more turns to end once interrupted, which leaves time for the stop to reach
      // the loop that waits for it. Stopping the jobs first and the loop afterwards would set
      // `wentOn`.
      const slowToStop = Effect.onInterrupt(Effect.never, () => Effect.repeat(Effect.yieldNow, { times: 10 }))
      yield* jobs.start({ id: child, type: "task", metadata: { parentSessionId: session }, run: slowToStop })
      let wentOn = false
      const loop = Effect.andThen(jobs.wait({ id: child }), () => {
        wentOn = true
        return Effect.never
      })
      yield* fork(state.ensureRunning(session, Effect.succeed(last), () => loop))
      yield* state.cancel(session)
      expect(wentOn).toBe(false)
    }),
  ),
)

it.effect("a stop ends what was asked for before it, and what comes later under its name", () =>
  run(() =>
    Effect.gen(function* () {
      const { cancel, watchStops } = yield* RunState.Service
      const before = yield* watchStops(session)
      yield* cancel(session, "early")
      // A stop without a name keeps the last one, so "early" still counts for a watch taken
      // afterwards.
      yield* cancel(session)
      const later = yield* Effect.forEach(["early", "other", undefined], (name) => watchStops(session, name))
      // `before` sees a newer stop than the one it started from, which was none. Of the later
      // watches, only "early" matches the kept name; the others see no new stop.
      expect(yield* Effect.all([before, ...later])).toEqual([true, true, false, false])
    }),
  ),
)

it.effect("disposing the instance stops its loops", () =>
  run((statuses) =>
    Effect.gen(function* () {
      const state = yield* RunState.Service
      let stopped = false
      const work = Effect.onInterrupt(Effect.never, () => Effect.sync(() => (stopped = true)))
      const loop = yield* fork(state.ensureRunning(session, Effect.succeed(last), () => work))
      yield* Effect.promise(() => disposeInstance("/project"))
      expect([yield* Fiber.join(loop), stopped]).toEqual([last, true])
      // Nothing was read before this, so the list also shows that a loop, unlike a command, isn't
      // announced as busy when it starts.
      expect(statuses()).toEqual(["ses_1 idle", "ses_1 session.idle"])
    }),
  ),
)
