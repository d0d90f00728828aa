// A subagent's session inherits little of its chat's rules, and only once. So that a change to stricter rules reaches
// it, the rules of the chat's root session are looked up whenever it is about to act.
import { Effect } from "effect"
import type * as Session from "./session.ts"

/** Nothing for a root session itself. */
export const rootRules = Effect.fnUntraced(function* (sessions: Session.Interface, { parentID }: Session.Info) {
  let root: Session.Info | undefined
  for (let id = parentID; id; id = root?.parentID) {
    root = yield* Effect.catchTag(sessions.get(id), "NotFoundError", () => Effect.undefined)
  }
  return root?.permission
})
