import { expect, it } from "vitest"
import { BUFFER_LIMIT, Output } from "./output.ts"

it.each([1, 4000, 1_000_000, 3_000_000])("keeps the newest output, in chunks of %i", (size) => {
  const output = new Output()
  const total = size === 1 ? 70_000 : 3_000_000
  const text = Array.from({ length: total / 10 }, (_, index) => String(index).padStart(10)).join("")
  for (let at = 0; at < total; at += size) output.append(text.slice(at, at + size))
  const start = Math.max(total - BUFFER_LIMIT, 0)
  expect(output.cursor).toBe(total)
  for (const [position, expected] of [
    [0, text.slice(start)],
    [undefined, text.slice(start)],
    [1.5, text.slice(start)],
    [-7, text.slice(start)],
    [start + 5, text.slice(start + 5)],
    [total - 10, text.slice(-10)],
    [total, ""],
    [total + 1, ""],
    [-1, ""],
  ] as const) {
    expect(output.since(position) === expected, `from ${position}`).toBe(true)
  }
})

it("does not begin with half a character", () => {
  const output = new Output()
  output.append(`😀${"x".repeat(BUFFER_LIMIT - 1)}`)
  expect(output.since() === "x".repeat(BUFFER_LIMIT - 1)).toBe(true)
})
