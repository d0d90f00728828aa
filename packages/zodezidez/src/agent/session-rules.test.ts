/*
 * Checks what an agent may do once `rulesInSession` has combined its rules with those of a
 * session. The agents are built and configured first, and the session's rules are handed over
 * separately. One table is about editing files, the other about the subagents to which `plan` may
 * give a task.
 */
import { describe, expect, it } from "vitest"
import { evaluate, fromConfig } from "../permission/rules.ts"
import { builtInAgents, newAgent } from "./built-in.ts"
import { applyConfig } from "./configured.ts"
import { rulesInSession } from "./session-rules.ts"

type Rules = Parameters<typeof fromConfig>[0]

/**
 * `own` becomes a configuration entry under the agent's name, and an absent source counts as an
 * empty rule set.
 */
const rulesOf = (name: string, given: { user?: Rules; session?: Rules; own?: Rules }) => {
  const surroundings = { worktree: "/p", outside: [], plans: [], user: fromConfig(given.user ?? {}) }
  const entries = given.own ? { [name]: { permission: given.own } } : {}
  const agent = applyConfig(builtInAgents(surroundings), entries, (name) => newAgent(name, surroundings)).get(name)!
  return rulesInSession(agent, fromConfig(given.session ?? {}))
}

describe("editing", () => {
  const all = { "*": "allow", edit: "allow" } as const
  const plan = ".zodezidez/plans/a.md"

  // The plan file and "a.ts" are tried under similar rules, because a ban on editing must leave
  // the plan file open, while a stricter word from the user or session reaches it too.
  it.each([
    ["plan", "a.ts", { session: all }, "deny"],
    ["plan", "a.ts", { session: { "*": "ask" } }, "deny"],
    ["explore", "a.ts", { user: all }, "deny"],
    ["explore", "a.ts", { user: all, session: all }, "deny"],
    ["plan", plan, { user: all, session: all }, "allow"],
    ["plan", plan, { session: { edit: "ask" } }, "ask"],
    ["plan", plan, { user: { edit: "deny" } }, "deny"],
    ["plan", "a.ts", { user: all, session: all, own: { edit: "allow" } }, "allow"],
    ["plan", "a.ts", { session: all, own: { edit: "ask" } }, "ask"],
    ["plan", "a.ts", { session: { "*": "ask" }, own: { edit: "allow" } }, "ask"],
    ["build", "a.ts", { user: { edit: "deny" }, session: all }, "allow"],
  ] as const)("by %s of %s under %j: %s", (name, file, given, action) => {
    expect(evaluate("edit", file, rulesOf(name, given)).action).toBe(action)
  })
})

// The rules are those of `plan` in each case; the first column is the pattern, the subagent to be
// started. Its built-in ban names "general" alone, so "explore" stays allowed until the user
// denies it.
it.each([
  ["general", { session: { "*": "allow" } }, "deny"],
  ["general", { user: { task: "allow" }, session: { "*": "ask" } }, "deny"],
  ["general", { session: { "*": "allow" }, own: { task: "allow" } }, "allow"],
  ["explore", { session: { "*": "allow" } }, "allow"],
  ["explore", { user: { task: { explore: "deny" } } }, "deny"],
] as const)("a task of plan for %s under %j: %s", (subagent, given, action) => {
  expect(evaluate("task", subagent, rulesOf("plan", given)).action).toBe(action)
})
