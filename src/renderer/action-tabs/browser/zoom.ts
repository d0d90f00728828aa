// The steps and limits of a page's zoom factor.

export const MIN_ZOOM = 0.25
export const MAX_ZOOM = 3

export const stepZoom = (factor: number, direction: 1 | -1) =>
  Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, Math.round(factor * 100 + direction * 10) / 100))
