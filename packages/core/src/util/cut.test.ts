/*
 * Checks that cutting by UTF-16 units from either end drops a halved surrogate pair entirely.
 */
import { expect, it } from "vitest"
import { head, tail } from "./cut.ts"

it.each([
  ["a😀b", 4, "a😀b", "a😀b"],
  ["a😀b", 3, "a😀", "😀b"],
  ["a😀b", 2, "a", "b"],
  ["abc", 0, "", ""],
])("%s cut to %i", (text, length, beginning, end) => {
  expect([head(text, length), tail(text, length)]).toEqual([beginning, end])
})
