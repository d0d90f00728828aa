// The calls of one answer run side by side. Those that change the same file take turns, in the order in which the model
// has given them: a later one may build on an earlier one.
import { Deferred, Effect } from "effect"
import { realOrGiven } from "../util/real-path.ts"

/** The place of one call among those of its answer. */
export interface Turn {
  /** Makes a change of these files after the changes that earlier calls make of them. */
  readonly change: (
    ...paths: ReadonlyArray<string>
  ) => <A, E, R>(change: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>
  /** Lets later calls go on. To be called however the call ends, and at once for one that changes no certain files. */
  readonly end: () => void
}

interface Place {
  /** The real paths of what the call changes, once it is known. */
  readonly files: Deferred.Deferred<ReadonlySet<string>>
  readonly done: Deferred.Deferred<void>
}

export class FileTurns {
  readonly #places: Array<Place> = []

  /** To be called in the order of the calls. */
  join(): Turn {
    const earlier = [...this.#places]
    const own: Place = { files: Deferred.makeUnsafe(), done: Deferred.makeUnsafe() }
    this.#places.push(own)
    const end = () => {
      Deferred.doneUnsafe(own.files, Effect.succeed(new Set()))
      Deferred.doneUnsafe(own.done, Effect.void)
    }
    const wait = Effect.fnUntraced(function* (paths: ReadonlyArray<string>) {
      const files = new Set(yield* Effect.promise(() => Promise.all(paths.map(realOrGiven))))
      yield* Deferred.succeed(own.files, files)
      // Only for earlier calls, so no two can wait for each other.
      for (const place of earlier) {
        if (!files.isDisjointFrom(yield* Deferred.await(place.files))) yield* Deferred.await(place.done)
      }
    })
    return {
      change:
        (...paths) =>
        (change) =>
          Effect.ensuring(Effect.andThen(wait(paths), change), Effect.sync(end)),
      end,
    }
  }
}
