/** The rules that pick the drop zone under the ghost. */
import { centerOf, contains, distance, lowest, type Point, type Rect } from "./geometry.ts"
import type { DropZone } from "./records.ts"

export type Collision = (input: { zones: readonly DropZone[]; pointer: Point; ghost: Rect }) => DropZone | null

/**
 * Where zones overlap, the first in the list wins; a ghost whose centre is outside them all gets
 * null.
 */
export const centerPointCollision: Collision = ({ zones, ghost }) =>
  zones.find((zone) => contains(zone.rect, centerOf(ghost))) ?? null

/**
 * Distance alone decides, so a ghost outside every zone still gets the nearest.
 */
export const closestCenterCollision: Collision = ({ zones, ghost }) =>
  lowest(zones, (zone) => distance(centerOf(zone.rect), centerOf(ghost))) ?? null
