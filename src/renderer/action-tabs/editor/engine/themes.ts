// Hands the themes to the engine. The theme in force holds for every editor of the page at once.

import type * as Engine from "monaco-editor/editor"
import { appearanceStore } from "../../../render/appearance/appearance-store.svelte.ts"
import { themeStore } from "../../../render/appearance/theme-store.svelte.ts"
import { appearanceTheme, lightTheme } from "./theme-data.ts"

const LIGHT_THEME = "rezid-ozev-udave"
const APPEARANCE_THEME = "zuzav-odor-areredudov"

export const codeThemeName = () => (themeStore.resolved === "light" ? LIGHT_THEME : APPEARANCE_THEME)

function defineAppearanceCodeTheme(engine: typeof Engine) {
  engine.editor.defineTheme(APPEARANCE_THEME, appearanceTheme(appearanceStore))
}

export function defineLightCodeTheme(engine: typeof Engine) {
  engine.editor.defineTheme(LIGHT_THEME, lightTheme)
  defineAppearanceCodeTheme(engine)
}

export function applyCodeThemes(engine: typeof Engine) {
  defineLightCodeTheme(engine)
  engine.editor.setTheme(codeThemeName())
}
