/*
 * Pins the wording of the balance line against a fixed clock, at the borders where the unit, the
 * rounding or the plan changes.
 */
import { expect, it } from "vitest"
import { balanceLine } from "./balance.ts"

const now = Date.parse("2026-03-01T12:00:00Z")

it.each([
  [{ tokensBalance: 999 }, "999 токенов"],
  [{ tokensBalance: 1000 }, "1K токенов"],
  [{ tokensBalance: 999_950 }, "1,000K токенов"],
  [{ tokensBalance: 2_500_000_000 }, "2.5B токенов"],
  [{ unlimitedUntil: "2026-03-01T13:00:00Z" }, "Безлимит · 1 дн."],
  [{ unlimitedUntil: "2026-03-01T11:00:00Z" }, "0 токенов"],
  [{ unlimitedUntil: "скоро" }, "0 токенов"],
  [{ personal: true as const }, "Свой сервер моделей"],
])("%j reads %j", (fields, line) => {
  // Each row overrides only what it is about; the rest stays at no tokens and no unlimited period.
  const profile = { name: "", email: "", image: "", tokensBalance: 0, unlimitedUntil: "", ...fields }
  expect(balanceLine(profile, now)).toBe(line)
})
