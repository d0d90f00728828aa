import { Effect } from "effect"
import { expect, it } from "vitest"
import { type Change, moving, undoing } from "./revert-plan.ts"

const plan = (files: Readonly<Record<string, string>>) => new Map(Object.entries(files))

/** "s1" and "s4" hold the same files. */
const undo = (changes: ReadonlyArray<Change<string>>) =>
  Effect.runSync(undoing(changes, (from, to, files) => Effect.succeed(from === "s1" && to === "s4" ? files : [])))

const [first, second] = [plan({ a: "s1", b: "s1" }), plan({ b: "s2", c: "s2" })]
/**
 * Gives a and b from "s1" and c from "s2": b is in both changes, and the first to list it wins.
 */
const both = undo([
  { snapshot: "s1", files: ["a", "b"] },
  { snapshot: "s2", files: ["b", "c"] },
])

// c is "s2" in both plans, so moving between them leaves it out.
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
  expect(undo(changes)).toEqual(plan({ b: "s2" }))
  // Being kept takes a out of the plan, so the later change enters it anew with "s3" instead of
  // "s1".
  expect(undo([...changes, { snapshot: "s3", files: ["a"] }])).toEqual(plan({ a: "s3", b: "s2" }))
})

it("leaves a file of which later changes have left nothing", () => {
  const made = { snapshot: "s1", until: "s2", files: ["a", "b"] }
  expect(undo([made, { snapshot: "s3", until: "s4", files: ["a"] }])).toEqual(plan({ b: "s1" }))
  // Without `until` the last state of a is unknown, so nothing is compared and a stays in the
  // plan.
  expect(undo([made, { snapshot: "s3", files: ["a"] }])).toEqual(plan({ a: "s1", b: "s1" }))
})
