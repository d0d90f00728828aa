/** How provider, containers and items find each other. */
import { getContext } from "svelte"
import type { DndController } from "../control/controller.svelte.ts"
import { WARNING_PREFIX } from "../markers.ts"
import type { DroppableState } from "../model/droppable-state.svelte.ts"

export const CONTROLLER = "dnd"
export const DROPPABLE = "dnd-droppable"
/** Position to item id; shared only while the controller's `debug` is on. */
export const POSITION_REGISTRY = "dnd-position-registry"

function required<T>(key: string, component: string, parent: string): T {
  const value = getContext<T | undefined>(key)
  if (!value) throw new Error(`${WARNING_PREFIX}<${component}> must be rendered inside a <${parent}>.`)
  return value
}

export function enclosingController(component: string): DndController {
  return required(CONTROLLER, component, "DndProvider")
}

export function enclosingDroppable(component: string): DroppableState {
  return required(DROPPABLE, component, "DndDroppable")
}
