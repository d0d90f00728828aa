/*
 * Pins what a deep merge keeps, replaces and refuses, and that the base stays unchanged.
 */
import { expect, it } from "vitest"
import { mergeDeep } from "./merge.ts"

it("merges records key by key and replaces everything else", () => {
  const base = { a: { x: 1, y: [1] }, b: 1 }
  expect(mergeDeep(base, { a: { y: [2], z: 3 }, b: { c: 1 } })).toEqual({ a: { x: 1, y: [2], z: 3 }, b: { c: 1 } })
  expect(base).toEqual({ a: { x: 1, y: [1] }, b: 1 })
})

it("never reaches a prototype", () => {
  // `JSON.parse` makes `__proto__` an own key, whereas an object literal would set the prototype
  // and leave no such key to skip.
  const merged = mergeDeep(
    {},
    JSON.parse('{"__proto__":{"polluted":true},"constructor":{"prototype":{"polluted":true}}}'),
  )
  expect(({} as Record<string, unknown>).polluted).toBeUndefined()
  expect((merged as Record<string, unknown>).polluted).toBeUndefined()
  expect(Object.hasOwn(merged, "constructor")).toBe(true)
})
