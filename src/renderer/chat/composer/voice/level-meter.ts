/** The numbers behind the recording panel: the bars of its wave and its clock. */

const BARS = 90
const QUIET = 0.08
const FULL_LEVEL = 0.65
const CURVE = 1.25
const AUDIBLE = 0.12
const LONGEST_BRIDGED_PAUSE = 2

export const QUIET_LEVELS: readonly number[] = Array(BARS).fill(QUIET)

/** Scrolls the meter by one bar. */
export const pushLevel = (levels: readonly number[], peak: number) => [
  ...levels.slice(1),
  QUIET + (1 - QUIET) * Math.min(1, peak / FULL_LEVEL) ** CURVE,
]

/** A short pause between two strong bars is drawn strong too, so that speech reads as one shape. */
export function waveBars(levels: readonly number[]) {
  const bars = levels.map((level) => ({ height: Math.max(AUDIBLE, level), strong: level > AUDIBLE }))
  let lastStrong = Number.NEGATIVE_INFINITY
  for (const [index, { strong }] of bars.entries()) {
    if (!strong) continue
    if (index - lastStrong - 1 <= LONGEST_BRIDGED_PAUSE) {
      for (const bar of bars.slice(lastStrong, index)) bar.strong = true
    }
    lastStrong = index
  }
  return bars
}

export const clockText = (seconds: number) =>
  [Math.floor(seconds / 60), seconds % 60].map((part) => String(part).padStart(2, "0")).join(":")
