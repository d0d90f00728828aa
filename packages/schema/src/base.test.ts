/*
 * Checks the optional-field rule and the time codec in both directions, since what is accepted on
 * the wire differs from what is allowed in memory.
 */
import { DateTime, Schema } from "effect"
import { describe, expect, it } from "vitest"
import * as Base from "./base.ts"

const Example = Schema.Struct({ name: Schema.String, note: Base.optional(Schema.String) })
const Timed = Schema.Struct({ at: Base.optional(Base.DateTimeUtcFromMillis) })

describe("an optional field", () => {
  const decode = Schema.decodeUnknownSync(Example)
  const encode = Schema.encodeUnknownSync(Example)

  it("is absent or valid, never null", () => {
    expect(decode({ name: "a" })).toStrictEqual({ name: "a" })
    expect(decode({ name: "a", note: "b" })).toStrictEqual({ name: "a", note: "b" })
    expect(() => decode({ name: "a", note: null })).toThrow()
    // A key that is present but undefined fails too: the encoded side is an optionalKey, which
    // knows only absent or valid.
    expect(() => decode({ name: "a", note: undefined })).toThrow()
  })

  it("is left out of the encoded record when it has no value", () => {
    // toStrictEqual tells a missing key from one that holds undefined, so this shows that the key
    // itself is gone.
    expect(encode({ name: "a", note: undefined })).toStrictEqual({ name: "a" })
  })

  it("is decoded by its own schema", () => {
    // A time has different forms outside and inside, so this shows that the wrapper still runs the
    // inner schema's conversion, from number to date-time and back.
    const value = Schema.decodeUnknownSync(Timed)({ at: 1_700_000_000_000 })
    expect(DateTime.isUtc(value.at!)).toBe(true)
    expect(Schema.encodeUnknownSync(Timed)(value)).toStrictEqual({ at: 1_700_000_000_000 })
  })
})

it("a time is a number of milliseconds and comes back unchanged", () => {
  const decode = Schema.decodeUnknownSync(Base.DateTimeUtcFromMillis)
  const encode = Schema.encodeSync(Base.DateTimeUtcFromMillis)
  // The -5 covers times before 1970.
  for (const millis of [0, -5, 1_700_000_000_000]) expect(encode(decode(millis))).toBe(millis)
  // 1e20 is finite and passes the number check, but a JavaScript date reaches only 8.64e15
  // milliseconds either side of the epoch. The text "1" is refused because no text is converted to
  // a number.
  for (const wrong of [Number.NaN, Number.POSITIVE_INFINITY, 1e20, "1", null]) expect(() => decode(wrong)).toThrow()
})
