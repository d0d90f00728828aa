/*
 * Gives titleOf whole model answers and checks that thoughts are dropped, the first line with
 * words is taken, and long lines are cut to at most 100 characters.
 */
import { expect, it } from "vitest"
import { titleOf } from "./title.ts"

// Four emoji take two units each, so 96 + 8 = 104 is too long, and a cut at 97 would split the
// first one.
it.each<[answer: string, title: string | undefined]>([
  ["\n  Fix the login  \nMore", "Fix the login"],
  ["<think>What\nis this?</think>\n\nFix the login", "Fix the login"],
  ["<think>a</think>Fix <think>b</think> it", "Fix it"],
  ["a".repeat(100), "a".repeat(100)],
  ["a".repeat(150), `${"a".repeat(97)}...`],
  [`${"a".repeat(96)}${"😀".repeat(4)}`, `${"a".repeat(96)}...`],
  ["<think>nothing</think>\n", undefined],
])("%j is the title %j", (answer, title) => {
  expect(titleOf(answer)).toBe(title)
})
