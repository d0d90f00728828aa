/*
 * Checks the arithmetic of placing layers with one small anchor and a wider layer, all with a gap
 * of 8.
 */
import { expect, test } from "vitest"
import { keepInside, placeMenu, placeTooltip } from "./placement.ts"

const anchor = { left: 300, top: 200, width: 40, height: 20 }
const layer = { width: 100, height: 50 }

test.each([
  ["bottom-start", 300, 228],
  ["bottom-center", 270, 228],
  ["top-start", 300, 142],
  ["top-end", 240, 142],
] as const)("a menu at %s", (placement, left, top) => {
  // For `bottom-center`, left is 300 + (40 - 100) / 2 = 270 and top is 200 + 20 + 8 = 228.
  expect(placeMenu(placement, anchor, layer)).toEqual({ left, top })
})

test("a tooltip on the left changes sides at the window's edge", () => {
  expect(placeTooltip("left", anchor, layer)).toEqual({ left: 192, top: 185 })
  // The left side would give 10 - 100 - 8 = -98, so it flips to 10 + 40 + 8 = 58.
  expect(placeTooltip("left", { ...anchor, left: 10 }, layer)).toEqual({ left: 58, top: 185 })
})

test("a layer larger than the window sticks to the top left margin", () => {
  expect(keepInside({ left: 50, top: -20 }, layer, { width: 90, height: 500 })).toEqual({ left: 8, top: 8 })
})
