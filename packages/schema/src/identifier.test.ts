/*
 * Checks identifier bodies against fixed timestamps, each test with a fresh generator so that its
 * counter starts at 1.
 */
import { expect, it } from "vitest"
import * as Identifier from "./identifier.ts"

const clock = 1_700_000_000_000

it("encodes the time and counts within a millisecond", () => {
  const create = Identifier.generator()
  // The time modulo 2^36 is `bcfe56800` in hexadecimal; the last three digits are the counter.
  expect(create(false, clock).slice(0, 12)).toBe("bcfe56800001")
  expect(create(false, clock).slice(0, 12)).toBe("bcfe56800002")
  expect(create(false, clock + 1).slice(0, 12)).toBe("bcfe56801001")
  // A clock that steps back starts the millisecond anew.
  expect(create(true, clock).slice(0, 12)).toBe("4301a97ffffe")
})

it("covers the ends of the time field", () => {
  expect(Identifier.generator()(false, 0).slice(0, 12)).toBe("000000000001")
  expect(Identifier.generator()(true, 0).slice(0, 12)).toBe("fffffffffffe")
  const last = Identifier.generator()
  // 2^36 - 1 fills all nine time digits, and one millisecond later they wrap to zero.
  expect(last(false, 2 ** 36 - 1).slice(0, 12)).toBe("fffffffff001")
  expect(last(false, 2 ** 36).slice(0, 12)).toBe("000000000001")
})

// The random pool serves 128 bodies, so 2000 force many refills.
it("has 26 characters, the last 14 of them random", () => {
  const bodies = Array.from({ length: 2000 }, () => Identifier.ascending())
  for (const body of bodies) expect(body).toMatch(/^[0-9a-f]{12}[0-9A-Za-z]{14}$/)
  expect(new Set(bodies.map((body) => body.slice(12))).size).toBe(bodies.length)
})
