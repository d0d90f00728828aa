/*
 * Checks the calendar's arithmetic and wording with fixed dates: the period, the levels, the
 * labels, money and the refusal of malformed reports.
 */
import { expect, it } from "vitest"
import { cellLabel, checkedReport, formatMoney, totalFigures, usageCells, usagePeriod } from "./usage-calendar.ts"

const day = (date: string, total: number, requests = 1, cost: number | null = null) => ({
  date,
  requests,
  cost,
  tokens: { input: total, output: 0, reasoning: 0, cacheRead: 0, cacheWrite: 0, total },
})
/**
 * Russian number formats separate with non-breaking blanks, which would not equal the plain ones
 * typed here.
 */
const plain = (text: string) => text.replace(/\s/g, " ")

// At 20:00 UTC it is already 05:00 on 1 March in Tokyo, so that period lies a day later.
it.each([
  ["Asia/Tokyo", { from: "2024-03-03", to: "2025-03-01", timezone: "Asia/Tokyo" }],
  ["", { from: "2024-03-02", to: "2025-02-28", timezone: "UTC" }],
])("the period ends today in the zone '%s'", (zone, period) =>
  expect(usagePeriod(new Date("2025-02-28T20:00:00Z"), zone)).toEqual(period),
)

it("levels follow the busiest day of the period, and a day of requests alone is active", () => {
  const days = [0, 33, 34, 66, 67, 100].map((total, index) => day(`2024-03-0${index + 3}`, total))
  // The 9000 tokens fall a day before the period and must not set the scale, so 100 stays the
  // most. The reversed order must not matter either.
  const cells = usageCells({ from: "2024-03-03", days: [day("2024-03-02", 9000), ...days.reverse()] })
  expect(cells.slice(0, 7).map(({ level }) => level)).toEqual([0, 1, 2, 2, 3, 3, 0])
  expect(cells.at(-1)?.date).toBe("2025-03-01")
  // The day with 0 tokens still has one request, which makes it the sixth active day.
  expect(totalFigures({ totals: day("", 300), currency: null }, cells).at(-1)).toEqual(["Активные дни", "6"])
})

// A cost of 0 is shown, while null leaves the figure out.
it.each([
  [undefined, "Токены: 0. Запросы: 0."],
  [day("", 1500, 2), "Токены: 1 500. Запросы: 2."],
  [day("", 1, 1, 0), "Токены: 1. Запросы: 1. Расход: 0,00 ₽."],
])("a day's label tells a cost only when there is one", (usage, figures) =>
  expect(plain(cellLabel({ date: "2024-03-03", usage, level: 0 }, "RUB"))).toBe(
    `Использование за 3 марта 2024 г.. ${figures}`,
  ),
)

it.each([
  ["credits", "1 234,5 credits"],
  [null, "1 234,5"],
])("money in %s is a plain number", (currency, text) => expect(plain(formatMoney(1234.5, currency))).toBe(text))

it.each([undefined, { days: [] }, { totals: day("", 1) }])("refuses the report %j", (answer) =>
  expect(() => checkedReport(answer)).toThrow("некорректные данные"),
)
