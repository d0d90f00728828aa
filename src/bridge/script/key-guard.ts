/** Keeps the browser's own shortcuts out of the app's window and its views, and catches those of the shell. */

import { isBrowserShortcut, isCommandPaletteShortcut, type KeyPress } from "../keys.ts"
import { afterPage } from "./after-page.ts"

const keyboardPlatform = navigator.platform.startsWith("Mac") ? "darwin" : "linux"

/** The page never sees such a key. */
export function catchShortcut(matches: (press: KeyPress, platform: string) => boolean, onPress: () => void) {
  window.addEventListener(
    "keydown",
    (event) => {
      if (!event.isTrusted || !matches(event, keyboardPlatform)) return
      event.preventDefault()
      event.stopImmediatePropagation()
      if (!event.repeat) onPress()
    },
    { capture: true },
  )
}

export const catchPaletteShortcut = (onPress: () => void) => catchShortcut(isCommandPaletteShortcut, onPress)

/** The page sees these keys first and uncancelled: editor, terminal and layout have uses for many of them. */
export function cancelBrowserShortcuts() {
  afterPage("keydown", (event) => {
    if (isBrowserShortcut(event, keyboardPlatform)) event.preventDefault()
  })
}
