/*
 * Checks `allowsMore` in both directions over pairs of rule sets: the looser one must allow more
 * than the stricter, and the reverse holds only where each is looser somewhere. A second table
 * covers changes that open nothing, and a last case the cap on the number of rules.
 */
import { expect, it } from "vitest"
import { allowsMore } from "./allows-more.ts"
import { approvalModePermissions } from "./presets.ts"

const { ask, approve, full } = approvalModePermissions
const git = { "*": "ask", "git *": "allow" }

it.each([
  ["full access", approve, full],
  ["the middle mode", ask, approve],
  ["no rules at all", ask, undefined],
  ["one allowed command", ask, { ...ask, bash: git }],
  ["a ban that became a question", { ...ask, bash: "deny" }, ask],
  [
    "a stricter and a looser rule",
    { ...approve, bash: "ask" },
    { ...approve, bash: "deny", external_directory: "allow" },
  ],
  ["another order", { "*": "allow", bash: "ask" }, { bash: "ask", "*": "allow" }],
  [
    "a pattern that may fit what another one guards",
    { bash: { "rm *": "ask" } },
    { bash: { "rm *": "ask", "*.tmp": "allow" } },
  ],
])("%s: looser one way, and not the other way round unless it is both", (name, strict, loose) => {
  expect(allowsMore(loose, strict)).toBe(true)
  // Only the pair with a stricter and a looser rule is true both ways: going back turns the ban on
  // bash into a question.
  expect(allowsMore(strict, loose)).toBe(name.startsWith("a stricter"))
})

it.each([
  ["itself", approve, approve],
  ["the server's defaults", approve, undefined],
  ["a short form", ask, { "*": "ask" }],
  ["a stricter mode", full, ask],
  ["a ban on top", { "*": "ask" }, { ...ask, bash: { ...git, "git *": "ask", "rm *": "deny" } }],
  ["more questions beside a ban", { ...approve, bash: "deny" }, { ...ask, bash: "deny" }],
])("%s allows nothing more", (_, before, now) => expect(allowsMore(now, before)).toBe(false))

it("gives up on a file with thousands of rules", () => {
  // Far above MOST_RULES, so the answer is yes without comparing pairs, although the sets are
  // equal.
  const many = Object.fromEntries(Array.from({ length: 20_000 }, (_, index) => [`a${index}`, "ask"]))
  expect(allowsMore(many, many)).toBe(true)
})
