/*
 * Drives the runner through its states with work that the tests hold open, and checks both what
 * callers get and which edges are logged. Each test takes a fresh runner from `setup`, forks its
 * callers, then opens gates or latches to let the work go on. The order of forks matters: a caller
 * starts, joins, queues or is refused by the state it finds.
 */
import { it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber, Latch } from "effect"
import { describe, expect } from "vitest"
import * as Runner from "./runner.ts"

/** A runner whose edges are logged, with work that ends when its gate opens. */
const setup = Effect.gen(function* () {
  const log: Array<string> = []
  const note = (line: string) => Effect.sync(() => void log.push(line))
  // The runner lives in the test's scope, not in a caller's fiber, so a run can outlast whoever
  // asked for it first.
  const runner = Runner.make<string, string>(yield* Effect.scope, { onIdle: note("idle"), onBusy: note("busy") })
  const work = (name: string) => {
    // A gate stays open once it is done, so a second pass of the same loop logs its start again
    // and ends at once.
    const gate = Deferred.makeUnsafe<string, string>()
    const run = Effect.andThen(
      note(`${name} starts`),
      Effect.onInterrupt(Deferred.await(gate), () => note(`${name} stops`)),
    )
    return { gate, run, loop: (reading: Effect.Effect<void>) => Effect.andThen(reading, run) }
  }
  return { log, runner, work }
})

/**
 * Ten yields let the other fibers run up to their next wait, without a clock.
 */
const settle = Effect.yieldNow.pipe(Effect.repeat({ times: 10 }))
const fork = <A, E>(effect: Effect.Effect<A, E>) => Effect.tap(Effect.forkChild(effect), () => settle)
const onInterrupt = Effect.succeed("cancelled")

describe("a loop", () => {
  it.effect("serves all who ask for it, and outlives the first of them", () =>
    Effect.gen(function* () {
      const { log, runner, work } = yield* setup
      const [one, other] = [work("one"), work("other")]
      const first = yield* fork(runner.ensureRunning(one.loop))
      const second = yield* fork(runner.ensureRunning(other.loop))
      yield* Fiber.interrupt(first)
      expect(runner.state.type).toBe("Running")
      // Somebody has joined since the loop looked, so it looks again.
      yield* Deferred.succeed(one.gate, "done")
      expect(yield* Fiber.join(second)).toBe("done")
      // Two passes of `one` and none of `other`: who joins gets the loop in flight, and its own is
      // dropped. Idle is announced before the outcome is given, so the log is complete after the
      // join.
      expect(log).toEqual(["one starts", "one starts", "idle"])
      expect(yield* Effect.flip(runner.ensureRunning(() => Effect.fail("broken")))).toBe("broken")
      expect(runner.busy).toBe(false)
    }),
  )

  it.effect("looks again only for those who joined after its last look", () =>
    Effect.gen(function* () {
      const { runner } = yield* setup
      const [looking, ending] = [Latch.makeUnsafe(), Latch.makeUnsafe()]
      let looks = 0
      const loop: Runner.Loop<string, string> = (reading) =>
        Effect.gen(function* () {
          yield* looking.await
          yield* reading
          looks++
          yield* ending.await
          return `after ${looks}`
        })
      const first = yield* fork(runner.ensureRunning(loop))
      const early = yield* fork(runner.ensureRunning(loop))
      yield* looking.open
      yield* settle
      const late = yield* fork(runner.ensureRunning(loop))
      yield* ending.open
      // `reading` cleared the mark that `early` had set, so the first pass alone would have
      // answered "after 1". `late` set it again, which brings one more pass, and all three share
      // its result.
      expect(yield* Effect.forEach([first, early, late], Fiber.join)).toEqual(["after 2", "after 2", "after 2"])
    }),
  )

  it.effect("can be followed by a new one before the cancelled one has stopped", () =>
    Effect.gen(function* () {
      const { log, runner, work } = yield* setup
      const cleaned = Latch.makeUnsafe()
      const slow = Effect.onInterrupt(Effect.never, () => cleaned.await)
      const old = yield* fork(runner.ensureRunning(() => slow, onInterrupt))
      const cancelling = yield* fork(runner.cancel)
      const next = work("next")
      const following = yield* fork(runner.ensureRunning(next.loop))
      yield* cleaned.open
      yield* Fiber.join(cancelling)
      // The log has no "idle": when `cancel` ends, it finds the state Running again and stays
      // silent.
      expect([yield* Fiber.join(old), runner.state.type, log]).toEqual(["cancelled", "Running", ["next starts"]])
      yield* Deferred.succeed(next.gate, "done")
      expect(yield* Fiber.join(following)).toBe("done")
    }),
  )
})

describe("a command", () => {
  it.effect("keeps a loop waiting, and everything else out", () =>
    Effect.gen(function* () {
      const { log, runner, work } = yield* setup
      const [command, loop] = [work("command"), work("loop")]
      const shell = yield* fork(runner.startShell(command.run))
      expect(yield* Effect.flip(runner.startShell(command.run))).toBeInstanceOf(Runner.RunnerBusy)
      const queued = yield* fork(
        Effect.all([runner.ensureRunning(loop.loop), runner.ensureRunning(work("dropped").loop)], { concurrency: 2 }),
      )
      expect(runner.state.type).toBe("ShellThenRun")
      yield* Deferred.succeed(command.gate, "output")
      expect(yield* Fiber.join(shell)).toBe("output")
      yield* Deferred.succeed(loop.gate, "done")
      expect(yield* Fiber.join(queued)).toEqual(["done", "done"])
      // The second caller joined the queued run before it had started. Its first `reading` clears
      // that mark, so the loop starts once, and no "idle" comes between command and loop.
      expect(log).toEqual(["busy", "command starts", "loop starts", "idle"])
    }),
  )

  it.effect("is cancelled once it is ready, with the loop behind it", () =>
    Effect.gen(function* () {
      const { log, runner, work } = yield* setup
      const ready = Latch.makeUnsafe()
      const shell = yield* fork(runner.startShell(work("command").run, { onInterrupt, ready }))
      const queued = yield* fork(runner.ensureRunning(work("loop").loop, onInterrupt))
      const cancelling = yield* fork(runner.cancel)
      expect(log).toEqual(["busy", "command starts"])
      yield* ready.open
      yield* Fiber.join(cancelling)
      expect(yield* Effect.forEach([shell, queued], Fiber.join)).toEqual(["cancelled", "cancelled"])
      // The queued loop never started, so `cancel` itself fails its outcome, and "idle" is logged
      // once for both.
      expect(log).toEqual(["busy", "command starts", "command stops", "idle"])
    }),
  )

  it.effect("ends with its caller, and tells a failure from a cancellation", () =>
    Effect.gen(function* () {
      const { log, runner, work } = yield* setup
      yield* Fiber.interrupt(yield* fork(runner.startShell(work("command").run)))
      expect(log).toEqual(["busy", "command starts", "command stops", "idle"])
      const broken = Effect.onInterrupt(Effect.never, () => Effect.die("clean-up failed"))
      const shell = yield* fork(runner.startShell(broken, { onInterrupt }))
      yield* runner.cancel
      // A defect in the clean-up outranks the cancellation: the caller sees it instead of the
      // "cancelled" of `onInterrupt`.
      expect(Exit.hasDies(yield* Fiber.await(shell))).toBe(true)
      expect(yield* Effect.flip(runner.startShell(Effect.fail("no such shell")))).toBe("no such shell")
    }),
  )
})
