/** A sensor turns input into the start, the moves and the end of a drag. */
import type { Point } from "../geometry.ts"

export type NavigationDirection = "up" | "down" | "left" | "right" | "home" | "end"

/** A transform is the ghost's top-left corner in the viewport. */
export interface SensorCallbacks {
  onStart(transform: Point): void
  onMove(transform: Point, x: number, y: number): void
  onEnd(): void
  onCancel(): void
  onNavigate(direction: NavigationDirection): void
}

export interface Activation {
  initialTransform: Point
  /** Of the pointer from the element's top-left corner. */
  offset: Point
  destroy(): void
}

export interface Sensor {
  /** Answers null when the event is not this sensor's. */
  activate(event: Event, element: HTMLElement, callbacks: SensorCallbacks): Activation | null
}
