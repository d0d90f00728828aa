// The sizes that a drag gives the file column and its history. Both are measured from the layout's far edge.
import { clamp } from "../../../kit/clamp.ts"

export const listWidthAt = (pointerX: number, layout: { right: number; width: number }) =>
  Math.round(clamp(layout.right - pointerX, 180, Math.min(420, layout.width * 0.55)))

export const historyHeightAt = (pointerY: number, layout: { bottom: number; height: number }) =>
  Math.round(clamp(layout.bottom - pointerY, 160, layout.height * 0.65))
