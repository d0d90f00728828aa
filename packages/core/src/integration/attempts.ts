// OAuth sign-ins under way. They live in memory: a client starts one, then polls, completes or cancels it.
import type { OAuth } from "@zodezidez/schema/credential"
import { type Attempt, AttemptID, type AttemptStatus, type AttemptTime } from "@zodezidez/schema/integration"
import { Cause, Clock, Effect, Exit, Schedule, Scope } from "effect"
import type { Authorization } from "./draft.ts"
import { type AuthorizationError, authorizing, CodeRequiredError } from "./errors.ts"

// In milliseconds.
const attemptLifetime = 600_000
/**
 * Leaves a polling client time to read the outcome. A cancelled attempt is not kept at all.
 */
const terminalRetention = 60_000
/**
 * Expiry takes effect when a scrub runs, so an attempt may stay pending for up to about this long
 * after its time.
 */
const scrubInterval = 30_000

export interface Interface {
  /** An id without an attempt is a defect. */
  readonly status: (id: AttemptID) => Effect.Effect<AttemptStatus>
  /** Does nothing to an attempt that has ended. One that is completing already is a defect. */
  readonly complete: (input: {
    readonly attemptID: AttemptID
    readonly code?: string | undefined
  }) => Effect.Effect<void, CodeRequiredError | AuthorizationError>
  readonly cancel: (id: AttemptID) => Effect.Effect<void>
}

type Store = (value: OAuth) => Effect.Effect<void>

interface Pending {
  readonly time: AttemptTime
  readonly authorization: Authorization
  readonly store: Store
  /**
   * Holds what `authorize` opened and, for an "auto" attempt, the fiber that runs its callback.
   * Closing it releases the one and interrupts the other.
   */
  readonly scope: Scope.Closeable
  /** "completing" while the callback runs. Once it is "settling", neither a cancel nor the scrub can take it away. */
  phase: "waiting" | "completing" | "settling"
}

const notFound = (id: AttemptID) => Effect.die(new Error(`OAuth attempt not found: ${id}`))

/**
 * Reduces a cause to one line for the client. The fallback covers errors with an empty message.
 */
const messageOf = (cause: Cause.Cause<unknown>) => {
  const error = Cause.squash(cause)
  return (error instanceof Error ? error.message : String(error)) || "Authorization failed"
}

