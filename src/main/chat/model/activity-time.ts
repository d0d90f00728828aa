// When a chat was last active, and how long ago that reads in Russian.
import { textOf } from "./loose.ts"

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS

function normalizeTimestamp(value: number) {
  if (!Number.isFinite(value) || value <= 0) return undefined
  return value < 1e10 ? value * 1000 : value
}

/** Milliseconds from seconds, milliseconds or a date in text. */
export function chatTimestamp(value: unknown): number | undefined {
  if (typeof value === "number") return normalizeTimestamp(value)
  const text = textOf(value)
  if (!text) return undefined
  if (Number.isFinite(Number(text))) return normalizeTimestamp(Number(text))
  return Date.parse(text) || undefined
}

type Forms = readonly [one: string, few: string, many: string]

function pluralRu(count: number, [one, few, many]: Forms) {
  const [units, rest] = [count % 10, count % 100]
  if (units === 1 && rest !== 11) return one
  return units >= 2 && units <= 4 && (rest < 12 || rest > 14) ? few : many
}

const counted = (count: number, forms: Forms) => `${count} ${pluralRu(count, forms)}`

/** The number of the local calendar day, so that a day of 23 or 25 hours is still one day. */
function calendarDay(time: number) {
  const date = new Date(time)
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / DAY_MS
}

function formatTodayChatActivity(elapsed: number) {
  if (elapsed <= 5 * MINUTE_MS) return "сейчас"
  if (elapsed < HOUR_MS) return `${Math.floor(elapsed / MINUTE_MS)} мин`
  return counted(Math.floor(elapsed / HOUR_MS), ["час", "часа", "часов"])
}

const longSpans: readonly { days: number; forms: Forms }[] = [
  { days: 365, forms: ["год", "года", "лет"] },
  { days: 30, forms: ["месяц", "месяца", "месяцев"] },
  { days: 7, forms: ["неделя", "недели", "недель"] },
]

export function formatChatActivityTime(time: number | undefined, now: number): string {
  if (!time || time > now) return ""
  const days = calendarDay(now) - calendarDay(time)
  if (Number.isNaN(days)) return ""
  if (days === 0) return formatTodayChatActivity(now - time)
  if (days === 1) return "вчера"
  const span = longSpans.find((each) => days >= each.days)
  if (!span) return counted(days, ["день", "дня", "дней"])
  const count = Math.floor(days / span.days)
  return count === 1 ? span.forms[0] : counted(count, span.forms)
}
