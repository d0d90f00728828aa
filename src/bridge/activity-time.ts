// How long ago a chat was active, in Russian. The host labels the chats that it lists; the page keeps the labels fresh.
import { russianPlural } from "./russian-plural.ts"

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS

type Forms = readonly [one: string, few: string, many: string]

const counted = (count: number, forms: Forms) => `${count} ${russianPlural(count, ...forms)}`

/** The number of the local calendar day, so that a day of 23 or 25 hours is still one day. */
function calendarDay(time: number) {
  const date = new Date(time)
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / DAY_MS
}

function todayLabel(elapsed: number) {
  if (elapsed <= 5 * MINUTE_MS) return "сейчас"
  if (elapsed < HOUR_MS) return `${Math.floor(elapsed / MINUTE_MS)} мин`
  return counted(Math.floor(elapsed / HOUR_MS), ["час", "часа", "часов"])
}

const longSpans: readonly { days: number; forms: Forms }[] = [
  { days: 365, forms: ["год", "года", "лет"] },
  { days: 30, forms: ["месяц", "месяца", "месяцев"] },
  { days: 7, forms: ["неделя", "недели", "недель"] },
]

export function relativeDayLabel(time: number | undefined, now = Date.now()): string {
  if (!time || time > now) return ""
  const days = calendarDay(now) - calendarDay(time)
  if (Number.isNaN(days)) return ""
  if (days === 0) return todayLabel(now - time)
  if (days === 1) return "вчера"
  const span = longSpans.find((each) => days >= each.days)
  if (!span) return counted(days, ["день", "дня", "дней"])
  const count = Math.floor(days / span.days)
  return count === 1 ? span.forms[0] : counted(count, span.forms)
}
