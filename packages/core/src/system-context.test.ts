/*
 * Checks what a model is told when sources change, end or can't be read. `contextOf` turns plain
 * names and values into sources, `begin` makes the first baseline, and `reconcile` compares new
 * values with a stored snapshot. The table of cases starts from one shared snapshot.
 */
import { Effect, Schema } from "effect"
import { expect, it } from "vitest"
import * as SystemContext from "./system-context.ts"
import { unavailable } from "./system-context.ts"

type Values = Readonly<Record<string, string | SystemContext.Unavailable>>

/** Only the source "fixed" can't tell of its end. */
const contextOf = (values: Values) =>
  SystemContext.combine(
    Object.entries(values).map(([name, value]) =>
      SystemContext.make({
        key: SystemContext.Key.make(`test/${name}`),
        codec: Schema.String,
        load: Effect.succeed(value),
        baseline: (value) => `${name}=${value}`,
        update: (from, to) => `${name}:${from}>${to}`,
        ...(name !== "fixed" && { removed: () => `no ${name}` }),
      }),
    ),
  )
/**
 * A failed initialization is thrown by `runSync`, which lets the last test use `toThrow`.
 */
const begin = (values: Values) => Effect.runSync(SystemContext.initialize(contextOf(values)))
const reconcile = (values: Values, stored: SystemContext.Snapshot) =>
  Effect.runSync(SystemContext.reconcile(contextOf(values), stored))

/**
 * Holds "test/b" as value "1" with the removal text "no b"; "test/fixed" has no such text, so
 * leaving it out forces a new baseline.
 */
const { snapshot } = begin({ fixed: "0", b: "1", a: "2" })

it.each<[string, Values, object]>([
  ["nothing", { fixed: "0", b: "1", a: "2" }, { _tag: "Unchanged" }],
  ["nothing of a source that is unavailable", { fixed: "0", b: unavailable, a: "2" }, { _tag: "Unchanged" }],
  ["changes and new sources, then ends by key", { fixed: "9", c: "3" }, { text: "fixed:0>9\n\nc=3\n\nno a\n\nno b" }],
  [
    "an update that keeps what is unavailable",
    { fixed: "0", b: unavailable },
    { snapshot: { "test/b": { value: "1" } } },
  ],
  ["a new baseline for an end without words", { b: "5", c: unavailable }, { generation: { baseline: "b=5" } }],
  ["no new baseline that would lose a known source", { b: unavailable }, { _tag: "ReplacementBlocked" }],
])("tells %s", (_, values, expected) => {
  // Matches only the fields a case names. In the last case the missing "fixed" asks for a new
  // baseline, but the known `b` is unavailable and blocks it.
  expect(reconcile(values, snapshot)).toMatchObject(expected)
})

it("makes a new baseline when a stored value has another form", () => {
  // The number 2 does not decode as a string, so no update can be phrased from it.
  expect(reconcile({ a: "2" }, { "test/a": { value: 2 } })).toMatchObject({ generation: { baseline: "a=2" } })
})

it("refuses a first baseline with a gap, and a key that occurs twice", () => {
  expect(() => begin({ a: "1", b: unavailable })).toThrow("blocked by unavailable sources: test/b")
  const one = contextOf({ a: "1" })
  expect(() => SystemContext.combine([one, one])).toThrow("Duplicate system context key: test/a")
})
