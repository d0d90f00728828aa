/** The pointer sensor for items with handles: any pointer drags from a handle after a few pixels. */
import { cornerOf, distance, minus, rectOf } from "../geometry.ts"
import { dndSelectors } from "../markers.ts"
import { followPointer, isPrimaryPress, pointOf } from "./follow-pointer.ts"
import type { Sensor } from "./sensor.ts"

const START_DISTANCE = 4

export function handlePointerSensor(): Sensor {
  return {
    activate(event, element, callbacks) {
      if (!isPrimaryPress(event) || !event.target.closest(dndSelectors.handle)) return null
      event.stopPropagation()
      const start = pointOf(event)
      const initialTransform = cornerOf(rectOf(element))
      const offset = minus(start, initialTransform)
      let dragging = false

      const release = () => {
        if (element.hasPointerCapture(event.pointerId)) element.releasePointerCapture(event.pointerId)
      }
      const stopFollowing = followPointer(event, {
        isDragging: () => dragging,
        move(point) {
          if (!dragging) {
            if (distance(point, start) < START_DISTANCE) return
            dragging = true
            // Captured any earlier, the pointer would take a plain click away from a handle that is a button.
            element.setPointerCapture(event.pointerId)
            callbacks.onStart(minus(point, offset))
          }
          callbacks.onMove(minus(point, offset), point.x, point.y)
        },
        end(released) {
          release()
          if (dragging) callbacks[released ? "onEnd" : "onCancel"]()
        },
      })

      return {
        initialTransform,
        offset,
        destroy() {
          release()
          stopFollowing()
        },
      }
    },
  }
}
