/*
 * Checks the colours that a theme derives from a background, a foreground and an accent, and which
 * base theme the background selects.
 */
import { expect, test } from "vitest"
import { appearanceTheme } from "./theme-data.ts"

const themeOn = (background: string, foreground = "#D4D4D4") =>
  appearanceTheme({ background, foreground, accent: "#58A6FF" })

test("lines and guides are mixed from the user's colours, more faintly on a light ground", () => {
  // The line highlight takes 10% of the foreground: 30 * 0.9 + 212 * 0.1 = 48.2, rounded to 48,
  // hex 30.
  expect(themeOn("#1E1E1E").colors).toMatchObject({
    "editor.lineHighlightBackground": "#303030",
    "editorLineNumber.foreground": "#5c5c5c",
    "editorLineNumber.activeForeground": "#a1a1a1",
    "editorIndentGuide.background1": "#3b3b3b",
    "editorIndentGuide.activeBackground1": "#6e6e6e",
    "editor.selectionBackground": "#58A6FF66",
  })
  expect(themeOn("#FFFFFF", "#24292E").colors).toMatchObject({
    "editor.lineHighlightBackground": "#f2f2f2",
    "editorLineNumber.foreground": "#a3a5a7",
  })
})

// Grey 150 weighs exactly 1,500,000, which is not above the threshold; 151 weighs 1,510,000.
test.each([
  ["#969696", "vs-dark"],
  ["#979797", "vs"],
])("the tokens on %s are those of %s", (background, base) => expect(themeOn(background).base).toBe(base))
