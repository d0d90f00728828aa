/*
 * Pins the prefix table by its counts and checks on sample commands how many leading words
 * `prefix` keeps.
 */
import { expect, it } from "vitest"
import { ARITY, prefix } from "./arity.ts"

it("knows 136 prefixes", () => {
  // A prefix listed twice would collapse in the map and lower its count.
  const counts = [1, 2, 3].map((arity) => [...ARITY.values()].filter((value) => value === arity).length)
  expect(counts).toEqual([25, 64, 47])
})

it.each([
  ["", ""],
  ["ls -la", "ls"],
  ["git", "git"],
  ["git status --short", "git status"],
  ["git stash pop --index", "git stash pop"],
  ["docker compose up -d", "docker compose up"],
  ["gh pr list --limit 3", "gh pr list"],
  ["sudo rm -rf x", "sudo"],
  ["./build.sh all", "./build.sh"],
  ["Git status", "Git"],
])("%s is named by %s", (command, expected) => {
  expect(prefix(command.split(" ").filter(Boolean)).join(" ")).toBe(expected)
})
