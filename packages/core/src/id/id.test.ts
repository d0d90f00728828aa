/*
 * Pins the exact form of identifiers for a fixed time, then the check of given ones.
 */
import { expect, it } from "vitest"
import * as Identifier from "./id.ts"

const now = 1_700_000_000_000

it("puts the kind's prefix before the body and reads the time back", () => {
  const id = Identifier.create("msg", "ascending", now)
  // The twelve hex digits are the time modulo 2^36 (`bcfe56800`) and a counter (`001`). The
  // descending one below is the bitwise complement of `bcfe56800002`, the next count in the same
  // millisecond.
  expect(id).toMatch(/^msg_bcfe56800001[0-9A-Za-z]{14}$/)
  expect(Identifier.timestamp(id)).toBe(now % 2 ** 36)
  expect(Identifier.create("ses", "descending", now)).toMatch(/^ses_4301a97ffffd/)
  // Without a time, or with none, it is now.
  expect(Identifier.timestamp(Identifier.create("tool", "ascending", null))).toBeGreaterThan(0)
})

it("keeps a given identifier of the kind and refuses others", () => {
  expect(Identifier.ascending("session", "sesX")).toBe("sesX")
  // An empty string counts as not given, so a new identifier is made.
  expect(Identifier.ascending("message", "")).toMatch(/^msg_/)
  expect(() => Identifier.descending("session", "abc")).toThrow("ID abc does not start with ses")
})
