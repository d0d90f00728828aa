// How permission rules are weighed, in both generations: the last one that matches wins, unless it is looser than a limit.

type Action = "allow" | "ask" | "deny"
type Rules<Rule> = ReadonlyArray<Rule>

/** Marks a limit. As a symbol it stays out of everything that clients and models get to see. */
const LIMIT = Symbol("limit")

/** Makes limits of rules: those that come later can be stricter, but only another limit can be looser. */
export const limits = <Rule extends object>(rules: Rules<Rule>): Rules<Rule> =>
  rules.map((rule) => ({ ...rule, [LIMIT]: true }))

export const onlyLimits = <Rule extends object>(rules: Rules<Rule>): Rules<Rule> =>
  rules.filter((rule) => LIMIT in rule)

/** Of rules that all have a say, the last one and the last limit: the stricter decides. */
export const lastWords = <Rule extends object>(matching: Rules<Rule>): Rules<Rule> =>
  [matching.at(-1), matching.findLast((rule) => LIMIT in rule)].filter((rule) => !!rule)

const GIVEN = Symbol("given")

/** What is done in a place: "read" changes nothing there. */
export type Use = "read" | "write"

/** Marks the rules for the places that the system itself gives to its agents: there, no such use needs a question. */
export const given = <Rule extends object>(use: Use, rules: Rules<Rule>): Rules<Rule> =>
  rules.map((rule) => ({ ...rule, [GIVEN]: use }))

/** Of rules that all have a say: whether they give the place for such a use. Only a denial that comes later takes it back. */
export const isGiven = <Rule extends object>(matching: Rules<Rule>, use: Use, actionOf: (rule: Rule) => Action) => {
  const last = matching.findLastIndex((rule) => GIVEN in rule && (rule[GIVEN] === "write" || use === "read"))
  const later = matching.slice(last + 1).filter((rule) => actionOf(rule) !== "ask")
  return last >= 0 && (later.length === 0 || actionOf(lastWord(later, actionOf)!) === "allow")
}

const strictness = { allow: 0, ask: 1, deny: 2 }

/** The rule that decides. */
export const lastWord = <Rule extends object>(matching: Rules<Rule>, actionOf: (rule: Rule) => Action) =>
  lastWords(matching).toSorted((a, b) => strictness[actionOf(b)] - strictness[actionOf(a)])[0]
