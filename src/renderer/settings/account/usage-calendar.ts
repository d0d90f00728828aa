// The year of usage as the calendar shows it: its period, its cells with their levels, and its figures in words.
import type { UsageDailyRequest, UsageDay, UsageReport } from "../../../bridge/records/account.ts"

/**
 * 52 whole weeks, with the first and the last day both counted.
 */
export const CALENDAR_DAYS = 364

export interface UsageCell {
  date: string
  /**
   * Undefined for a day that the report does not mention.
   */
  usage: UsageDay | undefined
  /**
   * From 0, no tokens, to 3, close to the busiest day.
   */
  level: number
}

/**
 * A bare date parses as midnight UTC, and the result is read in UTC too, so each step is exactly
 * 24 hours and no clock change can shift the date.
 */
const addDays = (date: string, days: number) =>
  new Date(Date.parse(date) + days * 86_400_000).toISOString().slice(0, 10)

/** It ends today, by the calendar of the zone. */
export function usagePeriod(now: Date, zone: string): UsageDailyRequest {
  const timezone = zone || "UTC"
  const format = new Intl.DateTimeFormat("en", {
    timeZone: timezone,
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
  })
  // Parts are picked by their type, so the order in which the locale writes them has no effect.
  const { year, month, day } = Object.fromEntries(format.formatToParts(now).map(({ type, value }) => [type, value]))
  const to = `${year}-${month}-${day}`
  // Today is one of the 364 days, so the start lies 363 days back: 2025-03-01 gives 2024-03-03.
  return { from: addDays(to, 1 - CALENDAR_DAYS), to, timezone }
}

/**
 * A missing answer is read as an empty one, so it ends in the same error as a report without days
 * or totals.
 */
export function checkedReport(answer: Partial<UsageReport> | undefined): UsageReport {
  const { days, totals } = answer ?? {}
  if (Array.isArray(days) && typeof totals?.requests === "number" && typeof totals.tokens?.total === "number") {
    return answer as UsageReport
  }
  throw new Error("Сервис вернул некорректные данные статистики использования")
}

const tokensOf = (usage: UsageDay | undefined) => usage?.tokens.total ?? 0

/**
 * Zero is handled first, so a period without tokens never divides by a most of 0. With a most of
 * 100, 33 tokens give level 1, 34 to 66 level 2, and 67 or more level 3.
 */
function levelOf(tokens: number, most: number) {
  if (tokens === 0) return 0
  if (tokens / most < 0.34) return 1
  return tokens / most < 0.67 ? 2 : 3
}

/**
 * Every date of the period gets a cell, in order, whatever the order of the report. Days outside
 * it are neither shown nor counted towards the most, and of two entries for one date the later
 * wins.
 */
export function usageCells({ from, days }: Pick<UsageReport, "from" | "days">): UsageCell[] {
  const byDate = new Map(days.map((day) => [day.date, day]))
  const dates = Array.from({ length: CALENDAR_DAYS }, (_, index) => addDays(from, index))
  const most = Math.max(...dates.map((date) => tokensOf(byDate.get(date))))
  return dates.map((date) => ({ date, usage: byDate.get(date), level: levelOf(tokensOf(byDate.get(date)), most) }))
}

const counts = new Intl.NumberFormat("ru", { maximumFractionDigits: 0 })
/**
 * Must be UTC, as the dates are parsed as midnight UTC. A zone west of it would name the day
 * before.
 */
const longDates = new Intl.DateTimeFormat("ru", { dateStyle: "long", timeZone: "UTC" })

export const formatDate = (date: string) => longDates.format(Date.parse(date))

export function formatMoney(amount: number, currency: string | null) {
  const plain = amount.toLocaleString("ru")
  if (!currency) return plain
  // Intl throws for a currency that is not three letters, so a unit such as "credits" is written
  // after the plain number instead.
  return /^[a-z]{3}$/i.test(currency)
    ? amount.toLocaleString("ru", { style: "currency", currency })
    : `${plain} ${currency}`
}

export type Figure = [name: string, value: string]

/**
 * Returns a list so that callers can spread it: one figure for a number, 0 included, and none
 * without a cost.
 */
const costFigure = (cost: number | null | undefined, currency: string | null): Figure[] =>
  typeof cost === "number" ? [["Расход", formatMoney(cost, currency)]] : []

export const dayFigures = ({ usage }: UsageCell, currency: string | null): Figure[] => [
  ["Токены", counts.format(tokensOf(usage))],
  ["Запросы", counts.format(usage?.requests ?? 0)],
  ...costFigure(usage?.cost, currency),
]

export function totalFigures(
  { totals, currency }: Pick<UsageReport, "totals" | "currency">,
  cells: UsageCell[],
): Figure[] {
  // Requests count as well as tokens, so a day can be active and still have level 0.
  const activeDays = cells.filter(({ usage }) => usage && (usage.requests > 0 || usage.tokens.total > 0))
  return [
    ["Токены", counts.format(totals.tokens.total)],
    ["Запросы", counts.format(totals.requests)],
    ["Активные дни", counts.format(activeDays.length)],
    ...costFigure(totals.cost, currency),
  ]
}

export function cellLabel(cell: UsageCell, currency: string | null) {
  const figures = dayFigures(cell, currency).map(([name, value]) => `${name}: ${value}.`)
  return `Использование за ${formatDate(cell.date)}. ${figures.join(" ")}`
}
