/*
 * Checks how the wait for a sync fence wakes, renews its time and ends. Each test replaces the log
 * with a stub whose last number it controls, and wakes the wait through the real bus. Deadlines
 * follow the test clock, which moves only where a test adjusts it.
 */
import { expect, it } from "@effect/vitest"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Effect, Fiber } from "effect"
import { TestClock } from "effect/testing"
import { GlobalBus } from "../bus/global.ts"
import * as FenceWait from "./fence-wait.ts"

const workspace = WorkspaceID.create()
const announce = () => GlobalBus.emit("event", { workspace, payload: { type: "any" } })
/** No real timer fires within a test. */
const HOUR = 3_600_000

it.effect("hears the event that arrives while it reads the log", () =>
  Effect.gen(function* () {
    // The first read gives -1, one event short of 0, and the second gives 0, so exactly two reads
    // leave 1 here.
    let last = -1
    const read = Effect.sync(() => {
      announce()
      return last++
    })
    yield* FenceWait.make({ last: () => read })(workspace, { ses_1: 0 }, undefined, HOUR)
    expect(last).toBe(1)
  }),
)

it.effect.each([
  { step: 1, outcome: { _tag: "Success" } },
  { step: 0, outcome: { failure: { message: 'Timed out waiting for sync fence: {"ses_1":4}' } } },
])("renews its time only when a listed session advances: $step", ({ step, outcome }) =>
  Effect.gen(function* () {
    let last = 0
    const wait = FenceWait.make({ last: () => Effect.succeed(last) })(workspace, { ses_1: 4 }, undefined, HOUR)
    const waiting = yield* Effect.forkChild(Effect.result(wait))
    for (let round = 0; round < 4; round++) {
      // Four rounds make 2.4 hours against a limit of one, so success needs the renewals; with
      // step 0 the time runs out during the second round.
      yield* TestClock.adjust(HOUR * 0.6)
      last += step
      announce()
    }
    expect(yield* Fiber.join(waiting)).toMatchObject(outcome)
  }),
)

it.effect("ends with the reason of an abort", () =>
  Effect.gen(function* () {
    const abort = new AbortController()
    const wait = FenceWait.make({ last: () => Effect.succeed(-1) })(workspace, { ses_1: 0 }, abort.signal, HOUR)
    const waiting = yield* Effect.forkChild(Effect.flip(wait), { startImmediately: true })
    abort.abort(new Error("Left"))
    expect(yield* Fiber.join(waiting)).toMatchObject({ _tag: "WorkspaceSyncAbortedError", message: "Left" })
  }),
)
