/*
 * Ranks a few paths for typed queries, then compares a small limit with a full ranking of many
 * texts.
 */
import { expect, it } from "vitest"
import { rank } from "./fuzzy.ts"

const paths = [
  "package-lock.json",
  "packages/core/src/session/index.ts",
  "packages/core/src/session/",
  "packages/core/src/session/processor.ts",
  "packages/core/src/shell.ts",
  "packages/llm/README.md",
  "README.md",
  "src/components/UserMenu.tsx",
]

it.each([
  ["readme", ["README.md", "packages/llm/README.md"]],
  ["sesproc", ["packages/core/src/session/processor.ts"]],
  ["src\tproc", ["packages/core/src/session/processor.ts"]],
  ["um", ["src/components/UserMenu.tsx"]],
  ["session", paths.slice(1, 4).toSorted((a, b) => a.length - b.length)],
  ["llmz", []],
  ["emdaer", []],
])("%s", (query, expected) => {
  // Only the top results are compared, since weaker fits may follow. Looking at one at least makes
  // an empty expectation mean that nothing fits.
  expect(rank(query, paths, 10).slice(0, Math.max(expected.length, 1))).toEqual(expected)
})

it("keeps the best of many, and the shortest when nothing is asked for", () => {
  // Lengths repeat every 70 texts, so many penalties tie. A limit of 7 trims at 114 candidates,
  // and ties must still keep their input order.
  const many = Array.from({ length: 5000 }, (_, index) => `a/${"x".repeat(index % 70)}/b${index}`)
  const all = rank("b", many, many.length)
  expect(all).toHaveLength(many.length)
  expect(rank("b", many, 7)).toEqual(all.slice(0, 7))
  expect(rank("", paths, 1)).toEqual(["README.md"])
})
