import { expect, test } from "vitest"
import { placeComposer } from "./placement.ts"

test.each([
  ["right of the click", { x: 50, y: 100 }, 80, 1, 800, { left: 62, top: 80 }],
  ["right of the click on a zoomed page", { x: 50, y: 100 }, 80, 2, 800, { left: 112, top: 180 }],
  ["left of it at the right edge", { x: 700, y: 5 }, 0, 1, 800, { left: 400, top: 12 }],
  ["under the element in a narrow panel", { x: 180, y: 100 }, 80, 1, 360, { left: 36, top: 132 }],
  ["over an element at the bottom", { x: 180, y: 470 }, 450, 1, 360, { left: 36, top: 398 }],
])("the form stands %s", (_, cursor, y, zoom, width, place) => {
  const bounds = { x: 0, y, width: 300, height: 40 }
  expect(placeComposer({ cursor, bounds }, zoom, { width, height: 500 })).toEqual({ ...place, width: 288 })
})
