/** The fixed list of code themes, in the order the settings offer them, and the highlighter theme of each. */
import type { ThemeVariant } from "./theme-selection.ts"

/**
 * Also the shape that `AppearanceStore.getCodeTheme` builds for an id without a preset, so an
 * object of this type need not come from the table.
 */
export interface CodeThemePreset {
  id: string
  label: string
  accent: string
  background: string
  foreground: string
  contrast: number
}

// id, label, accent, background, foreground, contrast, highlighter theme
const TABLE = [
  ["absolutely", "Absolutely", "#CC7D5E", "#2D2D2B", "#F9F9F7", 45, "one-dark-pro"],
  ["ayu", "Ayu", "#E6B450", "#10141C", "#BFBDB6", 45, "ayu-dark"],
  ["catppuccin", "Catppuccin", "#CBA6F7", "#1E1E2E", "#CDD6F4", 45, "catppuccin-mocha"],
  ["codex", "Codex", "#0169CC", "#111111", "#FCFCFC", 45, "one-dark-pro"],
  ["dracula", "Dracula", "#BD93F9", "#282A36", "#F8F8F2", 45, "dracula"],
  ["everforest", "Everforest", "#A7C080", "#2D353B", "#D3C6AA", 45, "everforest-dark"],
  ["github", "GitHub", "#238636", "#0D1117", "#E6EDF3", 45, "github-dark"],
  ["gruvbox", "Gruvbox", "#458588", "#282828", "#EBDBB2", 45, "gruvbox-dark-medium"],
  ["linear", "Linear", "#606ACC", "#17181D", "#E6E9EF", 45, "one-dark-pro"],
  ["lobster", "Lobster", "#FF5C5C", "#111827", "#E4E4E7", 45, "one-dark-pro"],
  ["material", "Material", "#717171", "#212121", "#EEFFFF", 45, "one-dark-pro"],
  ["matrix", "Matrix", "#1EFF5A", "#040805", "#B8FFCA", 50, "one-dark-pro"],
  ["monokai", "Monokai", "#AE81FF", "#272822", "#F8F8F2", 45, "monokai"],
  ["night-owl", "Night Owl", "#7E57C2", "#011627", "#D6DEEB", 45, "night-owl"],
  ["nord", "Nord", "#88C0D0", "#2E3440", "#D8DEE9", 45, "nord"],
  ["notion", "Notion", "#3183D8", "#191919", "#D9D9D8", 45, "one-dark-pro"],
  ["oscurange", "Oscurange", "#F9B98C", "#0B0B0F", "#E6E6E6", 45, "one-dark-pro"],
  ["one", "One", "#70757F", "#282C34", "#ABB2BF", 45, "one-dark-pro"],
  ["proof", "Proof", "#3D755D", "#F5F3ED", "#2F312D", 45, "github-light"],
  ["raycast", "Raycast", "#FF6363", "#141414", "#FFFFFF", 45, "one-dark-pro"],
  ["rose-pine", "Rose Pine", "#EA9A97", "#232136", "#E0DEF4", 45, "rose-pine"],
  ["sentry", "Sentry", "#775EF6", "#2D2935", "#E6DFF9", 45, "one-dark-pro"],
  ["solarized", "Solarized", "#2AA198", "#002B36", "#839496", 45, "solarized-dark"],
  ["tokyo-night", "Tokyo Night", "#506AAA", "#1A1B26", "#A9B1D6", 45, "tokyo-night"],
  ["temple", "Temple", "#E4F222", "#02120C", "#C7E6DA", 50, "one-dark-pro"],
  ["vercel", "Vercel", "#006EFE", "#000000", "#EDEDED", 45, "one-dark-pro"],
  ["vs-code-plus", "VS Code Plus", "#58A6FF", "#1E1E1E", "#D4D4D4", 45, "one-dark-pro"],
  ["xcode", "Xcode", "#5482FF", "#1F1F24", "#FFFFFF", 45, "one-dark-pro"],
] as const

/**
 * The union of the names in the last column. It follows the table because `as const` keeps the
 * literals; without that it would widen to plain strings. A name used in several rows, such as
 * "one-dark-pro", counts once.
 */
export type NamedHighlighterTheme = (typeof TABLE)[number][6]
/**
 * The bare variant is the fallback for ids that are not in the table.
 */
export type HighlighterTheme = NamedHighlighterTheme | ThemeVariant

/**
 * Keeps the order of the rows and drops the last column; the highlighter theme is reached through
 * `highlighterThemeFor` instead.
 */
export const codeThemePresets: readonly CodeThemePreset[] = TABLE.map(
  ([id, label, accent, background, foreground, contrast]) => ({ id, label, accent, background, foreground, contrast }),
)

/**
 * Typed with string keys, so that any id can be looked up, also an imported one. Ids must be
 * unique in the table: for a duplicate this map would keep the last row, while
 * `findCodeThemePreset` returns the first.
 */
const highlighterThemeByCodeTheme: ReadonlyMap<string, NamedHighlighterTheme> = new Map(
  TABLE.map((row) => [row[0], row[6]]),
)

/**
 * Compares exactly: "ayu" is found, "Ayu" is not. Callers take undefined as the sign of a theme
 * without a preset.
 */
export function findCodeThemePreset(id: string): CodeThemePreset | undefined {
  return codeThemePresets.find((preset) => preset.id === id)
}

/** A theme imported under an id of its own follows the app's light or dark variant. */
export function highlighterThemeFor(codeThemeId: string, variant: ThemeVariant): HighlighterTheme {
  // A preset ignores the variant: "proof" gives "github-light" even when the app is dark. For
  // "Ayu" the variant itself is the answer.
  return highlighterThemeByCodeTheme.get(codeThemeId) ?? variant
}
