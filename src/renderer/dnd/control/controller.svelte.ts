/**
 * The face of the kit for a screen: its settings, its events, and what there is to know about the drag under way.
 * The kit never reorders anything; the screen does that in its drop handler.
 */
import { autoScrollBehavior, type Behavior } from "../animation/behaviors.ts"
import { scrollSyncBehavior } from "../animation/scroll-sync.ts"
import { type AnimationOverrides, mergeAnimationConfig } from "../animation/timings.ts"
import type { Announcements } from "../announcements.ts"
import type { Collision } from "../collisions.ts"
import { DragState } from "../model/drag-state.svelte.ts"
import type { Modifier } from "../modifiers.ts"
import { keyboardSensor } from "../sensors/keyboard-sensor.ts"
import { pointerSensor } from "../sensors/pointer-sensor.ts"
import type { Sensor } from "../sensors/sensor.ts"
import { DragDriver } from "./drag-driver.ts"
import { type AnimateItemOptions, type AnimateLayoutOptions, DndSimulator } from "./simulator.ts"
import { TranslationEngine } from "./translation-engine.svelte.ts"

export interface DndOptions {
  animation?: AnimationOverrides
  behaviors?: readonly Behavior[]
  /** Warns of invalid and duplicate positions. */
  debug?: boolean
  sensors?: readonly Sensor[]
  /**
   * Applies to containers that bring no collision of their own.
   */
  collision?: Collision
  modifiers?: readonly Modifier[]
  announcements?: Partial<Announcements>
}

/**
 * Created once for the module, so controllers without sensors of their own share these two.
 */
const DEFAULT_SENSORS = [pointerSensor(), keyboardSensor()]

export class DndController {
  /**
   * Must stay the first field: the ones below read it while they are being initialised.
   */
  readonly state = new DragState()
  readonly shifts = new TranslationEngine(this.state)
  readonly driver: DragDriver
  readonly #simulator = new DndSimulator(this.state)

  debug = $state(false)
  debugZones = $state(false)
  /**
   * Tracked only as a whole. Changing the array in place would update nothing, so a new one has to
   * be assigned.
   */
  sensors = $state.raw<readonly Sensor[]>(DEFAULT_SENSORS)
  announcements = $state.raw<Partial<Announcements>>()

  /**
   * These functions are taken off their events and called as the controller's own, so `subscribe`
   * must not rely on `this`. What it returns ends the subscription.
   */
  readonly onDragStart = this.state.events.dragStart.subscribe
  readonly onDragOver = this.state.events.dragOver.subscribe
  readonly onDrop = this.state.events.drop.subscribe
  readonly onDropCancelled = this.state.events.dropCancelled.subscribe
  readonly onDragEnd = this.state.events.dragEnd.subscribe
  readonly onZonesInvalidated = this.state.events.zonesInvalidated.subscribe

  constructor(options: DndOptions = {}) {
    // The driver has to exist before setModifiers writes to it. The collision is handed over here
    // only, while sensors, modifiers, behaviors and timings can be changed later through their
    // setters.
    this.driver = new DragDriver(this.state, options.collision)
    this.debug = options.debug ?? false
    this.announcements = options.announcements
    this.setSensors(options.sensors)
    this.setModifiers(options.modifiers ?? [])
    // A given list replaces both defaults instead of adding to them, and an empty one leaves
    // neither.
    this.setBehaviors(options.behaviors ?? [autoScrollBehavior(), scrollSyncBehavior()])
    this.setAnimation(options.animation ?? {})
  }

  get session() {
    return this.state.session
  }

  /**
   * Stays true after the release while the ghost flies to its place, because the session is closed
   * only when that flight is over.
   */
  get dragging(): boolean {
    return this.state.session !== undefined
  }

  get draggedItem(): string | undefined {
    return this.state.session?.itemId
  }

  /**
   * Undefined without a drag, but also during one while the ghost is over no drop zone.
   */
  get dropPreview() {
    return this.state.session?.dropPreview
  }

  /**
   * Counts from the next press or key, as DraggableState.offer reads the list each time. Calling
   * it with undefined brings the defaults back.
   */
  setSensors(sensors: readonly Sensor[] = DEFAULT_SENSORS): void {
    this.sensors = sensors
  }

  setModifiers(modifiers: readonly Modifier[]): void {
    this.driver.modifiers = modifiers
  }

  setBehaviors(behaviors: readonly Behavior[]): void {
    this.state.behaviors = behaviors
  }

  /** Merges over the current timings. */
  setAnimation(overrides: AnimationOverrides): void {
    this.state.animationConfig = mergeAnimationConfig(overrides, this.state.animationConfig)
  }

  toggleDebugZones(): void {
    this.debugZones = !this.debugZones
  }

  /**
   * Ends the drag on the spot, without the flight home. Handlers get dropCancelled, then dragEnd
   * with a null target.
   */
  cancelSession(): void {
    this.driver.cancelSession()
  }

  animateItem(itemId: string, options: AnimateItemOptions): Promise<void> {
    return this.#simulator.animateItem(itemId, options)
  }

  animateLayout(change: () => unknown, options?: AnimateLayoutOptions): Promise<void> {
    return this.#simulator.animateLayout(change, options)
  }

  destroy(): void {
    this.driver.destroy()
  }
}
