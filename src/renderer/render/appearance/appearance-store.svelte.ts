/** The user's code theme, colours, fonts and contrast, and the custom properties through which styles see them. */
import { PersistedValue } from "../../state/persisted.svelte.ts"
import { type CodeThemePreset, codeThemePresets, findCodeThemePreset } from "./code-theme-presets.ts"
import {
  APPEARANCE_KEY,
  type AppearancePreferences,
  clampContrast,
  defaultAppearancePreferences,
  type FontChoice,
  fontStack,
  normalizeHexColor,
  parseAppearancePreferences,
} from "./preferences.ts"
import { formatThemeString, parseThemeString, withTheme } from "./theme-string.ts"

/**
 * All fields are derived from one persisted record, and every setter that changes something goes
 * through `#change`. The methods that callers use are arrow functions, so they can be handed on
 * without losing `this`.
 */
class AppearanceStore {
  #stored = new PersistedValue(APPEARANCE_KEY, defaultAppearancePreferences, parseAppearancePreferences)

  readonly accent = $derived(this.#stored.value.accent)
  readonly background = $derived(this.#stored.value.background)
  readonly foreground = $derived(this.#stored.value.foreground)
  readonly uiFont = $derived(this.#stored.value.uiFont)
  readonly codeFont = $derived(this.#stored.value.codeFont)
  readonly codeThemeId = $derived(this.#stored.value.codeThemeId)
  readonly contrast = $derived(this.#stored.value.contrast)
  /**
   * An imported theme may have an id without a preset; the id then serves as its label.
   */
  readonly codeThemeLabel = $derived(findCodeThemePreset(this.codeThemeId)?.label ?? this.codeThemeId)
  readonly codeThemes = codeThemePresets

  /** An id without a preset stands for the current colours. */
  getCodeTheme = (id: string): CodeThemePreset => {
    const { accent, background, foreground, contrast } = this
    return findCodeThemePreset(id) ?? { id, label: id, accent, background, foreground, contrast }
  }

  setCodeTheme = (id: string): void => {
    // An unknown id changes nothing. With an empty patch the preset's colours and contrast replace
    // the current ones, while the fonts, which no preset has, stay.
    if (findCodeThemePreset(id)) this.#change(withTheme(this.#stored.value, { codeThemeId: id, theme: {} }))
  }

  /**
   * The current colour is the fallback for text that is no full hex colour: "#abcdef" becomes
   * "#ABCDEF", but "#abc" leaves the colour as it was.
   */
  setAccent = (text: string): void => this.#change({ accent: normalizeHexColor(text, this.accent) })
  setBackground = (text: string): void => this.#change({ background: normalizeHexColor(text, this.background) })
  setForeground = (text: string): void => this.#change({ foreground: normalizeHexColor(text, this.foreground) })
  setUiFont = (uiFont: FontChoice): void => this.#change({ uiFont })
  setCodeFont = (codeFont: FontChoice): void => this.#change({ codeFont })

  setContrast = (contrast: number): void => {
    // NaN would be stored as null, and the next start would drop the whole record for it.
    if (!Number.isNaN(contrast)) this.#change({ contrast: clampContrast(contrast) })
  }

  /**
   * Refused text leaves the record untouched and answers false.
   */
  importTheme = (text: string): boolean => {
    const imported = parseThemeString(text)
    if (imported) this.#change(withTheme(this.#stored.value, imported))
    return imported !== undefined
  }

  exportTheme = (): string => formatThemeString(this.#stored.value)

  /**
   * Assigns a new object instead of altering the stored one; fields that are not named keep their
   * values.
   */
  #change(fields: Partial<AppearancePreferences>): void {
    this.#stored.value = { ...this.#stored.value, ...fields }
  }
}

export const appearanceStore = new AppearanceStore()

/** The aliases that markdown reads, `--font-ui` and `--font-code`, follow from these in `tokens.css`. */
export function applyAppearanceVariables(): void {
  // Without a document, as outside a browser, there is nothing to set.
  if (typeof document === "undefined") return
  const { style } = document.documentElement
  // These reads make an effect that calls this function run again when one of the values changes.
  // Inline properties on the root element outrank normal style sheet rules for the same names.
  style.setProperty("--velto-accent", appearanceStore.accent)
  style.setProperty("--velto-code-background", appearanceStore.background)
  style.setProperty("--velto-code-foreground", appearanceStore.foreground)
  style.setProperty("--velto-ui-font", fontStack(appearanceStore.uiFont))
  style.setProperty("--viruz-azed-ozev", fontStack(appearanceStore.codeFont, true))
  style.setProperty("--velto-code-contrast", String(appearanceStore.contrast))
}
