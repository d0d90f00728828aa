// The assistant message that a piece of work writes into.
import * as V1 from "@zodezidez/schema/v1/session"
import { Cause, Effect, type Types } from "effect"
import * as InstanceState from "../../effect/instance-state.ts"
import * as MessageV2 from "../message-v2.ts"
import type { ModelRef } from "../prompt-input.ts"
import { EmptyTokens } from "../schema.ts"
import type * as Session from "../session.ts"
import { reasonOf } from "./attempt.ts"

/**
 * Mutable because the answer is changed in place while its work goes on: giveUp sets the error and
 * the time on the very object it was given.
 */
export type Answer = Types.Mutable<V1.Assistant>

/** Not stored yet. */
export const answerTo = Effect.fnUntraced(function* (
  { id: parentID, sessionID, model }: V1.User,
  agent: string,
  { providerID, modelID }: ModelRef = model,
) {
  const { directory: cwd, worktree: root } = yield* InstanceState.context
  const answer: Answer = {
    id: V1.MessageID.ascending(),
    parentID,
    sessionID,
    role: "assistant",
    mode: agent,
    agent,
    ...(model.variant !== undefined && { variant: model.variant }),
    path: { cwd, root },
    cost: 0,
    tokens: EmptyTokens,
    providerID,
    modelID,
    time: { created: Date.now() },
  }
  return answer
})

/** Completes an answer whose work has ended before its time, and says why. */
export const giveUp = Effect.fnUntraced(function* (
  sessions: Session.Interface,
  answer: Answer,
  cause: Cause.Cause<unknown>,
) {
  // An answer that is already complete keeps its time and error and is not stored again, so a
  // second call changes nothing.
  if (answer.time.completed !== undefined) return
  // An interrupt beside a real failure does not count as aborted; the squashed failure then gives
  // the reason.
  const aborted = Cause.hasInterruptsOnly(cause)
  const reason = aborted ? new DOMException("Aborted", "AbortError") : new Error(reasonOf(Cause.squash(cause)))
  // An error that the answer already carries wins over the one made from the cause.
  answer.error ??= MessageV2.fromError(reason, { providerID: answer.providerID, aborted })
  answer.time = { ...answer.time, completed: Date.now() }
  yield* sessions.updateMessage({ ...answer })
})
