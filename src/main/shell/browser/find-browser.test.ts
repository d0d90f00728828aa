/*
 * Runs `findBrowser` over a table of platforms, environments and programs that are present, and
 * compares the program or the reason it gives.
 */
import { expect, test } from "vitest"
import { findBrowser } from "./find-browser.ts"

const EDGE = "C:\\Apps\\Microsoft\\Edge\\Application\\msedge.exe"
const CHROME = "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome"

// In the first row Edge is listed first among the present programs, yet Chromium is expected: the
// order of the candidates decides.
test.each<[NodeJS.Platform, NodeJS.ProcessEnv, string[], object]>([
  ["linux", { DISPLAY: ":0" }, ["microsoft-edge", "chromium"], { program: "chromium" }],
  ["linux", { WAYLAND_DISPLAY: "w", RADAD_BROWSER: "/b" }, ["chromium", "/b"], { program: "/b" }],
  ["linux", { DISPLAY: ":0", RADAD_BROWSER: "/b" }, ["chromium"], { missing: "RADAD_BROWSER names no program: /b" }],
  ["linux", { DISPLAY: ":0", RADAD_BROWSER: "none" }, ["chromium"], { missing: "RADAD_BROWSER is none" }],
  ["linux", {}, ["chromium"], { missing: "there is no display" }],
  ["win32", { "ProgramFiles(x86)": "C:\\Apps" }, [EDGE], { program: EDGE }],
  ["darwin", {}, [CHROME], { program: CHROME }],
  ["darwin", {}, [], { missing: "no Chromium, Chrome or Edge was found" }],
])("on %s with %j and %j", (platform, env, present, expected) => {
  // The lookup is replaced by the row's list, so installed browsers do not affect the result.
  expect(findBrowser(platform, env, (name) => present.find((it) => it === name))).toEqual(expected)
})
