/*
 * Checks how layers of options combine, from plain JSON records up to the option classes built on
 * them. The cases fix the precedence of later layers, the handling of undefined at each depth and
 * the collapse of an empty result to undefined. They also hold the identity of a lone layer, which
 * callers may rely on.
 */
import { describe, expect, it } from "vitest"
import { mergeGenerationOptions, mergeHttpOptions, mergeJsonRecords, mergeProviderOptions } from "./merge.ts"
import { GenerationOptions, HttpOptions } from "./options.ts"

describe("mergeJsonRecords", () => {
  // In the third row a list replaces the record and is then replaced itself, so `b` does not come
  // back. In the fourth, merging two empty records yields undefined inside, and the key survives
  // as `{}`.
  it.each([
    { layers: [{ a: { b: 1, c: [1] } }, { a: { c: [2], d: null } }], merged: { a: { b: 1, c: [2], d: null } } },
    { layers: [{ a: 1 }, undefined, { a: undefined, b: "x" }], merged: { a: 1, b: "x" } },
    { layers: [{ a: { b: 1 } }, { a: [1] }, { a: { c: 1 } }], merged: { a: { c: 1 } } },
    { layers: [{ a: {} }, { a: {} }], merged: { a: {} } },
    { layers: [{ a: undefined }], merged: undefined },
    { layers: [undefined], merged: undefined },
  ])("$layers gives $merged", ({ layers, merged }) => {
    expect(mergeJsonRecords(...layers)).toEqual(merged)
  })

  it("returns a single layer itself", () => {
    const layer = { a: { b: 1 } }
    expect(mergeJsonRecords(undefined, layer)).toBe(layer)
    // The outer record is new here; the identity holds for the options of the one provider.
    expect(mergeProviderOptions({ openai: layer }, undefined)!.openai).toBe(layer)
  })

  it("leaves prototypes alone", () => {
    // `JSON.parse` makes `__proto__` an own key, whereas an object literal would set the
    // prototype. `constructor` is an ordinary key and must not pick up the inherited function.
    const merged = mergeJsonRecords({ a: 1 }, JSON.parse('{"__proto__":{"polluted":true},"constructor":{"b":1}}'))
    expect(Object.getPrototypeOf(merged)).toBe(Object.prototype)
    expect(merged).toEqual({ a: 1, constructor: { b: 1 } })
  })
})

it("merges the options of each provider on their own", () => {
  expect(
    mergeProviderOptions({ openai: { store: false } }, { openai: { reasoningEffort: "high" }, google: { a: 1 } }),
  ).toEqual({ openai: { store: false, reasoningEffort: "high" }, google: { a: 1 } })
})

it("merges generation options field by field", () => {
  const merge = (...layers: ReadonlyArray<ConstructorParameters<typeof GenerationOptions>[0]>) =>
    mergeGenerationOptions(...layers.map((layer) => new GenerationOptions(layer)))
  // The undefined temperature leaves 0.2 standing, and the later `stop` list replaces the earlier
  // one.
  expect(merge({ temperature: 0.2, stop: ["a"] }, { maxTokens: 100, temperature: undefined, stop: ["b"] })).toEqual(
    new GenerationOptions({ maxTokens: 100, temperature: 0.2, stop: ["b"] }),
  )
  expect(merge({}, {})).toBeUndefined()
})

it("merges bodies deeply, headers and query by name", () => {
  const first = new HttpOptions({ body: { a: { b: 1 } }, headers: { x: "1", y: "1" } })
  const second = new HttpOptions({ body: { a: { c: 2 } }, headers: { x: "2" }, query: { q: "1" } })
  expect(mergeHttpOptions(first, undefined, second)).toEqual(
    new HttpOptions({ body: { a: { b: 1, c: 2 } }, headers: { x: "2", y: "1" }, query: { q: "1" } }),
  )
  expect(mergeHttpOptions(undefined)).toBeUndefined()
})
