// What the permission rules of the second generation say about an action on a resource.
import type { Request, Rule, Ruleset } from "@zodezidez/schema/permission"
import * as RuleLimits from "../util/rule-limits.ts"
import { lastWord, lastWords } from "../util/rule-limits.ts"
import * as Wildcard from "../util/wildcard.ts"

export const merge = (...rulesets: ReadonlyArray<Ruleset>): Ruleset => rulesets.flat()

/** The last rule that matches, unless it is looser than a limit. Without one, the user is asked. */
export const evaluate = (action: string, resource: string, ...rulesets: ReadonlyArray<Ruleset>): Rule => {
  const matching = relevant(action, merge(...rulesets)).filter((rule) => Wildcard.match(resource, rule.resource))
  return lastWord(matching, ({ effect }) => effect) ?? { action, resource: "*", effect: "ask" }
}

/** Whether a resource is one of the places that the system gives to its agents for such a use. */
export const isGiven = (action: string, resource: string, use: RuleLimits.Use, rules: Ruleset) =>
  RuleLimits.isGiven(
    relevant(action, rules).filter((rule) => Wildcard.match(resource, rule.resource)),
    use,
    ({ effect }) => effect,
  )

/**
 * What an agent's rules say about a request. Saved permissions answer for the user, and so never lift a denial. A rule of
 * its own makes a part count against the whole, and never for it.
 */
export const decide = (
  { action, resources }: Pick<Request, "action" | "resources">,
  parts: ReadonlyArray<string>,
  rules: Ruleset,
  saved: Ruleset,
): Rule["effect"] => {
  const effects = resources.map((resource) => evaluate(action, resource, rules).effect)
  const own = parts.map((part) => evaluate(action, part, rules)).filter(({ resource }) => resource !== "*")
  const ofParts = new Set(own.map(({ effect }) => effect))
  if (effects.includes("deny") || ofParts.has("deny")) return "deny"
  const isAllowed = (resource: string, index: number) =>
    (effects[index] === "allow" && !ofParts.has("ask")) || evaluate(action, resource, saved).effect === "allow"
  return resources.every(isAllowed) ? "allow" : "ask"
}

/** The rules that speak of an action, whatever their resource. */
export const relevant = (action: string, rules: Ruleset) => rules.filter((rule) => Wildcard.match(action, rule.action))

/** Whether the last word on an action is to deny it on every resource. */
export const disables = (action: string, rules: Ruleset) =>
  lastWords(relevant(action, rules)).some(({ resource, effect }) => resource === "*" && effect === "deny")
