/*
 * Runs `agrees` over pairs of a setting as the files spell it and the server's copy of it. A
 * reference matches whatever is present, empty objects count as absent, and lists must be equally
 * long.
 */
import { expect, it } from "vitest"
import { agrees } from "./setting.ts"

it.each<[boolean, unknown, unknown]>([
  [true, { prompt: "a", steps: 2 }, { steps: 2, prompt: "a", options: {}, permission: {} }],
  [true, { command: ["run", "{env:KEY}"] }, { command: ["run", "secret"] }],
  [false, { prompt: "a" }, { prompt: "b" }],
  [false, { command: ["run", "{env:KEY}", "-v"] }, { command: ["run", "secret"] }],
  [false, undefined, { prompt: "taken out of the file" }],
  [false, { prompt: "new in the file" }, undefined],
  [false, { constructor: "a" }, {}],
])("tells %s whether the server's copy agrees with the files: %j, %j", (expected, spelled, copy) => {
  expect(agrees(spelled, copy)).toBe(expected)
})
