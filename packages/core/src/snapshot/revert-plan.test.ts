import { expect, it } from "vitest"
import { moving, undoing } from "./revert-plan.ts"

const plan = (files: Readonly<Record<string, string>>) => new Map(Object.entries(files))
const [first, second] = [plan({ a: "s1", b: "s1" }), plan({ b: "s2", c: "s2" })]
const both = undoing([
  { snapshot: "s1", files: ["a", "b"] },
  { snapshot: "s2", files: ["b", "c"] },
])

it.each([
  { what: "a first revert", from: plan({}), to: both, moved: { a: "s1", b: "s1", c: "s2" } },
  { what: "a revert further back", from: second, to: both, moved: { a: "s1", b: "s1" } },
  { what: "a revert less far back", from: both, to: second, moved: { a: "original", b: "s2" } },
  { what: "no revert any more", from: first, to: plan({}), moved: { a: "original", b: "original" } },
])("$what touches no other files", ({ from, to, moved }) => {
  expect(moving(from, to, "original")).toEqual(plan(moved))
})

it("leaves what the user has saved after a change was cut off", () => {
  const cut = { snapshot: "s2", files: ["b"], kept: ["a"] }
  const changes = [{ snapshot: "s1", files: ["a"] }, cut]
  expect(undoing(changes)).toEqual(plan({ b: "s2" }))
  expect(undoing([...changes, { snapshot: "s3", files: ["a"] }])).toEqual(plan({ a: "s3", b: "s2" }))
})
