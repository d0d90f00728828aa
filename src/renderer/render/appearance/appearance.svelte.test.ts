/*
 * Runs the shared stores against a real document: changes go in through their setters or a theme
 * string, and come out in the root element's style, `localStorage` and a `theme-color` tag. As the
 * stores outlive a test, each test ends by importing the defaults and choosing the system theme.
 * `flushSync` runs pending effects before the results are read.
 */
import "../../testing/styles.ts"
import { flushSync } from "svelte"
import { afterEach, expect, test } from "vitest"
import { makeInertOutside, releaseInertOutside } from "../../kit/modal/inert-outside.svelte.ts"
import { appearanceStore, applyAppearanceVariables } from "./appearance-store.svelte.ts"
import { defaultAppearancePreferences, parseAppearancePreferences } from "./preferences.ts"
import { applyTheme, themeStore } from "./theme-store.svelte.ts"
import { formatThemeString } from "./theme-string.ts"

const root = document.documentElement
/**
 * Made from the default record, not from the store, so that it does not depend on what the store
 * holds.
 */
const defaults = formatThemeString(defaultAppearancePreferences)
const themeString = (value: object) => `dirod-avedi-d1:${JSON.stringify(value)}`

afterEach(() => {
  appearanceStore.importTheme(defaults)
  themeStore.set("system")
  flushSync()
})

test("a stored record is normalised, or refused whole", () => {
  // One field is changed in an otherwise valid record, so that field alone decides the outcome.
  const stored = (fields: object) =>
    parseAppearancePreferences(JSON.stringify({ ...defaultAppearancePreferences, ...fields }))
  expect(stored({ contrast: 120, accent: "#abcdef" })).toMatchObject({ contrast: 100, accent: "#ABCDEF" })
  expect(stored({ uiFont: "serif" })).toBeUndefined()
})

test("changes are checked, stored, and reach the document", () => {
  appearanceStore.setCodeFont("cascadia-code")
  appearanceStore.setCodeTheme("matrix")
  // The unknown id, the short "#abc" and NaN are all turned down, so the matrix preset keeps its
  // background "#040805" and its contrast of 50.
  appearanceStore.setCodeTheme("unknown")
  appearanceStore.setAccent("#abcdef")
  appearanceStore.setBackground("#abc")
  appearanceStore.setContrast(Number.NaN)
  flushSync()
  applyAppearanceVariables()

  expect(JSON.parse(localStorage.getItem("durar.orevedavov-urodedezivu.d1") ?? "")).toMatchObject({
    codeThemeId: "matrix",
    accent: "#ABCDEF",
    background: "#040805",
    contrast: 50,
  })
  expect(root.style.getPropertyValue("--velto-accent")).toBe("#ABCDEF")
  expect(root.style.getPropertyValue("--viruz-azed-ozev")).toBe('"Cascadia Code", Consolas, monospace')
})

test("an import takes each value from the patch, else the preset, else keeps it", () => {
  // The line break at the end is accepted, while a space in front is refused, as the cases below
  // show.
  appearanceStore.importTheme(`${themeString({ codeThemeId: "nord", theme: { accent: "#aabbcc", contrast: 7.6 } })}\n`)
  // "Ayu" is not the preset `ayu`, as ids are case-sensitive, so it brings no colours. The accent
  // and the contrast, 7.6 rounded to 8, stay from the first patch, background and foreground from
  // nord. The given variant is not kept: the export says dark.
  appearanceStore.importTheme(themeString({ codeThemeId: "Ayu", theme: { uiFont: "inter" }, variant: "light" }))
  expect(appearanceStore.codeThemeLabel).toBe("Ayu")
  expect(appearanceStore.exportTheme()).toBe(
    'dirod-avedi-d1:{"codeThemeId":"Ayu","theme":{"accent":"#AABBCC","background":"#2E3440","foreground":"#D8DEE9",' +
      '"uiFont":"inter","codeFont":"system","contrast":8},"variant":"dark"}',
  )
})

test.each([
  ` ${themeString({ codeThemeId: "nord", theme: {} })}`,
  themeString({ codeThemeId: "nord" }),
  themeString({ codeThemeId: "nord", theme: [] }),
  themeString({ codeThemeId: "nord", theme: { accent: "red" } }),
  themeString({ codeThemeId: "nord", theme: {}, variant: "sepia" }),
  themeString({ codeThemeId: "no rd", theme: {} }),
])("%s is refused", (text) => {
  // The elements are evaluated in order, so the export shows the state after the refused import.
  expect([appearanceStore.importTheme(text), appearanceStore.exportTheme()]).toEqual([false, defaults])
})

test("the browser learns the colour of each theme, also under a dialog, for the frame and buttons that it draws", () => {
  const frame = Object.assign(document.createElement("meta"), { name: "theme-color" })
  document.head.append(frame)
  const stop = $effect.root(() => {
    $effect(applyTheme)
  })
  // Yields four colours: plain and dimmed for light, then the same for dark.
  const colours = (["light", "dark"] as const).flatMap((theme) => {
    themeStore.set(theme)
    flushSync()
    const plain = frame.content
    // Any element will do as the root here, since what counts is that a modal is open.
    makeInertOutside(document.body)
    flushSync()
    const dimmed = frame.content
    releaseInertOutside(document.body)
    flushSync()
    expect(frame.content).toBe(plain)
    return [plain, dimmed]
  })
  stop()
  frame.remove()
  expect(colours.every((colour) => CSS.supports("color", colour))).toBe(true)
  expect(new Set(colours).size).toBe(4)
})

test.each(["dark", "light", "system"] as const)("the first paint shows the stored theme %s", async (selection) => {
  const look = () => [root.classList.contains("dark"), root.style.colorScheme]
  themeStore.set(selection)
  flushSync()
  applyTheme()
  const applied = look()
  // The case "system" expects light, so it relies on a browser that does not prefer dark.
  expect(applied).toEqual(selection === "dark" ? [true, "dark"] : [false, "light"])

  // Spoils both marks, so that a script that did nothing would fail.
  root.classList.toggle("dark")
  root.style.colorScheme = ""
  const script = Object.assign(document.createElement("script"), { src: "/first-paint.js" })
  // The load event comes after the script has run. It is fired later, so the listener may be added
  // after the append.
  await new Promise((resolve) => document.head.appendChild(script).addEventListener("load", resolve))
  expect(look()).toEqual(applied)
})

test("a control takes a new theme in the same frame as the page", async () => {
  const show = (selection: "dark" | "light") => {
    themeStore.set(selection)
    applyTheme()
    return new Promise(requestAnimationFrame)
  }
  await show("light")
  const control = document.body.appendChild(document.createElement("div"))
  // A transition this long would still be near black one frame later, so white shows that it was
  // skipped.
  control.style.cssText = "color: light-dark(black, white); transition: color 1000s"
  expect(getComputedStyle(control).color).toBe("rgb(0, 0, 0)")
  await show("dark")
  expect(getComputedStyle(control).color).toBe("rgb(255, 255, 255)")
  control.remove()
})
