// What a subagent may not do in the session that it gets for a task. These rules come after its own, so they win.
import { limits, onlyLimits } from "@zodezidez/core/util/rule-limits"
import { type Rule, Ruleset } from "@zodezidez/schema/v1/permission"
import type { SessionInfo } from "@zodezidez/schema/v1/session"
import { Schema } from "effect"
import { about, evaluate } from "../permission/rules.ts"
import { type Info, keyOf } from "./record.ts"

export interface Input {
  /** The rules of the session that hands out the task. */
  readonly parent: Ruleset
  readonly subagent: Ruleset
  /** Tools that are for primary agents only. */
  readonly primaryTools: ReadonlyArray<string>
}

const deny = (permission: string): Rule => ({ permission, pattern: "*", action: "deny" })

export const deriveSubagentSessionPermission = ({ parent, subagent, primaryTools }: Input): Ruleset => {
  // A ban that the parent was under until its rules were loosened is none any more.
  const inherited = parent.filter(
    ({ permission, pattern, action }) =>
      permission === "external_directory" ||
      (action === "deny" && evaluate(permission, pattern, parent).action === "deny"),
  )
  // Without a word about them in its own rules, a subagent neither keeps a list nor starts subagents.
  const unmentioned = ["todowrite", "task"].filter((tool) => subagent.every(({ permission }) => permission !== tool))
  const rules = [...inherited, ...unmentioned.map(deny)]
  const isDenied = (tool: string) =>
    rules.some(({ permission, pattern, action }) => permission === tool && pattern === "*" && action === "deny")
  return [...rules, ...primaryTools.filter((tool) => !isDenied(tool)).map(deny)]
}

const KEY = "callerLimits"
const isRuleset = Schema.is(Ruleset)

type Session = Pick<SessionInfo, "metadata" | "parentID">

/** The limits that a session works under because of the agent that gave it its task. */
export const callerLimits = ({ metadata, parentID }: Session): Ruleset => {
  const remembered = parentID && metadata?.[KEY]
  return isRuleset(remembered) ? limits(remembered) : []
}

/**
 * What an agent may not do through others either. The planning agent changes nothing, and so nobody changes anything for
 * it, directly or by handing the task on. Other agents may hand on what they can't do themselves.
 */
export const limitsOfCaller = (caller: string, session: Session, plan: Info | undefined): Ruleset =>
  plan?.native && caller === keyOf(plan) ? onlyLimits(about("edit", plan.permission)) : callerLimits(session)

/** The metadata of a session that works under these limits from now on. */
export const withCallerLimits = ({ metadata = {} }: Session, limits: Ruleset): NonNullable<Session["metadata"]> => {
  const { [KEY]: _, ...others } = metadata
  return limits.length === 0 ? others : { ...others, [KEY]: limits }
}
