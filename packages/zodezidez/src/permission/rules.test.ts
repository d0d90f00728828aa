/*
 * Covers three things that permission rules do: pick an action for a command, come out of the
 * configuration, and hide tools from the model. The rules are plain objects passed straight in, so
 * a test's outcome rests on their order and patterns.
 */
import * as Global from "@zodezidez/core/global"
import { expect, it } from "vitest"
import * as Rules from "./rules.ts"

const rule = (permission: string, pattern: string, action: "allow" | "deny" | "ask") => ({
  permission,
  pattern,
  action,
})

it("the last rule that matches decides, whichever set it comes from", () => {
  const agent = [rule("*", "*", "allow"), rule("bash", "*", "ask"), rule("bash", "git *", "allow")]
  const session = [rule("bash", "git push*", "deny")]
  // A bare "git" counts as a match for "git *". "git push" matches all three agent rules as well,
  // but the session's set is merged after them and so has the last say.
  const cases = {
    "ls -la": "ask",
    git: "allow",
    "git status": "allow",
    "git push": "deny",
  }
  for (const [command, action] of Object.entries(cases)) {
    expect(Rules.evaluate("bash", command, agent, session).action, command).toBe(action)
  }
  expect(Rules.evaluate("edit", "a.ts", agent).action).toBe("allow")
  // The fallback carries the pattern "*", not the path that was asked about.
  expect(Rules.evaluate("edit", "a.ts")).toEqual(rule("edit", "*", "ask"))
})

it("rules come from the configuration in its order, with the home directory filled in", () => {
  const { home } = Global.Path
  // Only a whole first segment is replaced, and only once: the "~" inside "$HOME/~/b" stays, as
  // does "~a".
  const paths = { "~/a": "allow", $HOME: "deny", "$HOME/~/b": "ask", "~a": "deny", "/~": "deny" } as const
  // The texts of these rules reach the model, so the order of their fields counts too.
  expect(JSON.stringify(Rules.fromConfig({ bash: paths, edit: "deny" }))).toBe(
    JSON.stringify([
      rule("bash", `${home}/a`, "allow"),
      rule("bash", home, "deny"),
      rule("bash", `${home}/~/b`, "ask"),
      rule("bash", "~a", "deny"),
      rule("bash", "/~", "deny"),
      { permission: "edit", action: "deny", pattern: "*" },
    ]),
  )
})

it("a tool is hidden when its last rule denies everything", () => {
  const tools = { edit: 1, write: 2, apply_patch: 3, read_mcp_resource: 4, bash: 5 }
  const visible = (...rules: ReadonlyArray<ReturnType<typeof rule>>) => Object.keys(Rules.visibleTools(tools, rules))
  expect(visible(rule("edit", "*", "deny"), rule("read", "*", "deny"))).toEqual(["bash"])
  // write and apply_patch are looked up as "edit", so the later allowance for "*.md" keeps them
  // visible too.
  expect(visible(rule("*", "*", "deny"), rule("edit", "*.md", "allow"))).toEqual(["edit", "write", "apply_patch"])
  expect(visible(rule("edit", "*.ts", "deny"))).toEqual(Object.keys(tools))
})
