// The steps and limits of a page's zoom factor.
import { clamp } from "../../kit/clamp.ts"

export const MIN_ZOOM = 0.25
export const MAX_ZOOM = 3

export const stepZoom = (factor: number, direction: 1 | -1) =>
  clamp(Math.round(factor * 100 + direction * 10) / 100, MIN_ZOOM, MAX_ZOOM)
