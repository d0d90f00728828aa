// The lane graph of a history: in which column each commit stands, and which lines pass through its row.
import type { GitCommitEntry } from "../../../../bridge/records/git.ts"
import { readRef } from "./commit-text.ts"

export const LANE_COLORS = ["sky", "cyan", "blue", "indigo", "violet", "slate"] as const

export type LaneColor = (typeof LANE_COLORS)[number]

/** From a column at the row's top to a column at its bottom. */
export interface LaneEdge {
  from: number
  to: number
  color: LaneColor
}

export interface CommitLaneRow {
  commit: GitCommitEntry
  lane: number
  color: LaneColor
  height: number
  width: number
  head: boolean
  edges: LaneEdge[]
  /** The first edge that reaches each column below the row. */
  continuations: LaneEdge[]
}

interface Lane {
  awaits: string
  color: LaneColor
}

const columnOf = (lanes: readonly Lane[], id: string) => lanes.findIndex(({ awaits }) => awaits === id)

/** A line ends at a commit whose parents are not loaded, and goes on once their page has come. */
export function layoutCommitLanes(commits: readonly GitCommitEntry[]): CommitLaneRow[] {
  const loaded = new Set<string>()
  for (const { id } of commits) loaded.add(id)
  const colors = new Map<string, LaneColor>()
  const colorOf = (id: string) => {
    if (!colors.has(id)) colors.set(id, LANE_COLORS[colors.size % LANE_COLORS.length]!)
    return colors.get(id)!
  }

  let open: Lane[] = []
  return commits.map((commit) => {
    const top = columnOf(open, commit.id) < 0 ? [...open, { awaits: commit.id, color: colorOf(commit.id) }] : open
    const lane = columnOf(top, commit.id)
    const { color } = top[lane]!
    const parents = commit.parents.filter((id) => loaded.has(id))

    const below = top.toSpliced(lane, 1)
    let inserted = 0
    parents.forEach((id, index) => {
      if (columnOf(below, id) >= 0) return
      below.splice(lane + inserted++, 0, { awaits: id, color: index === 0 ? color : colorOf(id) })
    })
    open = below

    const edges: LaneEdge[] = []
    top.forEach((passing, from) => {
      const targets = from === lane ? parents : [passing.awaits]
      targets.forEach((id, index) => {
        const to = columnOf(below, id)
        edges.push({ from, to, color: index === 0 ? passing.color : below[to]!.color })
      })
    })
    return laneRow(commit, lane, color, edges)
  })
}

function laneRow(commit: GitCommitEntry, lane: number, color: LaneColor, edges: LaneEdge[]): CommitLaneRow {
  const lastColumn = edges.reduce((last, { from, to }) => Math.max(last, from, to), lane)
  return {
    commit,
    lane,
    color,
    edges,
    height: commit.refs.length > 0 ? 44 : 32,
    width: Math.max(22, 12 * lastColumn + 19),
    head: commit.refs.some((ref) => readRef(ref).kind === "head"),
    continuations: edges.filter((edge) => edge === edges.find(({ to }) => to === edge.to)),
  }
}

export const columnCentre = (column: number) => 11 + 12 * column

export const laneColor = (color: LaneColor) => `var(--lane-${color})`

/** Lines reach a pixel beyond their row, so that no seam shows. In the list's first row they start under the node. */
export function edgePath({ from, to }: LaneEdge, height: number, isFirstRow: boolean) {
  const [x, endX, bend] = [columnCentre(from), columnCentre(to), 0.65 * height]
  const [top, straightTo] = isFirstRow ? [height / 2 + 4, bend] : [-1, 0.35 * height]
  return `M${x} ${top}V${straightTo}C${x} ${bend} ${endX} ${bend} ${endX} ${height + 1}`
}
