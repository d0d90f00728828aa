// Work that tells how things stand: all who ask before it has begun share one run, since that will tell them the same.
import { Cause, Deferred, Effect, Exit } from "effect"

/** The work runs `begin` when it no longer has to wait for its turn. Who asks later needs a run of their own. */
type Work<A, E, R> = (begin: Effect.Effect<void>) => Effect.Effect<A, E, R>

export const make = <A, E>() => {
  /** The outcome is missing when the one whose run it was has been interrupted. */
  const waiting = new Map<string, Deferred.Deferred<Exit.Exit<A, E> | undefined>>()

  const share = <R>(key: string, work: Work<A, E, R>): Effect.Effect<A, E, R> =>
    Effect.suspend(() => {
      const known = waiting.get(key)
      if (known) return Effect.flatMap(Deferred.await(known), (exit) => exit ?? share(key, work))
      const run = Deferred.makeUnsafe<Exit.Exit<A, E> | undefined>()
      const begin = Effect.sync(() => {
        if (waiting.get(key) === run) waiting.delete(key)
      })
      const end = (exit: Exit.Exit<A, E>) => {
        const isLost = Exit.isFailure(exit) && Cause.hasInterrupts(exit.cause)
        return Effect.andThen(begin, Deferred.succeed(run, isLost ? undefined : exit))
      }
      waiting.set(key, run)
      return Effect.onExit(work(begin), end)
    })
  return share
}
