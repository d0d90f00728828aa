/*
 * Tests how events are declared and collected, with one live definition and two versions of one
 * durable type shared by the cases.
 */
import { Schema } from "effect"
import { describe, expect, it } from "vitest"
import { DateTimeUtcFromMillis } from "./base.ts"
import * as Event from "./event.ts"

const durability = (version: number) => ({ aggregate: "sessionID", version })
const Plain = Event.define({ type: "thing.seen", schema: { at: DateTimeUtcFromMillis } })
const First = Event.define({ type: "thing.made", schema: { sessionID: Schema.String }, durable: durability(1) })
const Second = Event.define({ type: "thing.made", schema: { sessionID: Schema.String }, durable: durability(2) })

// The round trip turns 5 into a date and back. `toStrictEqual` tells an absent key from an
// undefined one, so it also proves that encoding drops the undefined `metadata` and `location`.
it("a definition is the schema of its envelope", () => {
  const wire = { id: "evt_1", type: "thing.seen", data: { at: 5 } }
  const event = Schema.decodeUnknownSync(Plain)(wire)
  expect(Schema.encodeUnknownSync(Plain)({ ...event, metadata: undefined, location: undefined })).toStrictEqual(wire)
  expect(() => Schema.decodeUnknownSync(Plain)({ ...wire, type: "thing.made" })).toThrow()
  expect(() => Schema.decodeUnknownSync(Plain)({ ...wire, id: "evt1" })).toThrow()
  // The key must be missing altogether, not just undefined.
  expect("durable" in Plain).toBe(false)
})

describe("latest", () => {
  it("keeps the highest version, whatever the order", () => {
    expect(Event.latest([First, Second]).get("thing.made")).toBe(Second)
    // The second `Second` is the same object and is skipped before versions are compared;
    // otherwise its equal version would throw.
    expect(Event.latest([Second, First, Second]).get("thing.made")).toBe(Second)
  })

  it("refuses two definitions that no version tells apart", () => {
    const live = Event.define({ type: "thing.made", schema: {} })
    const again = Event.define({ type: "thing.made", schema: {}, durable: durability(1) })
    // The first pair lacks a version on one side, the second has version 1 on both.
    for (const pair of [
      [First, live],
      [First, again],
    ]) {
      expect(() => Event.latest(pair)).toThrow("Duplicate latest event definition for thing.made")
    }
  })
})

it("durable maps stored keys to durable definitions, each once", () => {
  // `Plain` has no durability and is left out without an error.
  const map = Event.durable([Plain, First, Second])
  expect([...map.keys()]).toEqual(["thing.made.1", "thing.made.2"])
  expect(() => Event.durable([First, First])).toThrow("Duplicate durable event definition for thing.made.1")
  // The result is a read-only wrapper, not a `Map`, so it has no `set`.
  expect("set" in map).toBe(false)
})