export const make = Effect.gen(function* () {
  // The scope of the layer. Attempts fork theirs from it, so none outlives the service.
  const parent = yield* Effect.scope
  // An id is in at most one of the two maps: `end` moves it from here to `ended`, and a cancel
  // just deletes it.
  const pending = new Map<AttemptID, Pending>()
  const ended = new Map<AttemptID, { readonly status: AttemptStatus; readonly removeAt: number }>()

  const end = Effect.fnUntraced(function* (id: AttemptID, { scope }: Pending, status: AttemptStatus) {
    const now = yield* Clock.currentTimeMillis
    // Nothing yields between these two lines, so a status request can't fall into a gap where the
    // id is in neither map.
    pending.delete(id)
    ended.set(id, { status, removeAt: now + terminalRetention })
    // The callback of an "auto" attempt runs in that very scope.
    yield* Effect.forkIn(Scope.close(scope, Exit.void), parent)
  })

  /** Runs the callback and ends the attempt by its outcome. It is "complete" only once the credential is stored. */
  const settle = (id: AttemptID, attempt: Pending, callback: () => Effect.Effect<OAuth, unknown>) =>
    Effect.uninterruptibleMask((restore) =>
      Effect.gen(function* () {
        // Just the callback can be interrupted. Its failure or interruption is caught as an exit,
        // so that the steps below still run and the attempt gets an ending.
        const tokens = yield* Effect.exit(restore(authorizing(callback)))
        // A cancel or the scrub took the attempt away while the callback ran. Its tokens are
        // dropped unstored, though a failure is still passed to the caller.
        if (!pending.has(id)) return yield* Effect.asVoid(tokens)
        // Set in the same synchronous stretch as the check above, so no cancel can come between
        // them.
        attempt.phase = "settling"
        // The store runs only if there are tokens. `stored` thus carries the failure of either
        // step, and both end the attempt as "failed".
        const stored = yield* Effect.exit(Effect.flatMap(tokens, attempt.store))
        const { time } = attempt
        const status: AttemptStatus = Exit.isSuccess(stored)
          ? { status: "complete", time }
          : { status: "failed", message: messageOf(stored.cause), time }
        yield* end(id, attempt, status)
        // Passes the outcome on to the caller of `complete`, after the status has been recorded.
        return yield* stored
      }),
    )

  const start = Effect.fnUntraced(function* (
    authorize: () => Effect.Effect<Authorization, unknown, Scope.Scope>,
    store: Store,
  ) {
    const scope = yield* Scope.fork(parent)
    // If `authorize` fails or is interrupted, no attempt is recorded that could release the scope
    // later, so it is closed at once.
    const authorization = yield* authorizing(authorize).pipe(
      Scope.provide(scope),
      Effect.onError((cause) => Scope.close(scope, Exit.failCause(cause))),
    )
    const attemptID = AttemptID.create()
    const created = yield* Clock.currentTimeMillis
    const time = { created, expires: created + attemptLifetime }
    const { url, instructions, mode } = authorization
    // An "auto" attempt has no code to wait for and starts out as "completing", which is also why
    // `complete` refuses it.
    const attempt: Pending = { time, authorization, store, scope, phase: mode === "auto" ? "completing" : "waiting" }
    // Must come before the fork: `settle` takes an id that is not in the map for a cancelled one
    // and would drop the tokens.
    pending.set(attemptID, attempt)
    if (authorization.mode === "auto") {
      // The attempt's status reports a failure.
      yield* Effect.forkIn(Effect.ignoreCause(settle(attemptID, attempt, () => authorization.callback)), scope)
    }
    return { attemptID, url, instructions, mode, time } satisfies Attempt
  })

  const scrub = Effect.gen(function* () {
    const now = yield* Clock.currentTimeMillis
    for (const [id, { removeAt }] of ended) if (removeAt <= now) ended.delete(id)
    for (const [id, attempt] of pending) {
      const { time, phase } = attempt
      // One that is "settling" is left alone even past its time, as its credential is being
      // written and its real outcome follows.
      if (time.expires <= now && phase !== "settling") yield* end(id, attempt, { status: "expired", time })
    }
  })
  // Runs once at the start, then again 30 seconds after each run, until the layer's scope closes.
  yield* Effect.forkScoped(Effect.repeat(scrub, Schedule.spaced(scrubInterval)))

  const operations: Interface = {
    status: Effect.fn("Integration.attempt.status")(function* (id) {
      const attempt = pending.get(id)
      if (attempt) return { status: "pending", time: attempt.time } as const
      return ended.get(id)?.status ?? (yield* notFound(id))
    }),
    complete: Effect.fn("Integration.attempt.complete")(function* ({ attemptID, code }) {
      const attempt = pending.get(attemptID)
      // Repeating a request after the end succeeds quietly, even if the attempt failed; `status`
      // tells which it was.
      if (!attempt) return ended.has(attemptID) ? undefined : yield* notFound(attemptID)
      const { authorization, phase } = attempt
      // Comes before any change of phase, so the client can try again with a code. An empty code
      // counts as none.
      if (authorization.mode === "code" && !code) return yield* new CodeRequiredError({ attemptID })
      if (authorization.mode === "auto" || phase !== "waiting") {
        return yield* Effect.die(new Error(`OAuth attempt already completing: ${attemptID}`))
      }
      // Claims the attempt before anything yields, so that a second request can't send another
      // code while the first is being exchanged.
      attempt.phase = "completing"
      yield* settle(attemptID, attempt, () => authorization.callback(code!))
    }),
    cancel: Effect.fn("Integration.attempt.cancel")(function* (id) {
      const attempt = pending.get(id)
      if (!attempt || attempt.phase === "settling") return
      // Deleted before the scope closes, so that a callback still running for `complete` finds the
      // id gone when it returns. Later requests for the status of this id die as not found.
      pending.delete(id)
      yield* Scope.close(attempt.scope, Exit.void)
    }),
  }
  return { start, operations }
})
