// The rules under which an agent works in a session. Later rules win, so a general "allow" in the configuration or in the
// session would let `plan` and `explore` write files. These two keep their own rules for `edit`, and `plan` its ban on
// the subagent that would write for it.
import type { Rule, Ruleset } from "@zodezidez/schema/v1/permission"
import { about, evaluate, merge } from "../permission/rules.ts"
import type { Info } from "./record.ts"

/** About editing `general` can only be stricter: where it asks for or bans all editing, that holds. */
const withEditRules = (own: Ruleset, general: Ruleset): Ruleset => {
  const last = about("edit", general).at(-1)
  if (!last) return merge(own, general)
  const atMost = last.pattern === "*" ? last.action : "allow"
  const stricter = (action: Rule["action"]) => (action === "allow" ? atMost : action)
  const kept = about("edit", own).map(({ pattern, action }) => ({
    permission: "edit",
    pattern,
    action: stricter(action),
  }))
  return merge(own, general, atMost === "deny" ? [] : kept)
}

/** `general` after `own`, without what would let the agent edit by itself or through the subagent "general". */
export const keepingEditRules = (own: Ruleset, general: Ruleset): Ruleset => {
  const rules = withEditRules(own, general)
  const ban = evaluate("task", "general", own)
  const isBanned = ban.permission === "task" && ban.action === "deny"
  const isLifted = isBanned && evaluate("task", "general", rules).action !== "deny"
  return isLifted ? [...rules, { permission: "task", pattern: "general", action: "deny" }] : rules
}

export const rulesInSession = (agent: Pick<Info, "permission" | "keepsEditRules">, session: Ruleset = []): Ruleset =>
  (agent.keepsEditRules ? keepingEditRules : merge)(agent.permission, session)
