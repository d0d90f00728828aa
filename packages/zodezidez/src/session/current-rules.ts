// The rules that count when an agent is about to act. They are looked up for each question, so that a change reaches
// the work that is under way. A subagent's session inherits little of its chat's rules, and only once: there those of
// the chat's root session count too, and the limits of whoever gave it its task.
import { Effect } from "effect"
import type * as Agent from "../agent/agent.ts"
import { callerLimits } from "../agent/subagent-permissions.ts"
import * as Permission from "../permission/index.ts"
import type * as Session from "./session.ts"

/** The session at the top, which the user talks to. One that is gone says nothing. */
export const rootOf = Effect.fnUntraced(function* (sessions: Session.Interface, session: Session.Info) {
  let root: Session.Info | undefined = session
  for (let id = session.parentID; id; id = root?.parentID) {
    root = yield* Effect.catchTag(sessions.get(id), "NotFoundError", () => Effect.undefined)
  }
  return root
})

export const currentRules = Effect.fnUntraced(function* (
  sessions: Session.Interface,
  sessionID: Session.Info["id"],
  agent: Pick<Agent.Info, "permission">,
): Effect.fn.Return<Permission.Rules> {
  const session = yield* Effect.orDie(sessions.get(sessionID))
  const root = yield* rootOf(sessions, session)
  return {
    ruleset: Permission.merge(agent.permission, session.permission ?? []),
    rootRuleset: Permission.merge(callerLimits(session), root?.permission ?? []),
  }
})
