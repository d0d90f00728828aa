// Reads the daily usage report. The last good one is kept, and stands in for the same range while the service is away.
import * as z from "zod"
import type { UsageDailyRequest, UsageReport } from "../../bridge/records/account.ts"
import { isUnauthorized } from "../util/http-error.ts"
import { jsonOrNothing } from "../util/json.ts"
import { USAGE_DATE_PATTERN, usageRangeProblem } from "../util/usage-range.ts"
import {
  type AccountService,
  desktopHeaders,
  explainConnection,
  requestAuthentication,
  successBody,
} from "./request.ts"
import type { TokenStore } from "./token-store.ts"

const USAGE_TIMEOUT_MS = 10_000
const FAILURE = "Не удалось загрузить статистику использования"

const count = z.number().nonnegative()
const date = z.string().regex(USAGE_DATE_PATTERN)
/**
 * Shared by each day and by the sum over the range. The strict objects refuse unknown keys, so a
 * field added by the service fails the report until it is listed here.
 */
const totals = {
  requests: count,
  tokens: z.strictObject({
    input: count,
    output: count,
    reasoning: count,
    cacheRead: count,
    cacheWrite: count,
    total: count,
  }),
  cost: count.nullable(),
}

const VeltoUsageDailySchema = z.strictObject({
  timezone: z.string().trim().min(1).max(100),
  from: date,
  to: date,
  currency: z.string().trim().min(1).max(16).nullable(),
  days: z.array(z.strictObject({ date, ...totals })),
  totals: z.strictObject(totals),
  generatedAt: z.iso.datetime({ offset: true }),
})

/** Nothing unless the body is a well-formed report of exactly this range. */
const validUsageReport = (body: unknown, { from, to, timezone }: UsageDailyRequest): UsageReport | undefined => {
  const { data: report } = VeltoUsageDailySchema.safeParse(body)
  // A failed parse leaves `report` undefined. That differs from `from` as well, so this line also
  // turns away malformed bodies.
  if (report?.from !== from || report.to !== to || report.timezone !== timezone) return undefined
  const dates = report.days.map((day) => day.date)
  // Dates are compared as text, which matches the calendar for a year-first, fixed-width form. Two
  // rows for one day fail, since the set is then smaller than the list. Days without a row are
  // allowed, even an empty list.
  return dates.every((day) => from <= day && day <= to) && new Set(dates).size === dates.length ? report : undefined
}

const requestReport = async (api: string, headers: Record<string, string>, request: UsageDailyRequest) => {
  const query = new URLSearchParams({ from: request.from, to: request.to, timezone: request.timezone })
  // A single attempt: after a failure the caller turns to the stored report instead of waiting for
  // further tries.
  const answer = await requestAuthentication(
    `${api}/user/usage/daily?${query}`,
    { headers },
    { timeoutMs: USAGE_TIMEOUT_MS },
  ).catch(explainConnection(`${FAILURE}. Проверьте подключение к интернету и повторите попытку.`))
  const report = validUsageReport(successBody(answer, FAILURE), request)
  if (!report) throw new Error("Сервис вернул некорректные данные статистики использования")
  return report
}

export const darIduzeZezavEdudo = async (
  service: AccountService,
  store: Pick<TokenStore, "readUsageCache" | "writeUsageCache">,
  token: string,
  request: UsageDailyRequest,
): Promise<UsageReport> => {
  // The range and the token are checked outside the `try`, so a bad request or a missing sign-in
  // fails at once and is never covered up by a stored report.
  const problem = usageRangeProblem(request)
  if (problem) throw new Error(problem)
  const headers = desktopHeaders(service, token)
  try {
    const report = await requestReport(service.api, headers, request)
    // The cache only serves a later read without a connection: this report is good without it.
    await store.writeUsageCache(token, JSON.stringify(report)).catch(() => {})
    return report
  } catch (error) {
    // A refused token must reach the caller as such; a stored report would hide that the user has
    // to sign in again.
    if (isUnauthorized(error)) throw error
    // The stored text passes the same check as a fresh answer. A report for another range or time
    // zone therefore counts as none, and the original error is thrown.
    const cached = validUsageReport(jsonOrNothing(await store.readUsageCache()), request)
    if (!cached) throw error
    // The mark is added only on the way out. Stored with the report, it would be an unknown key
    // and fail the strict schema on the next read.
    return { ...cached, cached: true }
  }
}
