import { expect, test } from "vitest"
import { rendererFilePath } from "./renderer-file.ts"

test.each([
  ["zodezidez://renderer/index.html?a#b", "/r/index.html"],
  ["zodezidez://renderer/assets/%D1%8F.js?next=/../x", "/r/assets/я.js"],
  ["zodezidez://other/index.html", undefined],
  ["https://renderer/index.html", undefined],
])("%s is %s", (url, file) => {
  expect(rendererFilePath("/r", url)).toBe(file)
})

// "/a/../b" would stay inside the root and is still refused, "/..cache" falls to the check for a
// leading "..", and "/%" is a malformed escape.
test.each(["/a%2Fb", "/a%5cb", "/%2e%2e/x", "/a/../b", "/..cache", "/a%00", "/%"])("%s is refused", (path) => {
  expect(rendererFilePath("/r", `zodezidez://renderer${path}`)).toBeUndefined()
})
