/*
 * Runs shorten with limits of 3 lines and 10 bytes, reducing each result to preview, removed
 * amount and unit, or undefined when the text fits.
 */
import { expect, it } from "vitest"
import { shorten } from "./shorten.ts"

const limits = { maxLines: 3, maxBytes: 10 }

it("keeps whole lines from either end, and counts what is missing", () => {
  const of = (text: string, direction: "head" | "tail" = "head") => {
    const short = shorten(text, limits, direction)
    return short && [short.preview, short.removed, short.unit]
  }
  expect(of("a\nb\nc")).toBeUndefined()
  expect(of("a\nb\nc\n")).toEqual(["a\nb\nc", 1, "lines"])
  expect(of("a\nb\nc\n", "tail")).toEqual(["b\nc\n", 1, "lines"])
  expect(of("\na\n\nb", "tail")).toEqual(["a\n\nb", 1, "lines"])
  // The first line costs 5 bytes and the second 6 with its line feed, which makes 11, so 13 - 5 =
  // 8 are missing.
  expect(of("01234\n67890\nx")).toEqual(["01234", 8, "bytes"])
  expect(of("x\n01234\n67890", "tail")).toEqual(["67890", 8, "bytes"])
  // Ten characters, but more bytes.
  expect(of("éééé\néééé\n")).toEqual(["éééé", 10, "bytes"])
  expect(of("a line that is too long")).toEqual(["", 23, "bytes"])
  // Both limits are exceeded: the one that is met first gives the unit.
  expect(of("a\nb\nc\na long line")).toEqual(["a\nb\nc", 1, "lines"])
})
