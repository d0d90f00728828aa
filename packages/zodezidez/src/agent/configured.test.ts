/*
 * Checks which rule wins when the built-in rules, the user's, an agent's own entry and a session's
 * all speak about the same thing. Each case builds the agents, applies at most one configuration
 * entry, appends the session's rules and evaluates a single permission for a single pattern.
 * Together the cases show that an agent's own limits survive any later "allow", while a later
 * "ask" or "deny" can still tighten them. The last test checks the same for the list of tools that
 * are hidden.
 */
import { expect, it } from "vitest"
import { disabled, evaluate, fromConfig, merge } from "../permission/rules.ts"
import { builtInAgents, newAgent } from "./built-in.ts"
import { applyConfig } from "./configured.ts"

type Rules = Parameters<typeof fromConfig>[0]

/** Those of an agent in a session: `user` for all agents, `own` for this one. */
interface Given {
  readonly user?: Rules
  readonly own?: Rules
  readonly session?: Rules
}

/**
 * The three sources enter at different points: `user` while the agents are built, `own` through
 * `applyConfig`, and `session` at the very end, where a plain rule would win.
 */
const rulesOf = (name: string, { user = {}, own, session = {} }: Given) => {
  const surroundings = { worktree: "/p", given: [], plans: [], user: fromConfig(user) }
  // Without `own` there is no entry, and then only built-in agents exist. Cases for "review",
  // which isn't built in, therefore have to give `own`, or the lookup below finds nothing.
  const entries = own ? { [name]: { permission: own } } : {}
  const agent = applyConfig(builtInAgents(surroundings), entries, (name) => newAgent(name, surroundings)).get(name)!
  return merge(agent.permission, fromConfig(session))
}

const all = { "*": "allow", edit: "allow", bash: "allow", task: "allow" } as const
const nothing = { "*": "ask", edit: "ask", bash: "ask", task: "ask" } as const
const plan = ".zodezidez/plans/a.md"
const noRemoval = { bash: { "rm *": "deny" } } as const
/**
 * "git log" matches both patterns and the later one allows it; "ls" matches only "*" and is
 * denied.
 */
const onlyGit = { bash: { "*": "deny", "git *": "allow" } } as const

// A user's rule for all agents is no limit: `build` may edit under `edit: "deny"` once the session
// allows it. The same word in an agent's own entry holds. An own entry can also lift a built-in
// limit, as for `plan` with `edit: "allow"`, but a session that asks still turns that into "ask".
it.each<readonly [agent: string, permission: string, pattern: string, given: Given, action: string]>([
  ["review", "edit", "a.ts", { own: { edit: "deny" }, user: all, session: all }, "deny"],
  ["review", "edit", "a.ts", { own: { edit: "deny" }, session: nothing }, "deny"],
  ["review", "edit", "a.ts", { own: { edit: "ask" }, session: all }, "ask"],
  ["review", "edit", "a.ts", { own: { edit: "allow" }, session: nothing }, "ask"],
  ["build", "bash", "rm a", { own: noRemoval, session: all }, "deny"],
  ["build", "bash", "ls", { own: noRemoval, session: all }, "allow"],
  ["build", "bash", "git log", { own: onlyGit, session: all }, "allow"],
  ["build", "bash", "git push", { own: onlyGit, session: { bash: { "git push*": "ask" } } }, "ask"],
  ["build", "bash", "ls", { own: onlyGit, session: all }, "deny"],
  ["build", "edit", "a.ts", { user: { edit: "deny" }, session: all }, "allow"],

  ["plan", "edit", "a.ts", { session: all }, "deny"],
  ["plan", "edit", "a.ts", { session: nothing }, "deny"],
  ["plan", "edit", plan, { user: all, session: all }, "allow"],
  ["plan", "edit", plan, { session: { edit: "ask" } }, "ask"],
  ["plan", "edit", plan, { user: { edit: "deny" } }, "deny"],
  ["plan", "edit", "a.ts", { user: all, session: all, own: { edit: "allow" } }, "allow"],
  ["plan", "edit", "a.ts", { session: all, own: { edit: "ask" } }, "ask"],
  ["plan", "edit", "a.ts", { session: nothing, own: { edit: "allow" } }, "ask"],
  ["plan", "task", "general", { user: all, session: nothing }, "deny"],
  ["plan", "task", "general", { session: all, own: { task: "allow" } }, "allow"],
  ["plan", "task", "explore", { session: all }, "allow"],
  ["plan", "task", "explore", { user: { task: { explore: "deny" } } }, "deny"],
  ["explore", "edit", "a.ts", { user: all, session: all }, "deny"],
])("%s for %s of %s under %j: %s", (name, permission, pattern, given, action) => {
  expect(evaluate(permission, pattern, rulesOf(name, given)).action).toBe(action)
})

// `bash` is the counterpart: nothing in the agent's own entry denies it, so it must not show up
// among the hidden tools.
it("a tool that an agent's own rules deny stays hidden whatever the session allows", () => {
  expect([...disabled(["edit", "bash"], rulesOf("review", { own: { edit: "deny" }, session: all }))]).toEqual(["edit"])
})
