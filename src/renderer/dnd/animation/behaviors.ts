/** Behaviours add to a container: scrolling at its edges, or another flight in place of the plain one. */
import type { Direction } from "../geometry.ts"
import type { Flight, Ghost } from "./flight.ts"
import type { Timing } from "./timings.ts"

export interface AutoScrollConfig {
  /** The share of the container's length, from each edge, in which it scrolls. */
  zoneRatio?: number
  maxSpeed?: number
  stopOnDrop?: boolean
}

export interface BehaviorContext extends Timing {
  state: Ghost
  direction: Direction
  targetEl: HTMLElement | undefined
  container: HTMLElement | undefined
  padding: number
}

export interface Behavior {
  name: string
  autoScrollConfig?: AutoScrollConfig
  wrapDropAnimation?(flight: Flight, context: BehaviorContext): Flight
}

export function autoScrollBehavior(config: AutoScrollConfig = {}): Behavior {
  return { name: "autoScroll", autoScrollConfig: config }
}

export function autoScrollConfigOf(behaviors: readonly Behavior[]): AutoScrollConfig | undefined {
  return behaviors.find((behavior) => behavior.autoScrollConfig)?.autoScrollConfig
}

export function behaviorsFor(
  container: { strategy: { behaviors?: readonly Behavior[] } } | undefined,
  defaults: readonly Behavior[],
): readonly Behavior[] {
  const own = container?.strategy.behaviors
  return own?.length ? own : defaults
}

/** The first behaviour ends up outermost. */
export function wrapAnimation(flight: Flight, behaviors: readonly Behavior[], context: BehaviorContext): Flight {
  return behaviors.reduceRight((inner, behavior) => behavior.wrapDropAnimation?.(inner, context) ?? inner, flight)
}
