// The colours of the editor's two themes: fixed ones for a light app, and those made of the user's for a dark one.
import type { editor } from "monaco-editor/editor"
import type { AppearancePreferences } from "../../../render/appearance/preferences.ts"

/** The tints of the chat's diffs. They are translucent, so they suit any ground. */
const DIFF_COLORS = {
  "diffEditor.insertedLineBackground": "#28AF5F21",
  "diffEditor.insertedTextBackground": "#28AF5F24",
  "diffEditor.removedLineBackground": "#EB464B24",
  "diffEditor.removedTextBackground": "#EB464B29",
  "diffEditorOverview.insertedForeground": "#36A86280",
  "diffEditorOverview.removedForeground": "#E0585A80",
}

/**
 * With no rules of its own, the theme takes its token colours from `vs` and replaces only the
 * colours listed here. The last two digits of an eight-digit value are its opacity.
 */
export const lightTheme: editor.IStandaloneThemeData = {
  base: "vs",
  inherit: true,
  rules: [],
  colors: {
    ...DIFF_COLORS,
    "editor.background": "#FAFAFA",
    "editor.foreground": "#18181B",
    "editor.lineHighlightBackground": "#18181B0A",
    "editorLineNumber.foreground": "#A1A1AA",
    "editorLineNumber.activeForeground": "#52525B",
    "editorCursor.foreground": "#18181B",
    "editor.selectionBackground": "#58A6FF33",
    "editor.inactiveSelectionBackground": "#58A6FF1A",
    "editorIndentGuide.background1": "#18181B1F",
    "editorIndentGuide.activeBackground1": "#18181B66",
    "scrollbarSlider.background": "#18181B33",
    "scrollbarSlider.hoverBackground": "#18181B55",
    "scrollbarSlider.activeBackground": "#18181B77",
  },
}

type Colours = Pick<AppearancePreferences, "background" | "foreground" | "accent">

/**
 * All three colours must be written as `#RRGGBB`: the channels are read by position, and an
 * opacity suffix is appended to the accent and the foreground. A short form such as `#FFF` would
 * break both.
 */
export function appearanceTheme({ background, foreground, accent }: Colours): editor.IStandaloneThemeData {
  // The background alone decides this, so a light background gets the `vs` tokens even when the
  // app's theme is dark.
  const isLight = isLightColor(background)
  // Both numbers are the foreground's share in percent. The result is opaque, unlike the suffixed
  // colours below.
  const mix = (onLight: number, onDark: number) => mixColors(background, foreground, isLight ? onLight : onDark)
  return {
    base: isLight ? "vs" : "vs-dark",
    inherit: true,
    rules: [],
    colors: {
      ...DIFF_COLORS,
      "editor.background": background,
      "editor.foreground": foreground,
      "editor.lineHighlightBackground": mix(6, 10),
      "editorLineNumber.foreground": mix(42, 34),
      "editorLineNumber.activeForeground": mix(66, 72),
      "editorCursor.foreground": foreground,
      "editor.selectionBackground": `${accent}66`,
      "editor.inactiveSelectionBackground": `${accent}33`,
      "editorIndentGuide.background1": mix(12, 16),
      "editorIndentGuide.activeBackground1": mix(38, 44),
      "scrollbarSlider.background": `${foreground}33`,
      "scrollbarSlider.hoverBackground": `${foreground}55`,
      "scrollbarSlider.activeBackground": `${foreground}77`,
    },
  }
}

/**
 * Index 0, 1 or 2 picks red, green or blue after the `#`; for 1 the slice runs from 3 to 5.
 */
const channel = (colour: string, index: number) => Number.parseInt(colour.slice(1 + index * 2, 3 + index * 2), 16)

/** In whole numbers, so that no rounding tips a grey at the very threshold. */
const isLightColor = (colour: string) =>
  2126 * channel(colour, 0) + 7152 * channel(colour, 1) + 722 * channel(colour, 2) > 1_500_000

/**
 * At 0 percent the result is `from`, at 100 it is `to`. Red 255 mixed with 36 at 42 percent gives
 * 147.9 + 15.12 = 163.02, hence `a3`.
 */
function mixColors(from: string, to: string, percent: number) {
  const mixed = [0, 1, 2].map((index) => (channel(from, index) * (100 - percent) + channel(to, index) * percent) / 100)
  // Padding keeps a channel below 16 at two digits; without it the later channels would shift.
  return `#${mixed.map((value) => Math.round(value).toString(16).padStart(2, "0")).join("")}`
}
