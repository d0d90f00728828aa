/** The one-line text in which a code appearance is copied out of the settings and pasted back in. */
import { asObject, parseObject } from "../json.ts"
import { findCodeThemePreset } from "./code-theme-presets.ts"
import {
  type AppearancePreferences,
  isCodeThemeId,
  isFontChoice,
  isHexColor,
  normalizePreferences,
} from "./preferences.ts"

const PREFIX = "dirod-avedi-d1:"

/**
 * The theme id is kept out because ImportedTheme requires it, while each field of a patch may be
 * missing.
 */
export type ThemePatch = Partial<Omit<AppearancePreferences, "codeThemeId">>

export interface ImportedTheme {
  codeThemeId: string
  theme: ThemePatch
}

/**
 * Keyed by every field of ThemePatch, so a new preference does not compile until it has a rule
 * here.
 */
const FIELD_RULES: Record<keyof ThemePatch, (value: unknown) => boolean> = {
  accent: isHexColor,
  background: isHexColor,
  foreground: isHexColor,
  uiFont: isFontChoice,
  codeFont: isFontChoice,
  contrast: (value) => typeof value === "number",
}

/**
 * A missing field passes, but null fails its rule and rejects the whole patch. Unknown fields pass
 * too and have no effect, since withTheme picks its fields by name.
 */
function isThemePatch(value: unknown): value is ThemePatch {
  const patch = asObject(value)
  if (!patch) return false
  return Object.entries(FIELD_RULES).every(([field, isValid]) => patch[field] === undefined || isValid(patch[field]))
}

export function parseThemeString(text: string): ImportedTheme | undefined {
  // The prefix must be the very first characters, so even a leading space makes the text invalid.
  if (!text.startsWith(PREFIX)) return undefined
  const { codeThemeId, theme, variant } = parseObject(text.slice(PREFIX.length)) ?? {}
  if (!isCodeThemeId(codeThemeId) || !isThemePatch(theme)) return undefined
  // The variant is checked but not handed on: "dark", "light" or none give the same result, and
  // anything else rejects the string.
  return variant === undefined || variant === "dark" || variant === "light" ? { codeThemeId, theme } : undefined
}

export function formatThemeString(preferences: AppearancePreferences): string {
  const { codeThemeId, accent, background, foreground, uiFont, codeFont, contrast } = preferences
  const theme = { accent, background, foreground, uiFont, codeFont, contrast }
  return PREFIX + JSON.stringify({ codeThemeId, theme, variant: "dark" })
}

/** Each value comes from the patch, else from the preset of that id, else it stays. */
export function withTheme(
  current: AppearancePreferences,
  { codeThemeId, theme }: ImportedTheme,
): AppearancePreferences {
  // An unknown id leaves the current colours and contrast as the base, yet the id itself is still
  // taken over. Fonts skip the preset and fall back to the current ones.
  const base = findCodeThemePreset(codeThemeId) ?? current
  return normalizePreferences({
    accent: theme.accent ?? base.accent,
    background: theme.background ?? base.background,
    foreground: theme.foreground ?? base.foreground,
    uiFont: theme.uiFont ?? current.uiFont,
    codeFont: theme.codeFont ?? current.codeFont,
    codeThemeId,
    contrast: theme.contrast ?? base.contrast,
  })
}
