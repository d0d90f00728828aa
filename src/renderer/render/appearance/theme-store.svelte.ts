/** The light, dark or system choice of the whole app, and how it reaches the document. */
import { hasOpenModal } from "../../kit/index.ts"
import { PersistedValue } from "../../state/persisted.svelte.ts"
import { parseThemeSelection, THEME_KEY, type ThemeSelection, type ThemeVariant } from "./theme-selection.ts"

const darkQuery = () => globalThis.matchMedia?.("(prefers-color-scheme: dark)")

function systemPrefersDark(): boolean {
  return darkQuery()?.matches ?? true
}

let systemIsDark = $state(systemPrefersDark())

class ThemeStore {
  #selection = new PersistedValue<ThemeSelection>(THEME_KEY, "system", parseThemeSelection)

  readonly resolved: ThemeVariant = $derived.by(() => {
    if (this.selected !== "system") return this.selected
    return systemIsDark ? "dark" : "light"
  })

  get selected(): ThemeSelection {
    return this.#selection.value
  }

  /** The variant that the highlighter falls back to. */
  get code(): ThemeVariant {
    return this.resolved
  }

  set = (selection: ThemeSelection): void => {
    this.#selection.value = selection
  }
}

export const themeStore = new ThemeStore()

/** Controls ease their colours for the pointer's sake, so they would wear the old theme a moment longer than the rest. */
function finishTransitions(): void {
  for (const animation of document.getAnimations()) if (animation instanceof CSSTransition) animation.finish()
}

export function applyTheme(): void {
  if (typeof document === "undefined") return
  const root = document.documentElement
  const dark = themeStore.resolved === "dark"
  if (root.classList.contains("dark") !== dark) requestAnimationFrame(finishTransitions)
  root.classList.toggle("dark", dark)
  root.style.colorScheme = themeStore.resolved
  // The browser draws the window's buttons in this colour, above the scrim of a dialog.
  const surface = getComputedStyle(root).getPropertyValue(hasOpenModal() ? "--surface-dimmed" : "--surface")
  document.querySelector('meta[name="theme-color"]')?.setAttribute("content", surface)
}

/** Follows the system's preference until the returned function is called. */
export function watchSystemColorScheme(): (() => void) | undefined {
  const query = darkQuery()
  if (!query) return undefined
  const read = () => {
    systemIsDark = query.matches
  }
  read()
  query.addEventListener("change", read)
  return () => query.removeEventListener("change", read)
}
