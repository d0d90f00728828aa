// One change of a file at a time, across all sessions: from a tool's first look at the file, over the user's answers, to
// its write. Those of one answer come in the order in which the model has given them.
import { withFileLock } from "@zodezidez/core/util/file-update"
import { realTarget } from "@zodezidez/core/util/real-path"
import { Effect } from "effect"
import { type ToolContext, unlessAborted } from "../tool.ts"

/**
 * Holds the locks of all files while the change runs. Waiting for them, and for earlier calls, ends when the call is
 * aborted; from then on the change itself decides.
 */
export const withFileLocks = <A, R>(
  context: Pick<ToolContext, "abort" | "turn">,
  paths: ReadonlyArray<string>,
  change: Effect.Effect<A, Error, R>,
): Effect.Effect<A, Error, R> =>
  Effect.gen(function* () {
    const targets = yield* Effect.tryPromise({
      try: () => Promise.all(paths.map((path) => realTarget(path))),
      catch: (error) => error as Error,
    })
    let isHeld = false
    const held = Effect.suspend(() => {
      isHeld = true
      return change
    })
    // In the same order everywhere, so that two changes never wait for each other.
    const locked = [...new Set(targets)].toSorted().reduceRight((inner, target) => withFileLock(target)(inner), held)
    const aborted = Effect.catch(unlessAborted(context, Effect.never), (error) =>
      isHeld ? Effect.never : Effect.fail(error),
    )
    return yield* Effect.raceFirst(aborted, context.turn ? context.turn.change(...paths)(locked) : locked)
  })
