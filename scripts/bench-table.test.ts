/*
 * Checks the verdict at the edge of an aim: against 20, `times: 1.5` allows 30 and `more: 5`
 * allows 25, limits included. NaN fails every comparison, so it is missed.
 */
import type { Aim } from "@zodezidez/core/testing/bench"
import { expect, it } from "vitest"
import { benchTable } from "./bench-table.ts"

it.each<[number, Aim, string]>([
  [30, { times: 1.5 }, "met"],
  [31, { times: 1.5 }, "MISSED"],
  [25, { more: 5 }, "met"],
  [26, { more: 5 }, "MISSED"],
  [11, { most: 10 }, "MISSED"],
  [Number.NaN, { most: 10 }, "MISSED"],
])("%d against 20 with the aim %j: %s", (value, aim, verdict) => {
  // Row 2 follows the header and the dashes; the closing pipe leaves an empty last piece, hence
  // `at(-2)`.
  const row = benchTable([{ what: "it", value, baseline: ["bare", 20], aim }]).split("\n")[2]!
  expect(row.split("|").at(-2)!.trim()).toBe(verdict)
})
