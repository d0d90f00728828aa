/** The user's wish for less motion, read at the moment a motion starts. */

export function reducedMotion(): boolean {
  return matchMedia("(prefers-reduced-motion: reduce)").matches
}

/** The duration of a transition: `ms`, or 0 under reduced motion. */
export function motionDuration(ms: number): number {
  return reducedMotion() ? 0 : ms
}
