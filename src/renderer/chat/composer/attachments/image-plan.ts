/**
 * How a picture is scaled for the model. A very long one, such as the screenshot of a whole page, would shrink to an
 * unreadable strip, so it is cut into overlapping tiles.
 */
import type { Size } from "./image-size.ts"

export interface Tile {
  source: Size & { x: number; y: number }
  output: Size
}

const MAX_SIDE = 1280
const TILE_SHORT_SIDE = 256
const TILING_RATIO = 6
const TILE_OVERLAP = 64

function tile(source: Tile["source"], scale: number): Tile {
  const scaled = (side: number) => Math.max(1, Math.round(side * scale))
  return { source, output: { width: scaled(source.width), height: scaled(source.height) } }
}

export function planTiles({ width, height }: Size, tilesAllowed: boolean): Tile[] {
  const long = Math.max(width, height)
  const short = Math.min(width, height)
  const scale = Math.min(1, MAX_SIDE / long)
  if (!tilesAllowed || long / short < TILING_RATIO || short * scale >= TILE_SHORT_SIDE) {
    return [tile({ x: 0, y: 0, width, height }, scale)]
  }

  const tileScale = Math.min(1, TILE_SHORT_SIDE / short)
  const longest = Math.floor(MAX_SIDE / tileScale)
  const overlap = Math.min(longest - 1, Math.ceil(TILE_OVERLAP / tileScale))
  // A sliver no longer than the overlap would otherwise get no tile at all.
  const count = Math.max(1, Math.ceil((long - overlap) / (longest - overlap)))
  const length = Math.ceil((long + (count - 1) * overlap) / count)
  return Array.from({ length: count }, (_, index) => {
    const start = Math.min(index * (length - overlap), long - length)
    const source =
      height >= width ? { x: 0, y: start, width, height: length } : { x: start, y: 0, width: length, height }
    return tile(source, tileScale)
  })
}

export function tileName(fileName: string, index: number, count: number) {
  const name = fileName.trim()
  const dot = name.lastIndexOf(".")
  const base = (dot > 0 ? name.slice(0, dot) : name) || "image"
  return count === 1 ? `${base}.jpg` : `${base}-${index + 1}.jpg`
}
