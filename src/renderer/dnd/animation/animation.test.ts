/*
 * Checks the calculations behind the drag motions: easing curves, merged timings, the length of a
 * scrolling flight and the speed of scrolling at an edge. The tests call these functions directly
 * with plain numbers, so no flight is started and no frame is awaited.
 */
import { expect, test, vi } from "vitest"
import { scrollAxis } from "../geometry.ts"
import { edgeSpeed } from "../scroll/edge-speed.ts"
import { parseEasing } from "./easing.ts"
import { calculateAdaptiveDuration } from "./scroll-sync.ts"
import { defaultDndAnimation, mergeAnimationConfig } from "./timings.ts"

// Upper case and a trailing space must be accepted, and progress outside 0 to 1 must end up at 0
// or 1.
test.each([
  ["EASE-IN ", 0.5, 0.3154],
  ["ease-in-out", 0.5, 0.5],
  ["cubic-bezier(0.25,0.1,0.25,1)", 0.5, 0.8024],
  ["ease", -1, 0],
  ["ease", 2, 1],
])("%s at %s is %s", (text, progress, eased) => {
  expect(parseEasing(text)(progress)).toBeCloseTo(eased, 3)
})

test("an unsupported easing warns and eases out", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {})
  expect(parseEasing("Steps(4)")(0.5)).toBeCloseTo(0.6846, 3)
  expect(warn.mock.calls).toEqual([['[dnd] Unsupported easing "Steps(4)", falling back to ease-out']])
})

test("timings merge field by field, and zero counts", () => {
  const merged = mergeAnimationConfig({ drop: 0, preview: { show: { delay: 0 } } })
  expect(merged.drop).toEqual({ duration: 0, easing: defaultDndAnimation.drop.easing })
  expect(merged.preview.show).toEqual({ delay: 0, duration: 200, easing: "ease" })
  expect(merged.return).toEqual(defaultDndAnimation.return)
})

test("a flight that scrolls takes longer the further it goes, within limits", () => {
  // At 1800 pixels a second, 90 pixels would take 50 ms and are raised to 400, -1080 takes 600 as
  // its sign is dropped, and 3600 would take 2000 and is cut to 1500.
  expect([90, -1080, 3600].map(calculateAdaptiveDuration)).toEqual([400, 600, 1500])
})

test.each([
  [0, 0],
  [15, -13.1],
  [50, 0],
  [76, 5.6],
  [97, 26.64],
])("a pointer at %s of 100 pixels scrolls by %s", (y, speed) => {
  const rect = { x: 0, y: 0, width: 100, height: 100 }
  expect(edgeSpeed(rect, { x: 50, y }, scrollAxis("vertical"), {})).toBeCloseTo(speed)
})
