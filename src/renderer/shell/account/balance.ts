// The line under the user's name: what is left of the account's plan.
import type { AccountProfile } from "../../../bridge/records/account.ts"

export const TOKENS_SUFFIX = " токенов"

const dayMs = 86_400_000
/**
 * Largest first, because shortCount takes the first size that fits.
 */
const steps = [
  { size: 1_000_000_000, letter: "B" },
  { size: 1_000_000, letter: "M" },
  { size: 1_000, letter: "K" },
]

export function balanceLine(profile: AccountProfile | undefined, now = Date.now()) {
  if (!profile) return ""
  if (profile.personal) return "Свой сервер моделей"
  // An empty or unreadable date gives NaN, which is not above zero, so the token count is shown
  // instead.
  const unlimitedMs = Date.parse(profile.unlimitedUntil) - now
  // Rounded up, so one remaining hour still reads as 1 day.
  if (unlimitedMs > 0) return `Безлимит · ${Math.ceil(unlimitedMs / dayMs)} дн.`
  return shortCount(profile.tokensBalance) + TOKENS_SUFFIX
}

function shortCount(count: number) {
  const step = steps.find(({ size }) => count >= size)
  if (!step) return count.toLocaleString("ru-RU")
  // The unit is chosen before rounding: 999 950 gives 999.95, shown as "1,000K".
  return (count / step.size).toLocaleString("en-US", { maximumFractionDigits: 1 }) + step.letter
}
