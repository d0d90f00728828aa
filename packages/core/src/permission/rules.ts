// What the permission rules of the second generation say about an action on a resource.
import type { Request, Rule, Ruleset } from "@zodezidez/schema/permission"
import * as Wildcard from "../util/wildcard.ts"

export const merge = (...rulesets: ReadonlyArray<Ruleset>): Ruleset => rulesets.flat()

/** The last rule that matches. Without one, the user is asked. */
export const evaluate = (action: string, resource: string, ...rulesets: ReadonlyArray<Ruleset>): Rule =>
  merge(...rulesets).findLast(
    (rule) => Wildcard.match(action, rule.action) && Wildcard.match(resource, rule.resource),
  ) ?? { action, resource: "*", effect: "ask" }

/** What an agent's rules say about a request. Saved permissions answer for the user, and so never lift a denial. */
export const decide = (
  { action, resources }: Pick<Request, "action" | "resources">,
  rules: Ruleset,
  saved: Ruleset,
): Rule["effect"] => {
  if (resources.some((resource) => evaluate(action, resource, rules).effect === "deny")) return "deny"
  return resources.every((resource) => evaluate(action, resource, rules, saved).effect === "allow") ? "allow" : "ask"
}

/** The rules that speak of an action, whatever their resource. */
export const relevant = (action: string, rules: Ruleset) => rules.filter((rule) => Wildcard.match(action, rule.action))

/** Whether the last word on an action is to deny it on every resource. */
export const disables = (action: string, rules: Ruleset) => {
  const last = relevant(action, rules).at(-1)
  return last?.resource === "*" && last.effect === "deny"
}
