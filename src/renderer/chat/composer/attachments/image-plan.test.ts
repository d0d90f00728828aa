/*
 * Pins the tile geometry, as source offset and output size, and the file names given to tiles.
 */
import { expect, test } from "vitest"
import { planTiles, tileName } from "./image-plan.ts"

// For 400 × 5000 the scale is 0.64, the overlap 100 and the tile length 1734. The third start
// would be 2 × 1634 = 3268, but is clamped to 5000 − 1734 = 3266.
test.each([
  [4000, 3000, true, ["0,0 1280×960"]],
  [800, 600, true, ["0,0 800×600"]],
  [400, 5000, true, ["0,0 256×1110", "0,1634 256×1110", "0,3266 256×1110"]],
  [5000, 400, true, ["0,0 1110×256", "1634,0 1110×256", "3266,0 1110×256"]],
  [1080, 12000, true, ["0,0 256×991", "0,3910 256×991", "0,7820 256×991"]],
  [1080, 12000, false, ["0,0 115×1280"]],
  [100, 600, true, ["0,0 100×600"]],
  [60, 2, true, ["0,0 60×2"]],
])("%i × %i, tiles allowed: %s", (width, height, tilesAllowed, expected) => {
  const tiles = planTiles({ width, height }, tilesAllowed)
  expect(tiles.map(({ source, output }) => `${source.x},${source.y} ${output.width}×${output.height}`)).toEqual(
    expected,
  )
})

test.each([
  [" screen.v2.png ", 1, "screen.v2.jpg"],
  ["screen.png", 3, "screen-1.jpg"],
  [".env", 1, ".env.jpg"],
  [" ", 1, "image.jpg"],
])("the first tile of %j", (name, count, expected) => expect(tileName(name, 0, count)).toBe(expected))
