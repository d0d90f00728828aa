/*
 * Checks the geometry of sorting without a DOM, on plain rectangles. Zones are built from items
 * already numbered without the dragged one, shifts are computed from indexes alone, and the
 * collision rules then choose among hand-made zones.
 */
import { expect, test } from "vitest"
import { centerPointCollision, closestCenterCollision } from "../collisions.ts"
import { placesToShift } from "./shifts.ts"
import { buildZones } from "./zones.ts"

const box = (x: number, y: number, width = 40, height = 40) => ({ x, y, width, height })
const view = { flow: "row", container: box(0, 0, 100, 200), scroll: { x: 0, y: 0 } } as const
/**
 * Array order becomes the position, so rectangles must be passed in reading order.
 */
const placed = (...rects: ReturnType<typeof box>[]) => rects.map((rect, position) => ({ ...rect, position }))

// The middles lie at 44 + 20 = 64 and 88 + 20 = 108. The outer zones reach the container's edges
// at 0 and 200.
test("the zones of a list are the bands between the items' middles", () => {
  expect(buildZones(placed(box(0, 44), box(0, 88)), { ...view, layout: "vertical" })).toEqual([
    { position: 0, rect: box(0, 0, 100, 64) },
    { position: 1, rect: box(0, 64, 100, 44) },
    { position: 2, rect: box(0, 108, 100, 92) },
  ])
})

// Tops 0 and 10 differ by less than half a height, so the first two items share a line. It spans 0
// to 50 and the next starts at 60, which puts the border at 55.
test("the zones of a grid lie before and after each item's centre, line by line", () => {
  expect(buildZones(placed(box(0, 0), box(50, 10), box(0, 60)), { ...view, layout: "grid" })).toEqual([
    { position: 0, rect: box(0, 0, 20, 55) },
    { position: 1, rect: box(20, 0, 25, 55) },
    { position: 1, rect: box(45, 0, 25, 55) },
    { position: 2, rect: box(70, 0, 30, 55) },
    { position: 2, rect: box(0, 55, 20, 145) },
    { position: 3, rect: box(20, 55, 80, 145) },
  ])
})

test("an empty container is one zone, at least 20 pixels high", () => {
  const zones = buildZones([], { ...view, layout: "vertical", container: box(0, 0, 100, 0) })
  expect(zones).toEqual([{ position: 0, rect: box(0, 0, 100, 20) }])
})

// In the first row, items 1 and 2 step back to fill place 0, which opens the gap at 2. An
// undefined preview only closes the old place.
test.each([
  [0, 2, [0, -1, -1, 0]],
  [3, 1, [0, 1, 1, 0]],
  [1, 1, [0, 0, 0, 0]],
  [1, undefined, [0, 0, -1, -1]],
  [-1, 2, [0, 0, 1, 1]],
  [-1, undefined, [0, 0, 0, 0]],
])("item %s dragged to %s shifts four items by %j", (dragged, preview, places) => {
  expect([0, 1, 2, 3].map((index) => placesToShift(index, dragged, preview))).toEqual(places)
})

// The ghost is 40 px wide, so x is its centre. At 40 it sits on the shared edge and equally far
// from the centres 20 and 60; 81 lies just past the last zone.
test.each([
  [centerPointCollision, 40, 0],
  [centerPointCollision, 81, undefined],
  [closestCenterCollision, 40, 0],
  [closestCenterCollision, 500, 1],
])(
  "collision %#: the earlier zone wins a tie, and only the closest-centre rule reaches outside",
  (collision, x, position) => {
    const zones = placed(box(0, 0), box(40, 0)).map((rect) => ({
      containerId: "c",
      layout: "grid" as const,
      position: rect.position,
      rect,
    }))
    expect(collision({ zones, pointer: { x: 0, y: 0 }, ghost: box(x - 20, 0) })?.position).toBe(position)
  },
)
