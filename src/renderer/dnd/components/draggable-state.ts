/** The input side of one item: offers presses and keys to the sensors, and passes what they report to the controller. */
import type { DndController } from "../control/controller.svelte.ts"
import { ORIGIN } from "../geometry.ts"
import type { DragSession } from "../model/drag-session.svelte.ts"
import type { DroppableState } from "../model/droppable-state.svelte.ts"
import type { SlotState } from "../model/slot.ts"
import { isPickUpKey } from "../sensors/keyboard-sensor.ts"
import type { Activation, Sensor, SensorCallbacks } from "../sensors/sensor.ts"

export class DraggableState {
  readonly #controller: DndController
  readonly #container: DroppableState
  readonly #slot: SlotState
  #activation: Activation | undefined
  #session: DragSession | undefined
  #dragOccurred = false

  constructor(controller: DndController, container: DroppableState, slot: SlotState) {
    this.#controller = controller
    this.#container = container
    this.#slot = slot
  }

  /** While any item is dragged, or its ghost still flies, no other drag begins. */
  offer(event: PointerEvent | KeyboardEvent, sensors: readonly Sensor[] = this.#controller.sensors): void {
    if (this.#controller.dragging) return
    if (event instanceof PointerEvent || isPickUpKey(event)) this.destroy()
    const { element } = this.#slot.item
    for (const sensor of sensors) {
      const activation = sensor.activate(event, element, this.#callbacks())
      if (!activation) continue
      this.#activation = activation
      return
    }
    if (isPickUpKey(event)) element.click()
  }

  /** Every click of a pointer begins with a press, so a click that finds the mark is the one that ends the drag. */
  notePress = (): void => {
    this.#dragOccurred = false
  }

  swallowClickOfDrag = (event: MouseEvent): void => {
    const byPointer = event.detail > 0
    if (!this.#dragOccurred || !byPointer) return
    this.#dragOccurred = false
    event.stopPropagation()
    event.preventDefault()
  }

  destroy(): void {
    this.#activation?.destroy()
    this.#activation = undefined
  }

  #callbacks(): SensorCallbacks {
    const { driver, state } = this.#controller
    // The drag may have been ended from elsewhere while the sensor still listens.
    const ifOwn = (act: () => void) => {
      if (this.#session && this.#session === state.session) act()
    }
    return {
      onStart: (transform) => {
        if (state.session) return
        this.#dragOccurred = true
        this.#session = driver.startSession(this.#container, this.#slot, transform)
        const offset = this.#activation?.offset ?? ORIGIN
        driver.updateMousePosition(transform.x + offset.x, transform.y + offset.y)
      },
      onMove: (transform, x, y) =>
        ifOwn(() => {
          driver.updateTransform(transform)
          driver.updateMousePosition(x, y)
          driver.handleAutoScroll(x, y)
        }),
      onEnd: () => ifOwn(() => driver.commitSession()),
      onCancel: () => ifOwn(() => driver.cancelSession()),
      onNavigate: (direction) => ifOwn(() => driver.navigate(direction)),
    }
  }
}
