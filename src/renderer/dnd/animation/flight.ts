/** A flight is a motion drawn frame by frame that can be awaited and cancelled. */
import { between, type Point, type Size } from "../geometry.ts"
import { parseEasing } from "./easing.ts"
import type { Timing } from "./timings.ts"

export interface Flight {
  /** Completes when the flight is over, also when it was cancelled. */
  execute(): Promise<void>
  cancel(): void
}

export interface FlightPlan {
  duration: number
  update(easedProgress: number): void
  finalize?(): void
}

export interface Ghost {
  transform: Point
  animating: boolean
  readonly ghostSize: Size
}

export function nextFrame(): Promise<number> {
  return new Promise(requestAnimationFrame)
}

/** The plan is made when the flight starts, so that it starts from where things are by then. */
export function plannedFlight(makePlan: () => FlightPlan, easing: string): Flight {
  let cancelled = false
  return {
    async execute() {
      const plan = makePlan()
      const ease = parseEasing(easing)
      const start = performance.now()
      for (let progress = 0; progress < 1; ) {
        await nextFrame()
        if (cancelled) return
        progress = plan.duration > 0 ? Math.min((performance.now() - start) / plan.duration, 1) : 1
        plan.update(ease(progress))
      }
      plan.finalize?.()
    },
    cancel() {
      cancelled = true
    },
  }
}

/** The target is asked for in every frame, as the layout may still be moving. */
export function ghostFlight(ghost: Ghost, target: () => Point, { duration, easing }: Timing): Flight {
  return plannedFlight(() => {
    const from = ghost.transform
    return {
      duration,
      update(progress) {
        ghost.transform = between(from, target(), progress)
      },
    }
  }, easing)
}

/** Keeps the ghost's animating flag up for the time of a flight. */
export function flagged(ghost: Ghost, flight: Flight): Flight {
  return {
    async execute() {
      ghost.animating = true
      try {
        await flight.execute()
      } finally {
        ghost.animating = false
      }
    },
    cancel: () => flight.cancel(),
  }
}

/** Flights one after another. */
export function chain(...flights: Flight[]): Flight {
  let cancelled = false
  let running: Flight | undefined
  return {
    async execute() {
      for (running of flights) if (!cancelled) await running.execute()
    },
    cancel() {
      cancelled = true
      running?.cancel()
    },
  }
}
