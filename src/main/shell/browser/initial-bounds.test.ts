/*
 * Checks `initialBounds` against made-up screens: when it maximises, which screen it picks and how
 * it moves the window inside the work area.
 */
import { expect, test } from "vitest"
import { initialBounds } from "./initial-bounds.ts"

/** With a panel of 27 pixels at its top. */
const screen = (left: number, width: number, height: number) => ({
  ...{ left, top: 0, width, height },
  ...{ availLeft: left, availTop: 27, availWidth: width, availHeight: height - 27 },
})
const [laptop, desk] = [screen(0, 1366, 768), screen(1366, 2560, 1440)]
const usual = (left: number, top: number) => ({ left, top, width: 1368, height: 860 })

// In the corner case the desk's work area ends at 3926 and 1440, so the window moves back to 3926
// - 1368 = 2558 and 1440 - 860 = 580.
test.each([
  ["a laptop's screen", [laptop], [10, 40], { windowState: "maximized" }],
  ["a screen that is wide enough, but too low", [screen(0, 1920, 880)], [10, 40], { windowState: "maximized" }],
  ["a large screen", [desk], [1500, 100], usual(1500, 100)],
  ["a large screen's corner", [desk], [3900, 1400], usual(2558, 580)],
  ["the second of two screens", [laptop, desk], [1400, 0], usual(1400, 27)],
])("%s", (_, screens, [left = 0, top = 0], expected) => {
  expect(initialBounds(screens, { left, top })).toEqual(expected)
})
