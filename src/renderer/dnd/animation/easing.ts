/** The timing functions of CSS as plain functions, for the motions that the kit draws frame by frame. */
import { WARNING_PREFIX } from "../markers.ts"

export type Easing = (progress: number) => number

const SAMPLES = 10
const NEWTON_STEPS = 4

/**
 * Progress is the x of the curve, but both axes depend on t, so the returned function first solves
 * x for t and then reads y there.
 */
function cubicBezier(x1: number, y1: number, x2: number, y2: number): Easing {
  const curve = (t: number, a: number, b: number) => 3 * (1 - t) ** 2 * t * a + 3 * (1 - t) * t ** 2 * b + t ** 3
  const slope = (t: number) => 3 * (1 - t) ** 2 * x1 + 6 * (1 - t) * t * (x2 - x1) + 3 * t ** 2 * (1 - x2)
  const xs = Array.from({ length: SAMPLES + 1 }, (_, index) => curve(index / SAMPLES, x1, x2))

  return (x) => {
    if (x <= 0) return 0
    if (x >= 1) return 1
    // Here x lies strictly between the first sample, 0, and the last, 1, so a larger sample turns
    // up at place 1 or later.
    const index = xs.findIndex((sample) => sample > x) - 1
    // A straight line between two samples gives the first guess: ease-out at 0.5 falls between
    // samples 6 and 7, about 0.467 and 0.599, so t starts near 0.625.
    let t = (index + (x - xs[index]!) / (xs[index + 1]! - xs[index]!)) / SAMPLES
    // Newton's method refines the guess, and stops on a flat slope, which would divide by zero.
    for (let step = 0; step < NEWTON_STEPS && slope(t) !== 0; step++) t -= (curve(t, x1, x2) - x) / slope(t)
    return curve(t, y1, y2)
  }
}

const easeOut = cubicBezier(0, 0, 0.58, 1)

const NAMED = new Map<string, Easing>([
  ["linear", (progress) => progress],
  ["ease", cubicBezier(0.25, 0.1, 0.25, 1)],
  ["ease-in", cubicBezier(0.42, 0, 1, 1)],
  ["ease-out", easeOut],
  ["ease-in-out", cubicBezier(0.42, 0, 0.58, 1)],
])

const BEZIER = /^cubic-bezier\(\s*([\d.-]+)\s*,\s*([\d.-]+)\s*,\s*([\d.-]+)\s*,\s*([\d.-]+)\s*\)$/

export function parseEasing(text: string): Easing {
  const name = text.trim().toLowerCase()
  const named = NAMED.get(name)
  if (named) return named
  const points = BEZIER.exec(name)?.slice(1).map(Number)
  // The pattern also matches text such as 1.2.3, which turns into NaN and so ends in the fallback
  // below.
  if (points?.every(Number.isFinite)) return cubicBezier(...(points as [number, number, number, number]))
  console.warn(`${WARNING_PREFIX}Unsupported easing "${text}", falling back to ease-out`)
  return easeOut
}
