/** Points and rectangles in viewport pixels, and the names of their parts along each axis. */

export interface Point {
  x: number
  y: number
}

export interface Size {
  width: number
  height: number
}

export type Rect = Point & Size
export type Direction = "vertical" | "horizontal"

/**
 * The values are keys of Point, Size and Element, so `rect[axis.start]` reads y or x and one
 * formula serves both directions.
 */
const VERTICAL = { start: "y", size: "height", scroll: "scrollTop" } as const
const HORIZONTAL = { start: "x", size: "width", scroll: "scrollLeft" } as const

export type Axis = typeof VERTICAL | typeof HORIZONTAL

export const ORIGIN: Point = { x: 0, y: 0 }

/** Everything but "horizontal", a grid too, runs along the vertical axis. */
export function scrollAxis(layout: string): Axis {
  return layout === "horizontal" ? HORIZONTAL : VERTICAL
}

/**
 * Compares by identity: pass one of the two constants, not a copy.
 */
export function crossAxis(axis: Axis): Axis {
  return axis === VERTICAL ? HORIZONTAL : VERTICAL
}

export const endOf = (rect: Rect, axis: Axis): number => rect[axis.start] + rect[axis.size]
export const centerOf = (rect: Rect): Point => ({ x: rect.x + rect.width / 2, y: rect.y + rect.height / 2 })
/**
 * Drops the width and height when given a Rect.
 */
export const cornerOf = ({ x, y }: Point): Point => ({ x, y })
/**
 * 44 along the vertical axis gives { x: 0, y: 44 }.
 */
export const along = (axis: Axis, amount: number): Point => ({ ...ORIGIN, [axis.start]: amount })
export const minus = (a: Point, b: Point): Point => ({ x: a.x - b.x, y: a.y - b.y })
export const distance = (a: Point, b: Point): number => Math.hypot(a.x - b.x, a.y - b.y)

/**
 * Progress is not clamped: 0 gives `from`, 1 gives `to`, and 1.2 goes a fifth beyond.
 */
export function between(from: Point, to: Point, progress: number): Point {
  return { x: from.x + (to.x - from.x) * progress, y: from.y + (to.y - from.y) * progress }
}

export function sharedArea(a: Rect, b: Rect): number {
  const shared = (axis: Axis) => Math.min(endOf(a, axis), endOf(b, axis)) - Math.max(a[axis.start], b[axis.start])
  // Each side is clamped before multiplying. Rectangles 10 apart on both axes would otherwise
  // share -10 * -10 = 100.
  return Math.max(0, shared(VERTICAL)) * Math.max(0, shared(HORIZONTAL))
}

/** The edges count as inside. */
export function contains(rect: Rect, { x, y }: Point): boolean {
  return x >= rect.x && x <= rect.x + rect.width && y >= rect.y && y <= rect.y + rect.height
}

/** The candidate with the lowest score; among equals the earliest. */
export function lowest<T>(candidates: readonly T[], score: (candidate: T) => number): T | undefined {
  // Undefined for an empty list. The best candidate is scored again at each comparison, so the
  // score must not change between calls.
  let best: T | undefined
  for (const candidate of candidates) if (best === undefined || score(candidate) < score(best)) best = candidate
  return best
}

/**
 * Copies into a plain object, because spreading a DOMRect would not carry over its values.
 */
export function rectOf(element: Element): Rect {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x, y, width, height }
}

/** The border box, untouched by transforms. */
export function layoutSizeOf(element: HTMLElement): Size {
  // These sizes are rounded to whole pixels, unlike those of rectOf.
  return { width: element.offsetWidth, height: element.offsetHeight }
}
