// What permission rules decide. Their order counts: the last rule that matches wins, unless it is looser than a limit.
import * as Global from "@zodezidez/core/global"
import * as RuleLimits from "@zodezidez/core/util/rule-limits"
import { lastWord, lastWords } from "@zodezidez/core/util/rule-limits"
import type * as PermissionConfig from "@zodezidez/core/v1/config/permission"
import type { Rule, Ruleset } from "@zodezidez/schema/v1/permission"
import { match } from "../util/wildcard.ts"

/** Without a rule that matches, the user is asked. */
export const evaluate = (permission: string, pattern: string, ...rulesets: ReadonlyArray<Ruleset>): Rule => {
  const matching = about(permission, merge(...rulesets)).filter((rule) => match(pattern, rule.pattern))
  return lastWord(matching, ({ action }) => action) ?? { action: "ask", permission, pattern: "*" }
}

/** Whether a pattern is one of the places that the server gives to its agents for such a use. */
export const isGiven = (permission: string, pattern: string, use: RuleLimits.Use, ruleset: Ruleset) =>
  RuleLimits.isGiven(
    about(permission, ruleset).filter((rule) => match(pattern, rule.pattern)),
    use,
    ({ action }) => action,
  )

export const merge = (...rulesets: ReadonlyArray<Ruleset>): Ruleset => rulesets.flat()

/** The rules that have a say in a permission, whatever they are for. */
export const about = (permission: string, ruleset: Ruleset): Ruleset =>
  ruleset.filter((rule) => match(permission, rule.permission))

/** Those that name a permission, and are not for all of them. */
export const naming = (permission: string, ruleset: Ruleset): Ruleset =>
  about(permission, ruleset).filter((rule) => rule.permission !== "*")

/** What the later rules say about that in which the earlier ones have a say, and about nothing else. */
export const overruling = (earlier: Ruleset, later: Ruleset): Ruleset => [
  ...earlier.flatMap(({ permission }) => about(permission, later).map((rule) => ({ ...rule, permission }))),
  ...later.filter(({ permission }) => about(permission, earlier).length > 0),
]

/** Puts the home directory in place of "~" or "$HOME" at the start of a path. */
export const expand = (pattern: string) => pattern.replace(/^(?:~|\$HOME)(?=\/|$)/, () => Global.Path.home)

export const fromConfig = (config: PermissionConfig.Info): Ruleset =>
  Object.entries(config).flatMap(
    ([permission, rule]): Ruleset =>
      typeof rule === "string"
        ? [{ permission, action: rule, pattern: "*" }]
        : Object.entries(rule).map(([pattern, action]) => ({ permission, pattern: expand(pattern), action })),
  )

/** Tools that ask for the permission of another name. */
const permissions = new Map([
  ["write", "edit"],
  ["apply_patch", "edit"],
  ["list_mcp_resources", "read"],
  ["list_mcp_resource_templates", "read"],
  ["read_mcp_resource", "read"],
])

/** The tools that could only ever be denied, which a model needn't see. */
export const disabled = (tools: Iterable<string>, ruleset: Ruleset): ReadonlySet<string> =>
  new Set(
    [...tools].filter((tool) =>
      lastWords(about(permissions.get(tool) ?? tool, ruleset)).some(
        ({ pattern, action }) => pattern === "*" && action === "deny",
      ),
    ),
  )

export const visibleTools = <Tool>(tools: Readonly<Record<string, Tool>>, ruleset: Ruleset): Record<string, Tool> => {
  const hidden = disabled(Object.keys(tools), ruleset)
  return Object.fromEntries(Object.entries(tools).filter(([name]) => !hidden.has(name)))
}
