/** How fast a container scrolls while the pointer is near one of its edges. */
import type { AutoScrollConfig } from "../animation/behaviors.ts"
import { type Axis, endOf, type Point, type Rect } from "../geometry.ts"

const DEFAULT_MAX_SPEED = 30

function speedOf(intensity: number): number {
  if (intensity < 0.33) return 2 + 18 * intensity
  if (intensity < 0.66) return 8 + 30 * (intensity - 0.33)
  return 18 + 36 * (intensity - 0.66)
}

/** In pixels per 16 ms along one axis: negative towards the start, 0 away from the edges. */
export function edgeSpeed(rect: Rect, pointer: Point, axis: Axis, config: AutoScrollConfig): number {
  const { zoneRatio = 0.3, maxSpeed = DEFAULT_MAX_SPEED } = config
  const zone = zoneRatio * rect[axis.size]
  const speedAt = (distance: number) =>
    distance > 0 && distance < zone ? (speedOf(1 - distance / zone) * maxSpeed) / DEFAULT_MAX_SPEED : 0
  return -speedAt(pointer[axis.start] - rect[axis.start]) || speedAt(endOf(rect, axis) - pointer[axis.start])
}
