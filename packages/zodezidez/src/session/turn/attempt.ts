// Running a tool outside a model call.
import { NamedError } from "@zodezidez/core/util/error"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { Cause, Effect } from "effect"

/** A failure in words for the user. */
export const reasonOf = (failure: unknown) =>
  NamedError.Unknown.isInstance(failure) ? failure.data.message : errorMessage(failure)

/** Gives the work a signal that fires when it is interrupted, and makes one failure of whatever goes wrong in it. */
export const attempt = <A, E, R>(run: (abort: AbortSignal) => Effect.Effect<A, E, R>): Effect.Effect<A, unknown, R> =>
  Effect.suspend(() => {
    const controller = new AbortController()
    return run(controller.signal).pipe(
      Effect.onInterrupt(() => Effect.sync(() => controller.abort())),
      Effect.catchCause((cause) =>
        Cause.hasInterruptsOnly(cause) ? Effect.interrupt : Effect.fail(Cause.squash(cause)),
      ),
    )
  })
