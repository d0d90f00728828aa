/** Lays drop zones over the visible items of a list or a grid. All rectangles are in viewport pixels. */
import { type Axis, centerOf, crossAxis, endOf, type Point, type Rect, scrollAxis } from "../geometry.ts"
import type { Layout } from "../records.ts"

export type Flow = "row" | "column"

/** The position counts the items without the dragged one. */
export interface PlacedRect extends Rect {
  position: number
}

export interface Zone {
  position: number
  rect: Rect
}

const EMPTY_ZONE_HEIGHT = 20

function stretch(rect: Rect, axis: Axis, start: number, end: number): Rect {
  return { ...rect, [axis.start]: start, [axis.size]: end - start }
}

/** Each zone is the band between the middles of two neighbours. */
function linearZones(items: readonly PlacedRect[], container: Rect, axis: Axis): Zone[] {
  const middle = (item: Rect) => centerOf(item)[axis.start]
  const first = items[0]!
  const leading = Math.max(first[axis.size] / 2, middle(first) - container[axis.start])
  return [
    {
      position: first.position,
      rect: stretch(container, axis, container[axis.start], container[axis.start] + leading),
    },
    ...items.map((item, index) => {
      const next = items[index + 1]
      const end = next ? middle(next) : Math.max(endOf(item, axis), endOf(container, axis))
      return { position: item.position + 1, rect: stretch(container, axis, middle(item), end) }
    }),
  ]
}

function groupIntoLines<Item extends Rect>(items: readonly Item[], across: Axis): Item[][] {
  const lines: Item[][] = []
  for (const item of items) {
    const line = lines.at(-1)
    if (line && Math.abs(item[across.start] - line[0]![across.start]) < item[across.size] / 2) line.push(item)
    else lines.push([item])
  }
  return lines
}

/** Shares the room along an axis between neighbours, midway in their gaps; the outer ones reach to the bounds. */
function reaches(spans: readonly Rect[], axis: Axis, bounds: Rect): [start: number, end: number][] {
  return spans.map((span, index) => {
    const [previous, next] = [spans[index - 1], spans[index + 1]]
    return [
      previous ? (endOf(previous, axis) + span[axis.start]) / 2 : Math.min(bounds[axis.start], span[axis.start]),
      next ? (endOf(span, axis) + next[axis.start]) / 2 : Math.max(endOf(bounds, axis), endOf(span, axis)),
    ]
  })
}

/** Each item has a zone before its centre and one after it. */
function gridZones(items: readonly PlacedRect[], bounds: Rect, axis: Axis): Zone[] {
  const across = crossAxis(axis)
  const lines = groupIntoLines(items, across)
  const spans = lines.map((line) => {
    const start = Math.min(...line.map((item) => item[across.start]))
    return stretch(bounds, across, start, Math.max(...line.map((item) => endOf(item, across))))
  })
  return reaches(spans, across, bounds).flatMap((band, lineIndex) => {
    const line = lines[lineIndex]!
    const strip = stretch(bounds, across, ...band)
    return reaches(line, axis, bounds).flatMap(([start, end], index) => {
      const item = line[index]!
      const center = centerOf(item)[axis.start]
      return [
        { position: item.position, rect: stretch(strip, axis, start, center) },
        { position: item.position + 1, rect: stretch(strip, axis, center, end) },
      ]
    })
  })
}

export function buildZones(
  items: readonly PlacedRect[],
  { layout, flow, container, scroll }: { layout: Layout; flow: Flow; container: Rect; scroll: Point },
): Zone[] {
  if (items.length === 0) {
    return [{ position: 0, rect: { ...container, height: Math.max(container.height, EMPTY_ZONE_HEIGHT) } }]
  }
  if (layout !== "grid") return linearZones(items, container, scrollAxis(layout))
  // From the start of the scrolled content to the far edges of the view.
  const bounds = {
    x: container.x - scroll.x,
    y: container.y - scroll.y,
    width: container.width + scroll.x,
    height: container.height + scroll.y,
  }
  return gridZones(items, bounds, scrollAxis(flow === "column" ? "vertical" : "horizontal"))
}
