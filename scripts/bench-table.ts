// The table with which `npm run bench` ends: each figure, its baseline, their ratio, the aim, and whether that is met.
import type { Aim, Figure } from "@zodezidez/core/testing/bench"

const rounded = (value: number) => String(Math.abs(value) >= 100 ? Math.round(value) : Number(value.toPrecision(3)))

function limitOf(aim: Aim, baseline = Number.NaN) {
  if ("times" in aim) return baseline * aim.times
  return "more" in aim ? baseline + aim.more : aim.most
}

function aimText(aim: Aim, unit: string) {
  if ("times" in aim) return `${aim.times}×`
  return "more" in aim ? `+${aim.more} ${unit}` : `${aim.most} ${unit}`
}

function cellsOf({ what, value, unit = "ms", baseline, aim }: Figure) {
  return [
    what,
    `${rounded(value)} ${unit}`,
    baseline ? `${rounded(baseline[1])} ${unit}, ${baseline[0]}` : "",
    baseline ? `${(value / baseline[1]).toFixed(2)}×` : "",
    aim ? aimText(aim, unit) : "",
    aim ? (value <= limitOf(aim, baseline?.[1]) ? "met" : "MISSED") : "",
  ]
}

/** In Markdown, with columns that line up in a terminal too. */
export function benchTable(figures: ReadonlyArray<Figure>) {
  const head = ["figure", "value", "baseline", "ratio", "aim", ""]
  const rows = figures.map(cellsOf)
  const widths = head.map((title, column) => Math.max(3, title.length, ...rows.map((row) => row[column]!.length)))
  const line = (cells: string[]) => `| ${cells.map((cell, column) => cell.padEnd(widths[column]!)).join(" | ")} |`
  return [head, widths.map((width) => "-".repeat(width)), ...rows].map(line).join("\n")
}
