// What the permission rules of the second generation say about an action on a resource.
import type { Rule, Ruleset } from "@zodezidez/schema/permission"
import * as Wildcard from "../util/wildcard.ts"

export const merge = (...rulesets: ReadonlyArray<Ruleset>): Ruleset => rulesets.flat()

/** The last rule that matches. Without one, the user is asked. */
export const evaluate = (action: string, resource: string, ...rulesets: ReadonlyArray<Ruleset>): Rule =>
  merge(...rulesets).findLast(
    (rule) => Wildcard.match(action, rule.action) && Wildcard.match(resource, rule.resource),
  ) ?? { action, resource: "*", effect: "ask" }
