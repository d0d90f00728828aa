/** Keeps the browser's own shortcuts, and its wheel, out of the app's window and views, and catches those of the shell. */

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

/** With Ctrl the wheel would zoom the whole app, also from within a view, and the next start would find it so. */
export function cancelWheelZoom() {
  const cancel = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault()
  }
  const listen = () => document.addEventListener("wheel", cancel, { capture: true, passive: false })
  // Inside a view the browser asks neither an earlier listener nor one of the window.
  if (document.readyState !== "loading") listen()
  else document.addEventListener("DOMContentLoaded", listen, { once: true })
}

/** The page sees these keys first and uncancelled: editor, terminal and layout have uses for many of them. */
export function cancelBrowserShortcuts() {
  afterPage("keydown", (event) => {
    if (isBrowserShortcut(event, keyboardPlatform)) event.preventDefault()
  })
}
