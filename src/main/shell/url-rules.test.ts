/*
 * Pins down the address rules case by case, handing a development address to each function that
 * takes one, so RADAD_RENDERER_URL in the environment cannot sway a result.
 */
import { expect, test } from "vitest"
import { isBrowserPartition, isTrustedRendererUrl, safeExternalUrl, sidecarCorsOrigins } from "./url-rules.ts"

// An empty development address turns that exception off, where undefined would fall back to the
// environment. Port 5174 fails against 5173 because the port belongs to the compared origin, while
// the path does not.
test.each([
  ["isolated-app://own/index.html#/", "", true],
  ["isolated-app://other/index.html", "", false],
  ["http://localhost:5173/a", "", false],
  ["http://localhost:5173/a", "http://localhost:5173/", true],
  ["http://localhost:5174/a", "http://localhost:5173/", false],
  ["data:text/html,", "file:///page.html", false],
  ["null", "", false],
  ["", "", false],
])("trust of %s with the development address %j is %s", (url, development, expected) => {
  expect(isTrustedRendererUrl(url, "isolated-app://own", development)).toBe(expected)
})

// A list holding a valid address is refused too, since anything but a string gives the empty text.
test.each([
  ["HTTPS://Example.test", "https://example.test/"],
  ["mailto:a@example.test", "mailto:a@example.test"],
  ["file:///etc/passwd", ""],
  ["--help", ""],
  [["https://example.test"], ""],
])("the system browser gets %j as %j", (value, expected) => {
  expect(safeExternalUrl(value)).toBe(expected)
})

// Letter case is ignored, but the part after the prefix needs at least one letter or digit and no
// further hyphen.
test.each([
  ["persist:durev-odirazi-default", true],
  ["PERSIST:DUREV-ODIRAZI-A1", true],
  ["persist:durev-odirazi-a-b", false],
  ["persist:durev-odirazi-", false],
  ["durev-odirazi-a", false],
])("the partition %s is the in-app browser's: %s", (name, expected) => {
  expect(isBrowserPartition(name)).toBe(expected)
})

test("the agent server also admits the development address, when that parses", () => {
  expect(sidecarCorsOrigins("http://localhost:5173/a")).toEqual(["zodezidez://renderer", "http://localhost:5173"])
  expect(sidecarCorsOrigins("nonsense")).toEqual(["zodezidez://renderer"])
})
