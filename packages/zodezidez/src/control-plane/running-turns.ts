// Ends the work of a session before it moves, in both generations: else it would go on writing where the session was.
import * as SessionV2 from "@zodezidez/core/session"
import type { SessionID } from "@zodezidez/schema/session-id"
import { Effect } from "effect"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as InstanceStore from "../project/instance-store.ts"
import * as SessionPrompt from "../session/prompt.ts"
import * as Session from "../session/session.ts"

export const make = Effect.gen(function* () {
  const instances = yield* InstanceStore.Service
  const prompts = yield* SessionPrompt.Service
  const sessions = yield* Session.Service

  /** A session with those of its subagents that are in the same place, each after its children. */
  const family = Effect.fnUntraced(function* (session: Session.Info): Effect.fn.Return<ReadonlyArray<SessionID>> {
    const children = (yield* sessions.children(session.id)).filter((child) => child.workspaceID === session.workspaceID)
    return [...(yield* Effect.forEach(children, family)).flat(), session.id]
  })

  /** Nothing runs in an instance that is not up. */
  const stopIn = Effect.fnUntraced(function* (directory: string, ids: ReadonlyArray<SessionID>) {
    const instance = yield* instances.running(directory)
    const stop = Effect.forEach(ids, (id) => prompts.cancel(id))
    if (instance) yield* Effect.provideService(stop, InstanceRef, instance)
  })

  return {
    family,
    stopIn,
    /** Gives the sessions that were stopped on this server. */
    stop: Effect.fnUntraced(function* (session: Session.Info) {
      // Parents first: a parent that saw its subagent end would go on with its turn.
      const running = (yield* family(session)).toReversed()
      yield* stopIn(session.directory, running)
      yield* Effect.forEach(running, (yield* SessionV2.Service).interrupt)
      return running
    }),
  }
})
