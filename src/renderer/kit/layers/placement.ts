/** Where menus and tooltips go: beside their anchor, and always inside the window. */
import { clamp } from "../clamp.ts"

export interface Point {
  left: number
  top: number
}

export interface Size {
  width: number
  height: number
}

export type Box = Point & Size
export type MenuPlacement = "bottom-start" | "top-start" | "top-end" | "bottom-center"

/** The distance to the anchor, and the least distance to the window's edges. */
const GAP = 8

/** A layer larger than the window sticks to the top left margin. */
export function keepInside({ left, top }: Point, layer: Size, viewport: Size): Point {
  return {
    left: clamp(left, GAP, viewport.width - layer.width - GAP),
    top: clamp(top, GAP, viewport.height - layer.height - GAP),
  }
}

export function placeMenu(placement: MenuPlacement, anchor: Box, menu: Size): Point {
  const spare = anchor.width - menu.width
  const shift = placement === "top-end" ? spare : placement === "bottom-center" ? spare / 2 : 0
  const top = placement.startsWith("top") ? anchor.top - menu.height - GAP : anchor.top + anchor.height + GAP
  return { left: anchor.left + shift, top }
}

export function placeTooltip(side: "top" | "left", anchor: Box, popup: Size): Point {
  if (side !== "left") {
    return { left: anchor.left + (anchor.width - popup.width) / 2, top: anchor.top - popup.height - GAP }
  }
  const left = anchor.left - popup.width - GAP
  return {
    left: left < GAP ? anchor.left + anchor.width + GAP : left,
    top: anchor.top + (anchor.height - popup.height) / 2,
  }
}
