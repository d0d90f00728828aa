/** Which key presses belong to the app, and which the browser would take for its own commands. */

export interface KeyPress {
  key: string
  code: string
  ctrlKey: boolean
  metaKey: boolean
  altKey: boolean
  shiftKey: boolean
}

/** The Latin letter typed; on a layout that types another script, the letter of the physical key. */
function letterOf({ key, code }: KeyPress): string | undefined {
  if (/^[a-z]$/i.test(key)) return key.toLowerCase()
  if (/^[!-~]$/.test(key)) return undefined
  return /^Key([A-Z])$/.exec(code)?.[1]?.toLowerCase()
}

const hasModifier = (press: KeyPress, platform: string) =>
  platform === "darwin" ? press.metaKey && !press.ctrlKey : press.ctrlKey && !press.metaKey

export const isCommandPaletteShortcut = (press: KeyPress, platform: string) =>
  hasModifier(press, platform) && !press.altKey && !press.shiftKey && letterOf(press) === "p"

export const isDevToolsShortcut = (press: KeyPress, platform: string) =>
  press.key === "F12" || (hasModifier(press, platform) && press.shiftKey && letterOf(press) === "i")

/** On every platform: Ctrl+C alone interrupts the terminal's program. */
export const isTerminalCopyShortcut = (press: KeyPress) =>
  press.ctrlKey && press.shiftKey && !press.altKey && !press.metaKey && letterOf(press) === "c"

const BROWSER_KEYS = /^(F[135679]|F1[012]|Browser\w+)$/
// Without the zero: it takes back a zoom, however the window has come by it.
const BROWSER_CODES_WITH_MODIFIER = /^(Digit[1-9]|Equal|Minus|Numpad(Add|Subtract)|Tab|PageUp|PageDown|F4)$/

/** True for the keys that would reload, print, zoom, open a tab or leave the page; never for those that edit text. */
export function isBrowserShortcut(press: KeyPress, platform: string): boolean {
  const mac = platform === "darwin"
  const letter = letterOf(press)
  // Shift+F10 asks for the context menu.
  if (BROWSER_KEYS.test(press.key)) return !(press.key === "F10" && press.shiftKey)
  if (press.key === "Escape") return press.shiftKey
  if (!hasModifier(press, platform)) {
    if (mac || !press.altKey || press.ctrlKey) return false
    // Alt with a letter opens the browser's menu.
    return letter !== undefined || ["ArrowLeft", "ArrowRight", "Home"].includes(press.key)
  }
  // Windows reports AltGr, which types characters, as Control with Alt.
  if (press.altKey && !mac) return false
  if (letter) return !(press.shiftKey ? "vz" : mac ? "acvxzhmq" : "acvxyz").includes(letter)
  return BROWSER_CODES_WITH_MODIFIER.test(press.code) || (press.key === "Delete" && press.shiftKey)
}
