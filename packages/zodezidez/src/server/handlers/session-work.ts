// Work that clients ask a session for besides waiting for its answer: to go on in the background, and to sum up its
// history.
import { isDiskFull } from "@zodezidez/core/database/file-error"
import { NamedError } from "@zodezidez/core/util/error"
import { errorMessage } from "@zodezidez/core/util/error-format"
import type { SessionID } from "@zodezidez/schema/session-id"
import { Cause, Deferred, Effect, Exit } from "effect"
import * as Agent from "../../agent/agent.ts"
import * as EventV2Bridge from "../../event-v2-bridge.ts"
import * as SessionCompaction from "../../session/compaction.ts"
import * as SessionPrompt from "../../session/prompt.ts"
import * as SessionRevert from "../../session/revert.ts"
import * as SessionRunState from "../../session/run-state.ts"
import * as Session from "../../session/session.ts"
import { whileIdle } from "../../session/session-lock.ts"
import { isTold } from "../../session/turn/choice.ts"

/** Starts work that goes on when its client has gone, until the server stops. Clients hear of a failure as an event. */
export const makeBackground = Effect.gen(function* () {
  const events = yield* EventV2Bridge.Service
  const scope = yield* Effect.scope

  const report = Effect.fnUntraced(function* (name: string, sessionID: SessionID, cause: Cause.Cause<unknown>) {
    if (Cause.hasInterruptsOnly(cause)) return
    yield* Effect.logError(`${name} failed`, { sessionID, cause: Cause.pretty(cause) })
    const reason = Cause.squash(cause)
    if (isTold(reason)) return
    const message = errorMessage(reason instanceof NamedError ? reason.toObject() : reason)
    yield* events.publish(Session.Event.Error, { sessionID, error: new NamedError.Unknown({ message }).toObject() })
  })

  return (name: string, sessionID: SessionID, work: Effect.Effect<unknown, unknown>) =>
    Effect.forkIn(
      Effect.catchCause(work, (cause) => report(name, sessionID, cause)),
      scope,
      { startImmediately: true },
    )
})

/**
 * Starts a prompt in the background, and comes back when it is stored. When the disk is full the answer says so: a client
 * that believed its prompt taken would not keep the text.
 */
export const makePromptAsync = Effect.gen(function* () {
  const inBackground = yield* makeBackground
  const prompts = yield* SessionPrompt.Service
  const runs = yield* SessionRunState.Service

  return Effect.fnUntraced(function* (input: SessionPrompt.PromptInput, run: string | undefined) {
    const { sessionID, noReply } = input
    const isStopped = yield* runs.watchStops(sessionID, run)
    const taken = yield* Deferred.make<void>()
    const work = Effect.gen(function* () {
      const stored = yield* Effect.exit(prompts.prompt({ ...input, noReply: true }))
      const isRefused = Exit.isFailure(stored) && isDiskFull(Cause.squash(stored.cause))
      if (isRefused && (yield* Deferred.die(taken, Cause.squash(stored.cause)))) return
      yield* Deferred.succeed(taken, undefined)
      yield* stored
      if (!noReply) yield* prompts.loop({ sessionID }, isStopped)
    })
    yield* inBackground("prompt_async", sessionID, work)
    yield* Deferred.await(taken)
  })
})

export const makeSummarize = Effect.gen(function* () {
  const agents = yield* Agent.Service
  const compaction = yield* SessionCompaction.Service
  const prompts = yield* SessionPrompt.Service
  const reverts = yield* SessionRevert.Service
  const runs = yield* SessionRunState.Service
  const sessions = yield* Session.Service

  return Effect.fnUntraced(function* (input: Omit<SessionCompaction.CreateInput, "agent">) {
    const { sessionID } = input
    const isStopped = yield* runs.watchStops(sessionID)
    const request = Effect.gen(function* () {
      yield* reverts.cleanup(yield* sessions.get(sessionID))
      const prompt = yield* sessions.findMessage(sessionID, ({ info }) => info.role === "user")
      yield* compaction.create({ ...input, agent: prompt?.info.agent ?? (yield* agents.defaultAgent()) })
    })
    yield* whileIdle(runs, sessionID)(request)
    yield* prompts.loop({ sessionID }, isStopped)
  })
})
