// What changes a session's history as a whole takes turns: storing a prompt, making a revert final, reverting and
// undoing it, and the loop's reading of the history. None of it may run inside another of the same session.
import * as KeyedMutex from "@zodezidez/core/util/keyed-mutex"
import type { SessionID } from "@zodezidez/schema/session-id"
import { Effect } from "effect"
import type * as SessionRunState from "./run-state.ts"

const sessions = KeyedMutex.makeUnsafe()

export const withSessionLock = (id: SessionID) => sessions.withLock(id)

/** Takes the lock for a change that a session at work would not bear. Once begun, the change is completed. */
export const whileIdle =
  (runs: Pick<SessionRunState.Interface, "assertNotBusy">, id: SessionID) =>
  <A, E, R>(change: Effect.Effect<A, E, R>) =>
    withSessionLock(id)(Effect.andThen(runs.assertNotBusy(id), Effect.uninterruptible(change)))
