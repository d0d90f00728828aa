// Where the comment form stands over the page: beside the click if there is room, else under or over the element.
import { clamp } from "../../../kit/clamp.ts"
import type { BrowserAnnotationSelection } from "./selection.ts"

const GAP = 12
const MAX_WIDTH = 288
const HEIGHT = 40

/** The selection is in the page's pixels, the area and the answer in the window's. */
export function placeComposer(
  { bounds, cursor }: Pick<BrowserAnnotationSelection, "bounds" | "cursor">,
  zoom: number,
  area: { width: number; height: number },
) {
  const width = clamp(area.width - 2 * GAP, 0, MAX_WIDTH)
  const [x, y] = [cursor.x * zoom, cursor.y * zoom]
  const maxLeft = area.width - width - GAP
  const maxTop = area.height - HEIGHT - GAP
  const centred = {
    left: clamp(x - width / 2, GAP, maxLeft),
    top: clamp(y - HEIGHT / 2, GAP, maxTop),
    width,
  }
  const below = (bounds.y + bounds.height) * zoom + GAP
  const above = bounds.y * zoom - GAP - HEIGHT

  if (x + GAP <= maxLeft) return { ...centred, left: x + GAP }
  if (x - GAP - width >= GAP) return { ...centred, left: x - GAP - width }
  if (below <= maxTop) return { ...centred, top: below }
  return above >= GAP ? { ...centred, top: above } : centred
}
