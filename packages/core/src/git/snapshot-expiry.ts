// When the states in a snapshot repository are forgotten, whichever generation recorded them.
import { Effect, Schedule } from "effect"
import type { Interface } from "./contract.ts"
import type { Repository } from "./schema.ts"

const days = 7

/** A failure is logged; the next run tries again. */
export const expire = (git: Interface, repository: Repository) =>
  git.tree.expire({ repository, days }).pipe(
    Effect.andThen(Effect.logInfo("cleanup", { prune: `${days}.days` })),
    Effect.catch((error) => Effect.logWarning("cleanup failed", { error })),
  )

/** Runs a clean-up every hour while the scope is open. The first waits a minute, so that it delays no first prompt. */
export const schedule = <R>(cleanup: Effect.Effect<void, never, R>) =>
  cleanup.pipe(
    Effect.catchCause((cause) => Effect.logError("cleanup loop failed", { cause })),
    Effect.repeat(Schedule.spaced("1 hour")),
    Effect.delay("1 minute"),
    Effect.forkScoped,
  )
