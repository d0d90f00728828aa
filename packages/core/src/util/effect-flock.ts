// Lock directories for service code: the same locks as `Flock`, with fixed timings and typed errors.
import { join } from "node:path"
import { Context, Effect, Function, Layer, Schedule, Schema, type Scope } from "effect"
import { makeGlobalNode } from "../effect/app-node.ts"
import { serviceUse } from "../effect/service-use.ts"
import * as Global from "../global.ts"
import * as LockDirectory from "./lock-directory.ts"

export class LockTimeoutError extends Schema.TaggedError<LockTimeoutError>()("LockTimeoutError", {
  key: Schema.String,
}) {}

export class LockCompromisedError extends Schema.TaggedError<LockCompromisedError>()("LockCompromisedError", {
  detail: Schema.String,
}) {}

/** The defect of a release that found the lock in other hands. */
export class ReleaseError extends Schema.TaggedError<ReleaseError>()("ReleaseError", {
  detail: Schema.String,
  cause: Schema.optional(Schema.Defect()),
}) {
  override get message() {
    return this.detail
  }
}

/** One attempt failed; the waiting loop goes on. */
class NotAcquired extends Schema.TaggedError<NotAcquired>()("NotAcquired", {}) {}

export type LockError = LockTimeoutError | LockCompromisedError

export interface Interface {
  /** Holds the lock of a key until the caller's scope closes. `dir` names another place than the state directory. */
  readonly acquire: (key: string, dir?: string) => Effect.Effect<void, LockError, Scope.Scope>
  /** Runs a task while holding the lock. */
  readonly withLock: {
    (key: string, dir?: string): <A, E, R>(body: Effect.Effect<A, E, R>) => Effect.Effect<A, E | LockError, R>
    <A, E, R>(body: Effect.Effect<A, E, R>, key: string, dir?: string): Effect.Effect<A, E | LockError, R>
  }
}

export class Service extends Context.Service<Service, Interface>()("EffectFlock") {}

const { staleMs, timeoutMs, baseDelayMs, maxDelayMs } = LockDirectory.defaults

const waiting = Schedule.min([
  Schedule.exponential(baseDelayMs, LockDirectory.delayGrowth),
  Schedule.spaced(maxDelayMs),
]).pipe(Schedule.jittered, Schedule.upTo({ duration: timeoutMs }))

const tryAcquire = Effect.fn("EffectFlock.tryAcquire")(function* (key: string, directory: string) {
  yield* Effect.annotateCurrentSpan({ key })
  const held = yield* Effect.tryPromise({
    // A prompt may wait for the lock that a killed server held.
    try: () => LockDirectory.attempt(directory, staleMs, true),
    catch: (error) => error,
  }).pipe(
    Effect.catch((error) =>
      error instanceof LockDirectory.Compromised
        ? Effect.fail(new LockCompromisedError({ detail: error.message }))
        : Effect.die(error),
    ),
  )
  return held ?? (yield* new NotAcquired())
})

const refusals = {
  missing: "metadata missing",
  unparsable: "metadata invalid",
  malformed: "metadata invalid",
  foreign: "token mismatch",
}

const release = (held: LockDirectory.Held) =>
  Effect.tryPromise({
    try: () => LockDirectory.confirm(held),
    catch: (error) =>
      error instanceof LockDirectory.Refused
        ? new ReleaseError({ detail: refusals[error.reason], cause: error.cause })
        : error,
  }).pipe(
    Effect.orDie,
    // A lock that stays behind is stale soon; the work that it protected is done.
    Effect.andThen(Effect.ignore(Effect.tryPromise(() => LockDirectory.remove(held)))),
  )

export const make = Effect.gen(function* () {
  const root = join((yield* Global.Service).state, "locks")

  const acquire: Interface["acquire"] = Effect.fn("EffectFlock.acquire")(function* (key, dir = root) {
    yield* Effect.annotateCurrentSpan({ key })
    const directory = yield* Effect.promise(() => LockDirectory.prepare(dir, key))
    const held = yield* Effect.acquireRelease(tryAcquire(key, directory), release).pipe(
      Effect.retry({ schedule: waiting, while: (error) => error._tag === "NotAcquired" }),
      Effect.catchTag("NotAcquired", () => Effect.fail(new LockTimeoutError({ key }))),
    )
    yield* Effect.promise(() => LockDirectory.touch(held)).pipe(
      Effect.repeat(Schedule.spaced(LockDirectory.heartbeatInterval(staleMs))),
      Effect.forkScoped,
    )
  })

  const withLock: Interface["withLock"] = Function.dual(
    (args) => Effect.isEffect(args[0]),
    <A, E, R>(body: Effect.Effect<A, E, R>, key: string, dir?: string) =>
      Effect.scoped(Effect.andThen(acquire(key, dir), body)),
  )

  return Service.of({ acquire, withLock })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [Global.node] })
export const use = serviceUse(Service)
