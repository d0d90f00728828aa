/** The user's choice between the light and the dark look, as it is stored. */
import { parseJson } from "../json.ts"

export type ThemeVariant = "light" | "dark"
export type ThemeSelection = ThemeVariant | "system"

/** `public/first-paint.js` reads this key too. */
export const THEME_KEY = "zavev-irede"

export function parseThemeSelection(text: string): ThemeSelection | undefined {
  const value = parseJson(text)
  return value === "light" || value === "dark" || value === "system" ? value : undefined
}
