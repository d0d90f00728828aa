/** Finding the elements that scroll. */
import { type Axis, scrollAxis } from "../geometry.ts"

export const AXES = [scrollAxis("vertical"), scrollAxis("horizontal")]

const SCROLLING = ["auto", "scroll", "overlay"]

/** It has a scrolling overflow on either axis, whether or not its content needs it now. */
export function mayScroll(element: Element): boolean {
  const { overflowX, overflowY } = getComputedStyle(element)
  return SCROLLING.includes(overflowX) || SCROLLING.includes(overflowY)
}

export function scrollRange(element: Element, axis: Axis): number {
  return axis.start === "y" ? element.scrollHeight - element.clientHeight : element.scrollWidth - element.clientWidth
}

export function canScroll(element: Element, axis: Axis): boolean {
  const overflow = getComputedStyle(element)[axis.start === "y" ? "overflowY" : "overflowX"]
  return SCROLLING.includes(overflow) && scrollRange(element, axis) > 0
}

/** Nearest first. */
export function ancestorsOf(element: Element): HTMLElement[] {
  const ancestors: HTMLElement[] = []
  for (let parent = element.parentElement; parent; parent = parent.parentElement) ancestors.push(parent)
  return ancestors
}
