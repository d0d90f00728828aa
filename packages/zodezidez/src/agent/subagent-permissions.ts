// What a subagent may not do in the session that it gets for a task. These rules come after its own, so they win.
import type { Rule, Ruleset } from "@zodezidez/schema/v1/permission"

export interface Input {
  /** The rules of the session that hands out the task. */
  readonly parent: Ruleset
  readonly subagent: Ruleset
  /** Tools that are for primary agents only. */
  readonly primaryTools: ReadonlyArray<string>
}

const deny = (permission: string): Rule => ({ permission, pattern: "*", action: "deny" })

export const deriveSubagentSessionPermission = ({ parent, subagent, primaryTools }: Input): Ruleset => {
  const inherited = parent.filter(({ permission, action }) => permission === "external_directory" || action === "deny")
  // Without a word about them in its own rules, a subagent neither keeps a list nor starts subagents.
  const unmentioned = ["todowrite", "task"].filter((tool) => subagent.every(({ permission }) => permission !== tool))
  const rules = [...inherited, ...unmentioned.map(deny)]
  const isDenied = (tool: string) =>
    rules.some(({ permission, pattern, action }) => permission === tool && pattern === "*" && action === "deny")
  return [...rules, ...primaryTools.filter((tool) => !isDenied(tool)).map(deny)]
}
