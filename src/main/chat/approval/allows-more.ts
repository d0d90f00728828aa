// Tells whether changed permission rules allow anything that the earlier ones did not. The last rule that matches decides,
// and of two patterns nobody can say for sure what they have in common. In doubt the answer is yes.
import type { PermissionRule } from "../client/sessions.ts"
import { type Loose, recordOf } from "../model/loose.ts"
import { completeRules, ignored } from "./presets.ts"

const strictness = { allow: 0, ask: 1, deny: 2 }

/** Each pair of rules is compared, and a file may have any number of them. */
const MOST_RULES = 500

const rulesOf = (config: Loose | undefined) =>
  completeRules(config).filter(({ permission }) => !ignored.has(permission))

/** No tool asks under both names. */
const areApart = (left: string, right: string) =>
  left.toLowerCase() !== right.toLowerCase() && [left, right].every((name) => /^[\w-]+$/.test(name))

export function allowsMore(changed: Loose | undefined, earlier: Loose | undefined): boolean {
  const [now, before] = [rulesOf(changed), rulesOf(earlier)]
  if (now.length + before.length > MOST_RULES) return true

  /** Whether some question may be decided by the one rule now, and was by the other before. */
  const mayDecide = (rule: PermissionRule, old: PermissionRule) => {
    if (areApart(rule.permission, old.permission)) return false
    const permissions = ["*", rule.permission, old.permission]
    const patterns = ["*", rule.pattern, old.pattern]
    const overrules = ({ permission, pattern }: PermissionRule) =>
      permissions.includes(permission) && patterns.includes(pattern)
    return !now.slice(now.indexOf(rule) + 1).some(overrules) && !before.slice(before.indexOf(old) + 1).some(overrules)
  }
  return now.some((rule) =>
    before.some((old) => strictness[rule.action] < strictness[old.action] && mayDecide(rule, old)),
  )
}

const patternsOf = (value: unknown): Loose => recordOf(value) ?? (value === undefined ? {} : { "*": value })

const withRule = (config: Loose, name: string, pattern: string, action: unknown): Loose => {
  const isPlain = pattern === "*" && !recordOf(config[name])
  return { ...config, [name]: isPlain ? action : { ...patternsOf(config[name]), [pattern]: action } }
}

/** The chosen rules, made stricter by whichever of the others allow nothing more. */
export function tightened(chosen: Loose | undefined, others: Loose | undefined): Loose | undefined {
  if (!allowsMore(others, chosen)) return others
  let result: Loose = chosen ?? {}
  for (const [name, value] of Object.entries(others ?? {})) {
    for (const [pattern, action] of Object.entries(patternsOf(value))) {
      const next = withRule(result, name, pattern, action)
      const isChange = allowsMore(result, next) || allowsMore(next, result)
      if (isChange && !allowsMore(next, chosen)) result = next
    }
  }
  return Object.keys(result).length === 0 ? undefined : result
}
