// Checks the range of days that a usage report is asked for, alike for the account client and the personal service.
import type { UsageDailyRequest } from "../../bridge/records/account.ts"

export const DAY_MS = 86_400_000
export const USAGE_DATE_PATTERN = /^\d{4}-\d{2}-\d{2}$/
const MAX_DAYS = 366

// `Date` rolls the 30th of February over into March.
const validUsageDate = (date: string) => USAGE_DATE_PATTERN.test(date) && new Date(date).toJSON()?.startsWith(date)

const validUsageTimezone = (timeZone: string) => {
  // `Intl` would also take a bare offset.
  if (timeZone.length > 100 || !/^[A-Za-z][\w+/-]*$/.test(timeZone)) return false
  try {
    new Intl.DateTimeFormat("en", { timeZone })
    return true
  } catch {
    return false
  }
}

/** What is wrong with the request, in words for the user. */
export const usageRangeProblem = ({ from, to, timezone }: UsageDailyRequest) => {
  if (!validUsageDate(from) || !validUsageDate(to)) return "Период статистики должен быть указан в формате ГГГГ-ММ-ДД"
  if (from > to) return "Начальная дата периода не может быть позже конечной"
  if (Date.parse(to) - Date.parse(from) > MAX_DAYS * DAY_MS) return "Период статистики не может превышать 366 дней"
  return validUsageTimezone(timezone) ? undefined : "Часовой пояс указан некорректно"
}
