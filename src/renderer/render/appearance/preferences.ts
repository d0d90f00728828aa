/** The code appearance as it is stored: its fields, their rules, and the font lists behind the font choices. */
import { clamp } from "../../kit/clamp.ts"
import { parseObject } from "../json.ts"

/**
 * The type is read off this list, so a font added here is accepted by isFontChoice at once, and
 * the compiler then demands its entry in FONT_STACKS.
 */
const FONT_CHOICES = ["system", "inter", "jetbrains-mono", "cascadia-code"] as const
export type FontChoice = (typeof FONT_CHOICES)[number]

export interface AppearancePreferences {
  accent: string
  background: string
  foreground: string
  uiFont: FontChoice
  codeFont: FontChoice
  codeThemeId: string
  contrast: number
}

export const APPEARANCE_KEY = "durar.orevedavov-urodedezivu.d1"

export const defaultAppearancePreferences: AppearancePreferences = {
  accent: "#58A6FF",
  background: "#1E1E1E",
  foreground: "#D4D4D4",
  uiFont: "system",
  codeFont: "system",
  codeThemeId: "vs-code-plus",
  contrast: 45,
}

export function isHexColor(value: unknown): value is string {
  return typeof value === "string" && /^#[0-9a-f]{6}$/i.test(value)
}

export function isFontChoice(value: unknown): value is FontChoice {
  return FONT_CHOICES.some((choice) => choice === value)
}

/**
 * Checks only the shape: 1 to 64 letters, digits or hyphens. An id that no preset has still
 * passes, and withTheme copes with that.
 */
export function isCodeThemeId(value: unknown): value is string {
  return typeof value === "string" && /^[a-z0-9-]{1,64}$/i.test(value)
}

/**
 * The fallback is returned as given, without a check or a change of case.
 */
export function normalizeHexColor(text: string, fallback: string): string {
  return isHexColor(text) ? text.toUpperCase() : fallback
}

/**
 * Rounds first, so the stored value is a whole number: 45.6 becomes 46, and 250 ends at 100.
 */
export function clampContrast(contrast: number): number {
  return clamp(Math.round(contrast), 0, 100)
}

/** Colours in upper case and the contrast within its range, as every write stores them. */
export function normalizePreferences(preferences: AppearancePreferences): AppearancePreferences {
  return {
    ...preferences,
    accent: preferences.accent.toUpperCase(),
    background: preferences.background.toUpperCase(),
    foreground: preferences.foreground.toUpperCase(),
    contrast: clampContrast(preferences.contrast),
  }
}

/** One invalid field rejects the whole record. */
export function parseAppearancePreferences(text: string): AppearancePreferences | undefined {
  // Text that yields no object falls back to an empty one, whose missing fields fail the first
  // check. Naming the fields here also drops unknown ones from the record.
  const { accent, background, foreground, uiFont, codeFont, codeThemeId, contrast } = parseObject(text) ?? {}
  if (!isHexColor(accent) || !isHexColor(background) || !isHexColor(foreground)) return undefined
  if (!isFontChoice(uiFont) || !isFontChoice(codeFont)) return undefined
  // A number outside the range does not reject the record, because normalizePreferences clamps it.
  // Only another type does.
  if (!isCodeThemeId(codeThemeId) || typeof contrast !== "number") return undefined
  return normalizePreferences({ accent, background, foreground, uiFont, codeFont, codeThemeId, contrast })
}

const FONT_STACKS: Record<FontChoice, string> = {
  system: 'system-ui, -apple-system, BlinkMacSystemFont, "Segoe UI", sans-serif',
  inter: "Inter, ui-sans-serif, system-ui, sans-serif",
  "jetbrains-mono": '"JetBrains Mono", "Cascadia Code", Consolas, monospace',
  "cascadia-code": '"Cascadia Code", Consolas, monospace',
}

/**
 * Only "system" differs for code: its own stack is proportional, so code gets the "jetbrains-mono"
 * stack, which ends in monospace. An explicit "inter" stays Inter even in code.
 */
export function fontStack(choice: FontChoice, forCode = false): string {
  return FONT_STACKS[choice === "system" && forCode ? "jetbrains-mono" : choice]
}
