/*
 * Checks the matcher by tables of fitting and unfitting inputs, then letter case, then its cost on
 * a long text.
 */
import { expect, it } from "vitest"
import { match } from "./wildcard.ts"

// `git *` fits `git` because the match is tried again without the tail, while `gitk` fails both
// ways. `git --force` has one blank where `git * --force` needs two, one on either side of the
// star.
it.each([
  { pattern: "*", fits: ["", "anything", "a/b\nc"], not: [] },
  { pattern: "a\\b", fits: ["a/b", "a\\b"], not: ["ab"] },
  { pattern: "*.env", fits: [".env", "x.env", "deep/er/.env"], not: ["x.env.local", "xenv"] },
  { pattern: "*.env.*", fits: ["x.env.local"], not: ["x.env"] },
  { pattern: "git *", fits: ["git", "git status", "git commit -m 'a\nb'", "git "], not: ["gitk", " git"] },
  { pattern: "git*", fits: ["git", "gitk"], not: [] },
  { pattern: "git * --force *", fits: ["git push --force", "git push --force origin"], not: ["git --force"] },
  { pattern: "a?c", fits: ["abc", "a\nc", "a*c"], not: ["ac", "abbc"] },
  { pattern: "?", fits: ["x"], not: [""] },
  { pattern: "*a*b", fits: ["ab", "xaxbxb"], not: ["ba", "abx"] },
  { pattern: "[a](b).+^{c}$|d", fits: ["[a](b).+^{c}$|d"], not: ["a", "d", "[a](b)x+^{c}$|d"] },
])("$pattern", ({ pattern, fits, not }) => {
  // What stays after filtering are the wrongly judged inputs, so a failure names them.
  expect(fits.filter((input) => !match(input, pattern))).toEqual([])
  expect(not.filter((input) => match(input, pattern))).toEqual([])
})

// The platform is passed in, so both outcomes can be checked on one machine.
it("ignores letter case under Windows only", () => {
  expect(match("README", "readme", "win32")).toBe(true)
  expect(match("README", "readme", "linux")).toBe(false)
})

it("answers at once for patterns full of stars", () => {
  // A backtracking match would outlast the test's time limit.
  expect(match("a".repeat(100_000), "*a*a*a*a*a*a*b")).toBe(false)
})
