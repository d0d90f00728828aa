// Waits until this server's log has caught up with a state that a workspace's server has reported.
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Clock, Effect, Fiber } from "effect"
import type { Frame } from "../bus/global.ts"
import { SyncAbortedError, SyncTimeoutError } from "./errors.ts"
import type { EventLog, SequenceState } from "./event-log.ts"
import { listenFor } from "./util.ts"
import { TIMEOUT } from "./workspace-server.ts"

const failure = (state: SequenceState, signal: AbortSignal | undefined) => {
  if (!signal?.aborted) {
    return new SyncTimeoutError({ message: `Timed out waiting for sync fence: ${JSON.stringify(state)}`, state })
  }
  const cause: unknown = signal.reason
  return new SyncAbortedError({ message: cause instanceof Error ? cause.message : "Request aborted", cause })
}

export const make = (log: Pick<EventLog, "last">) => {
  const missingEvents = Effect.fnUntraced(function* (state: SequenceState) {
    let count = 0
    for (const [aggregate, seq] of Object.entries(state)) count += Math.max(0, seq - (yield* log.last(aggregate)))
    return count
  })

  /** The time begins anew whenever a listed aggregate advances, and only then. */
  return Effect.fn("Workspace.waitForSync")(function* (
    workspaceID: WorkspaceID,
    state: SequenceState,
    signal?: AbortSignal,
    timeout: number = TIMEOUT,
  ) {
    const fn = ({ workspace, payload }: Frame) =>
      workspace === workspaceID || (payload as { readonly type?: unknown }).type === "sync"
    let missing = Number.POSITIVE_INFINITY
    let deadline = 0

    const isSynced = Effect.gen(function* () {
      // Before the log is read, or the last event could pass in between.
      const next = yield* listenFor({ fn, timeout, signal })
      const before = missing
      missing = yield* missingEvents(state)
      if (missing === 0) return true
      const now = yield* Clock.currentTimeMillis
      if (missing < before) deadline = now + timeout
      if (now >= deadline || signal?.aborted) return yield* failure(state, signal)
      // However this ends, the next look at the log decides.
      yield* Effect.timeoutOption(Fiber.await(next), deadline - now)
      return false
    }).pipe(Effect.scoped)

    yield* Effect.repeat(isSynced, { until: (synced) => synced })
  })
}
