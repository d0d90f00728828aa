// Tool calls run beside the script, each in a fiber of its own; the script itself never runs twice at once. This is
// how it starts them, waits for them and combines them.
import type { Node } from "acorn"
import { Cause, Effect, Exit, Fiber } from "effect"
import { spreadItems } from "../stdlib/value.ts"
import { dataObject, type Outcome, SandboxPromise } from "../values.ts"
import { caughtErrorValue, normalizeError } from "./diagnostics.ts"
import { failure, InterpreterRuntimeError, ProgramThrow } from "./errors.ts"
import { type Interpreter, type Task, wait } from "./model.ts"

/**
 * Sizes the semaphore that runScript makes for a run: a ninth call waits until one of eight gives
 * its permit back.
 */
export const TOOL_CALL_CONCURRENCY = 8

export const createToolCallPromise = (run: Interpreter, path: ReadonlyArray<string>, args: Array<unknown>) => {
  // Made before the fiber, since the call must be able to look at its interrupted flag once it
  // gets a permit.
  const promise = new SandboxPromise()
  const invocation = run.tools.invoke(path, args)
  // The loser of a race may get the permit of another loser before it is interrupted itself.
  const call = run.callPermits.withPermit(Effect.suspend(() => (promise.interrupted ? Effect.interrupt : invocation)))
  // It stays in this set until something observes it. What is left at the end of the script is
  // waited for by drainPendingSettlements.
  run.pendingSettlements.add(promise)
  // The script goes on only when the fiber is attached, so observePromise can count on it. The
  // fork belongs to the scope that runScript opens, and ends with it.
  return wait(
    Effect.map(Effect.forkScoped(call, { startImmediately: true }), (fiber) => Object.assign(promise, { fiber })),
  )
}

const toOutcome = (exit: Exit.Exit<unknown, unknown>): Outcome => {
  if (Exit.isSuccess(exit)) return { status: "fulfilled", value: exit.value }
  // Kept apart from failure, because settle must not hand a cancellation to the script as an
  // ordinary error.
  if (Cause.hasInterruptsOnly(exit.cause)) return { status: "cancelled" }
  return { status: "failed", error: Cause.squash(exit.cause) }
}

function* observePromise(run: Interpreter, promise: SandboxPromise): Task<Outcome> {
  // Whoever observes a promise takes over its failure, so it leaves the set before the wait and is
  // not reported a second time.
  run.pendingSettlements.delete(promise)
  return promise.immediate ?? (yield* wait(Effect.map(Fiber.await(promise.fiber!), toOutcome)))
}

/** What `await` makes of a value. */
export function* settle(run: Interpreter, value: unknown, node?: Node): Task {
  if (!(value instanceof SandboxPromise)) return value
  const outcome = yield* observePromise(run, value)
  if (outcome.status === "fulfilled") return outcome.value
  if (outcome.status === "failed") throw outcome.error
  // Cancelled, but not by a race: the run itself is being stopped, so it interrupts itself and the
  // script gets no error to catch.
  if (!value.interrupted) return yield* wait(Effect.interrupt)
  throw failure("This tool call was interrupted because another value settled a Promise.race first.", node)
}

const observeItems = (run: Interpreter, name: string, list: unknown) => {
  const items = spreadItems(list)
  if (!items) {
    throw failure(
      `Promise.${name} expects an array of promises or plain values (e.g. Promise.${name}(items.map((item) => tools.ns.tool(item)))).`,
    )
  }
  // All are taken out at once, not one by one as they are awaited. Otherwise, when Promise.all
  // fails on its first item and the script catches that, a failure of the second would still end
  // the run as unhandled.
  for (const item of items) if (item instanceof SandboxPromise) run.pendingSettlements.delete(item)
  return items
}

function* all(run: Interpreter, list: unknown): Task {
  const values: Array<unknown> = []
  for (const item of observeItems(run, "all", list)) {
    // The calls are running already, so waiting in list order costs no extra time and keeps the
    // values in place. A later failure shows only after the items before it have settled.
    values.push(yield* settle(run, item))
    if (run.isDue()) yield
  }
  return values
}

function* allSettled(run: Interpreter, list: unknown): Task {
  const outcomes: Array<unknown> = []
  for (const item of observeItems(run, "allSettled", list)) {
    try {
      outcomes.push(Object.assign(dataObject(), { status: "fulfilled", value: yield* settle(run, item) }))
    } catch (error) {
      outcomes.push(Object.assign(dataObject(), { status: "rejected", reason: caughtErrorValue(error) }))
    }
    if (run.isDue()) yield
  }
  return outcomes
}

const isToolCall = (item: unknown): item is SandboxPromise => item instanceof SandboxPromise && !item.immediate

function* race(run: Interpreter, list: unknown): Task {
  const items = observeItems(run, "race", list)
  if (items.length === 0) throw failure("Promise.race([]) would never settle; provide at least one promise or value.")
  // A call that is listed twice is waited for and interrupted once.
  const calls = [...new Set(items.filter(isToolCall))]
  // A plain value or an immediate promise wins without any waiting, even behind a call: [call, 4]
  // gives 4.
  const settled = items.findIndex((item) => !isToolCall(item))
  // Fiber.await succeeds with an exit even when the call has failed, so the first to finish wins,
  // not the first to succeed.
  const winner =
    settled === -1
      ? yield* wait(Effect.raceAll(calls.map((call) => Effect.as(Fiber.await(call.fiber!), call))))
      : items[settled]
  const losers = calls.filter((call) => call !== winner)
  // Set on every loser before the first is interrupted. The flag stops one that is still queued
  // for a permit, and tells settle why the call was cancelled.
  for (const loser of losers) loser.interrupted = true
  yield* wait(Fiber.interruptAll(losers.map(({ fiber }) => fiber!)))
  return yield* settle(run, winner)
}

/** The three that combine wait themselves: they give their result, not a promise of it. */
export const promiseStatics = new Map(
  Object.entries<(run: Interpreter, value: unknown) => unknown>({
    all,
    allSettled,
    race,
    resolve: (_, value) =>
      value instanceof SandboxPromise ? value : new SandboxPromise({ status: "fulfilled", value }),
    reject: (_, value) => new SandboxPromise({ status: "failed", error: new ProgramThrow(value) }),
  }),
)

/** A call that nobody has awaited still runs to its end, and its failure is not lost. */
export function* drainPendingSettlements(run: Interpreter): Task<void> {
  // observePromise deletes the current entry during the loop, which a Set allows. The first
  // failure in the order of starting ends the loop.
  for (const promise of run.pendingSettlements) {
    const outcome = yield* observePromise(run, promise)
    if (outcome.status !== "failed") continue
    const { kind, message } = normalizeError(outcome.error)
    throw new InterpreterRuntimeError(`Unhandled rejection from an un-awaited tool call: ${message}`, undefined, kind, [
      "Await tool calls - `const result = await tools.ns.tool(...)` - so failures can be caught and handled.",
    ])
  }
}
