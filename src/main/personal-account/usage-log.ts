// A line for each answered request, with its time and token counts, and the daily report made from these lines.
import { appendFile, readFile } from "node:fs/promises"
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import { isPlainObject } from "@zodezidez/core/util/merge"
import { unlessMissing } from "@zodezidez/core/util/missing"
import type { UsageDailyRequest, UsageReport, UsageTokens, UsageTotals } from "../../bridge/records/account.ts"
import { jsonOrNothing } from "../util/json.ts"
import { DAY_MS } from "../util/usage-range.ts"

const KINDS = ["input", "output", "reasoning", "cacheRead", "cacheWrite", "total"] as const

/** Every zone's offset is a multiple of this, so all requests of one such slot fall on the same day. */
const SLOT_MS = 15 * 60_000

interface Entry extends UsageTokens {
  readonly time: number
}

const isEntry = (value: unknown): value is Entry =>
  isPlainObject(value) && ["time", ...KINDS].every((key) => typeof value[key] === "number")

const sum = (entries: ReadonlyArray<Entry>): UsageTotals => {
  const tokens = { input: 0, output: 0, reasoning: 0, cacheRead: 0, cacheWrite: 0, total: 0 }
  for (const entry of entries) for (const kind of KINDS) tokens[kind] += entry[kind]
  return { requests: entries.length, tokens, cost: null }
}

const dateReader = (timeZone: string) => {
  const format = new Intl.DateTimeFormat("en", { timeZone, year: "numeric", month: "2-digit", day: "2-digit" })
  const dates = new Map<number, string>()
  return (time: number) => {
    const slot = Math.floor(time / SLOT_MS)
    const date = dates.get(slot) ?? format.format(time).replace(/(\d+)\D+(\d+)\D+(\d+)/, "$3-$1-$2")
    dates.set(slot, date)
    return date
  }
}

const summarize = (log: string, { from, to, timezone }: UsageDailyRequest): UsageReport => {
  const dateOf = dateReader(timezone)
  const earliest = Date.parse(from) - DAY_MS
  const latest = Date.parse(to) + 2 * DAY_MS
  const entries = log
    .split("\n")
    .filter(Boolean)
    .map(jsonOrNothing)
    .filter(isEntry)
    .filter(({ time }) => earliest < time && time < latest && from <= dateOf(time) && dateOf(time) <= to)
  const days = [...Map.groupBy(entries, ({ time }) => dateOf(time))]
    .map(([date, ofDay]) => ({ date, ...sum(ofDay) }))
    .toSorted((a, b) => a.date.localeCompare(b.date))
  return { timezone, from, to, currency: null, days, totals: sum(entries), generatedAt: new Date().toISOString() }
}

export const createUsageLog = (file: string) => {
  const queue = createKeyedQueue()
  return {
    // The line break comes first, so that a line torn by a crash spoils no other.
    record: (tokens: UsageTokens, time = Date.now()) =>
      queue(file, () => appendFile(file, `\n${JSON.stringify({ time, ...tokens })}`, { mode: 0o600 })),
    report: (request: UsageDailyRequest) =>
      queue(file, async () => summarize((await unlessMissing(readFile(file, "utf8"))) ?? "", request)),
  }
}
