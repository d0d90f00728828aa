// The agents that every project has, and the permission rules that all agents start from.
import { join, relative } from "node:path"
import { limits } from "@zodezidez/core/util/rule-limits"
import type { Ruleset } from "@zodezidez/schema/v1/permission"
import { fromConfig, merge } from "../permission/rules.ts"
import { prompts } from "./prompts.ts"
import type { Info } from "./record.ts"

/**
 * What the permission rules of an agent depend on outside this code. The rule sets are placed at
 * different points of the merge, and since a later rule wins over an earlier one, that place
 * decides how much weight each has.
 */
export interface Surroundings {
  readonly worktree: string
  /** Allows the folders outside the project that every agent is given. */
  readonly given: Ruleset
  /** Allows the planning agent to write the plans of projects without version control. */
  readonly plans: Ruleset
  /** The rules of the user's configuration. */
  readonly user: Ruleset
}

/**
 * Gives a config object with one key for each pattern, in the order of the list. A pattern that
 * occurs twice leaves one key, and an empty list gives an empty object, so spreading it adds no
 * rule.
 */
const allow = (patterns: ReadonlyArray<string>) =>
  Object.fromEntries(patterns.map((pattern) => [pattern, "allow" as const]))

type Rules = Parameters<typeof fromConfig>[0]

/**
 * The order carries the meaning, as the last matching rule decides. `given` has to follow the
 * general "ask" for `external_directory`, or its folders would be asked about too. Under `read`,
 * "app.env.example" matches "*", "*.env.*" and "*.env.example" and ends as "allow", while
 * "app.env" ends as "ask". The user's rules are left out, so that callers can put them last.
 */
const defaultRules = ({ given }: Surroundings) =>
  merge(
    fromConfig({ "*": "allow", doom_loop: "ask", external_directory: "ask" }),
    given,
    fromConfig({
      question: "deny",
      plan_enter: "deny",
      plan_exit: "deny",
      read: { "*": "allow", "*.env": "ask", "*.env.*": "ask", "*.env.example": "allow" },
    }),
  )

/** An agent that the configuration adds, before its own settings apply. */
export const newAgent = (name: string, surroundings: Surroundings): Info => ({
  name,
  mode: "all",
  permission: merge(defaultRules(surroundings), surroundings.user),
  options: {},
  native: false,
})

/** In the order in which one is chosen when the configuration names no default. */
export const builtInAgents = (surroundings: Surroundings): ReadonlyArray<Info> => {
  const { worktree, given, plans, user } = surroundings
  const defaults = defaultRules(surroundings)
  // Merges from general to specific: the defaults, the agent's own rules, its places, its limits,
  // then the user's rules. Rules passed through `limits` hold against a later "allow" but not
  // against a stricter rule: a user's `edit: "allow"` leaves "a.ts" denied for `plan`, and a
  // user's `edit: "deny"` also closes its plan files. `limited` and `places` are taken out of the
  // traits so that they don't end up in the record. The traits come last, which lets `mode:
  // "subagent"` replace "primary".
  const agent = (
    name: string,
    rules: Rules,
    {
      limited = {},
      places = [],
      ...traits
    }: Omit<Partial<Info>, "permission"> & { readonly limited?: Rules; readonly places?: Ruleset },
  ) => ({
    name,
    mode: "primary" as const,
    native: true,
    options: {},
    permission: merge(defaults, fromConfig(rules), places, limits(fromConfig(limited)), user),
    ...traits,
  })

  // Within one agent the order of keys counts as well. `explore` starts with a "deny" for
  // everything, which also overrides the folders allowed by the defaults, so it opens its tools
  // one by one and gets `given` a second time through `places`. For `plan`, the "*" under `edit`
  // has to stand before the plan files that are excepted from it.
  return [
    agent(
      "build",
      { question: "allow", plan_enter: "allow" },
      { description: "The default agent. Executes tools based on configured permissions." },
    ),
    agent(
      "plan",
      { question: "allow", plan_exit: "allow" },
      {
        description: "Plan mode. Disallows all edit tools.",
        places: plans,
        limited: {
          // That subagent is there to change things.
          task: { general: "deny" },
          edit: {
            "*": "deny",
            [join(".zodezidez", "plans", "*.md")]: "allow",
            ...allow(plans.map(({ pattern }) => relative(worktree, `${pattern}.md`))),
          },
        },
      },
    ),
    agent(
      "general",
      { todowrite: "deny" },
      {
        mode: "subagent",
        description:
          "General-purpose agent for researching complex questions and executing multi-step tasks. Use this agent to execute multiple units of work in parallel.",
      },
    ),
    agent(
      "explore",
      {
        "*": "deny",
        grep: "allow",
        glob: "allow",
        list: "allow",
        bash: "allow",
        webfetch: "allow",
        websearch: "allow",
        read: "allow",
        external_directory: "ask",
      },
      {
        mode: "subagent",
        description:
          'Fast agent specialized for exploring codebases. Use this when you need to quickly find files by patterns (eg. "src/components/**/*.tsx"), search code for keywords (eg. "API endpoints"), or answer questions about the codebase (eg. "how do API endpoints work?"). When calling this agent, specify the desired thoroughness level: "quick" for basic searches, "medium" for moderate exploration, or "very thorough" for comprehensive analysis across multiple locations and naming conventions.',
        prompt: prompts.explore,
        places: given,
        limited: { edit: "deny" },
      },
    ),
    agent("compaction", { "*": "deny" }, { hidden: true, prompt: prompts.compaction }),
    agent("title", { "*": "deny" }, { hidden: true, prompt: prompts.title, temperature: 0.5 }),
    agent("summary", { "*": "deny" }, { hidden: true, prompt: prompts.summary }),
  ]
}
