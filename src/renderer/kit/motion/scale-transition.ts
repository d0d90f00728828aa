/** The short grow-and-fade of menus, popovers and dialogs. */
import { cubicOut } from "svelte/easing"
import type { TransitionConfig } from "svelte/transition"

export interface ScaleParameters {
  delay?: number
  duration?: number
  easing?: (t: number) => number
  /** The scale at the beginning. */
  start?: number
  /** The share of the element's own opacity at the beginning. */
  opacity?: number
}

export function scaleTransition(
  element: Element,
  { delay = 0, duration = 400, easing = cubicOut, start = 0, opacity = 0 }: ScaleParameters = {},
): TransitionConfig {
  const style = getComputedStyle(element)
  const target = Number(style.opacity)
  const transform = style.transform === "none" ? "" : style.transform
  return {
    delay,
    duration,
    easing,
    css: (_, u) =>
      `transform: ${transform} scale(${1 - (1 - start) * u}); opacity: ${target - target * (1 - opacity) * u}`,
  }
}
