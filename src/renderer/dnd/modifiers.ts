/** Modifiers bend the ghost's way while it follows the pointer. */
import type { Point, Size } from "./geometry.ts"

export type Modifier = (move: {
  transform: Point
  /** Where the ghost was before this move. */
  initialTransform: Point
  ghostSize: Size
  originContainerId: string
}) => Point

export const verticalAxisModifier: Modifier = ({ transform, initialTransform }) => ({
  x: initialTransform.x,
  y: transform.y,
})
