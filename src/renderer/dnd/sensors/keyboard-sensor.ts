/** Enter or Space picks the focused item up and puts it down, the arrows, Home and End move it, Escape cancels. */
import { cornerOf, rectOf } from "../geometry.ts"
import type { NavigationDirection, Sensor } from "./sensor.ts"

const DIRECTIONS: Record<string, NavigationDirection> = {
  ArrowUp: "up",
  ArrowDown: "down",
  ArrowLeft: "left",
  ArrowRight: "right",
  Home: "home",
  End: "end",
}

export function isPickUpKey(event: Event): event is KeyboardEvent {
  return event instanceof KeyboardEvent && (event.key === "Enter" || event.key === " ")
}

export function keyboardSensor(): Sensor {
  return {
    activate(event, element, callbacks) {
      if (!isPickUpKey(event) || event.target !== element) return null
      event.preventDefault()
      event.stopPropagation()

      const destroy = () => removeEventListener("keydown", steer, true)
      const steer = (key: KeyboardEvent) => {
        const direction = DIRECTIONS[key.key]
        if (!direction && key.key !== "Escape" && !isPickUpKey(key)) return
        key.preventDefault()
        if (direction) callbacks.onNavigate(direction)
        // The key that picked the item up may still be held.
        else if (!key.repeat) {
          destroy()
          callbacks[key.key === "Escape" ? "onCancel" : "onEnd"]()
        }
      }

      const rect = rectOf(element)
      callbacks.onStart(cornerOf(rect))
      // The picking key has passed the window's capture phase already, so it cannot drop the item.
      addEventListener("keydown", steer, true)
      return { initialTransform: cornerOf(rect), offset: { x: rect.width / 2, y: rect.height / 2 }, destroy }
    },
  }
}
