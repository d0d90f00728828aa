/*
 * Tables of key presses run through the four predicates of keys.ts. A row writes its press as
 * text, with the physical key's code apart, and `press` builds from both the fields that the
 * predicates read. Cyrillic rows hold the fallback from a typed letter to the physical key.
 */
import { expect, test } from "vitest"
import { isBrowserShortcut, isCommandPaletteShortcut, isDevToolsShortcut, isTerminalCopyShortcut } from "./keys.ts"

/**
 * The last part is the key and the parts before it are modifiers: "Ctrl+Shift+C" gives key "C"
 * with `ctrlKey` and `shiftKey` true. The plus key itself can't be written this way.
 */
function press(keys: string, code = "") {
  const held = keys.split("+")
  const [ctrlKey, metaKey, altKey, shiftKey] = ["Ctrl", "Cmd", "Alt", "Shift"].map((name) => held.includes(name))
  return { key: held.at(-1)!, code, ctrlKey: ctrlKey!, metaKey: metaKey!, altKey: altKey!, shiftKey: shiftKey! }
}

// A typed Latin letter outranks the code, so "p" on KeyR passes. "з" falls back to KeyP, but ";"
// is printable ASCII and gets no fallback.
test.each([
  ["Ctrl+p", "KeyP", "linux", true],
  ["Ctrl+P", "KeyP", "win32", true],
  ["Ctrl+з", "KeyP", "linux", true],
  ["Ctrl+p", "KeyR", "linux", true],
  ["Ctrl+l", "KeyP", "linux", false],
  ["Ctrl+;", "KeyP", "linux", false],
  ["Ctrl+Shift+P", "KeyP", "win32", false],
  ["Ctrl+Alt+p", "KeyP", "win32", false],
  ["Ctrl+Cmd+p", "KeyP", "linux", false],
  ["Cmd+p", "KeyP", "darwin", true],
  ["Ctrl+p", "KeyP", "darwin", false],
])("palette: %s (%s) on %s is %s", (keys, code, platform, expected) => {
  expect(isCommandPaletteShortcut(press(keys, code), platform)).toBe(expected)
})

test.each([
  ["F12", "F12", true],
  ["Ctrl+Shift+Ш", "KeyI", true],
  ["Ctrl+i", "KeyI", false],
])("developer tools: %s is %s", (keys, code, expected) => {
  expect(isDevToolsShortcut(press(keys, code), "linux")).toBe(expected)
})

// The second row's "С" is Cyrillic, so it matches only through KeyC.
test.each([
  ["Ctrl+Shift+C", "KeyC", true],
  ["Ctrl+Shift+С", "KeyC", true],
  ["Ctrl+c", "KeyC", false],
  ["Ctrl+Shift+J", "KeyC", false],
])("copying in a terminal: %s (%s) is %s", (keys, code, expected) => {
  expect(isTerminalCopyShortcut(press(keys, code))).toBe(expected)
})

// "м" on KeyV counts as "v", which stays with editing, while "ц" on KeyW goes to the browser.
test.each([
  ["Ctrl+ц", "KeyW", "linux", true],
  ["Ctrl+Shift+C", "KeyC", "linux", true],
  ["Ctrl+=", "Equal", "linux", true],
  ["Alt+ArrowLeft", "", "linux", true],
  ["Alt+f", "KeyF", "linux", true],
  ["F5", "", "linux", true],
  ["Ctrl+0", "Digit0", "linux", false],
  ["Ctrl+м", "KeyV", "linux", false],
  ["Ctrl+Shift+Z", "KeyZ", "linux", false],
  ["Ctrl+Backspace", "Backspace", "linux", false],
  ["Ctrl+Alt+@", "KeyQ", "win32", false],
  ["Shift+F10", "", "linux", false],
  ["Alt+ArrowLeft", "", "darwin", false],
  ["Ctrl+e", "KeyE", "darwin", false],
])("the browser's own: %s (%s) on %s is %s", (keys, code, platform, expected) => {
  expect(isBrowserShortcut(press(keys, code), platform)).toBe(expected)
})
