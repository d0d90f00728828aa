// One task at a time on a snapshot repository, also across server processes and whichever service uses it.
import { join } from "node:path"
import type { AbsolutePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import * as FSUtil from "../fs-util.ts"
import * as Global from "../global.ts"
import * as Flock from "../util/flock.ts"
import * as KeyedMutex from "../util/keyed-mutex.ts"
import { type Operation, OperationError } from "./schema.ts"

// The next turn after a server was killed waits for as long as its lock counts as held. Mostly the end of its process
// shows; where it doesn't, the wait is shorter than the usual minute.
const lock = { dir: join(Global.Path.state, "locks"), staleMs: 10_000, checksProcess: true }

// Waiting tasks of this process line up here, and only the first of them asks for the lock on disk.
const repositories = KeyedMutex.makeUnsafe()

export const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  return (operation: Operation, directory: AbsolutePath) => {
    const held = Effect.catchDefect(Flock.effect(`snapshot:${directory}`, lock), (cause) =>
      Effect.fail(new OperationError({ operation, directory, message: `Can't lock snapshots: ${cause}`, cause })),
    )
    return <A, E, R>(task: Effect.Effect<A, E, R>) =>
      held.pipe(
        // Whoever left Git's own lock behind is gone, since nobody else works here now.
        Effect.andThen(Effect.ignore(fs.remove(join(directory, "index.lock"), { force: true }))),
        Effect.andThen(task),
        Effect.scoped,
        repositories.withLock(directory),
      )
  }
})

export type SnapshotLock = Effect.Success<typeof make>
