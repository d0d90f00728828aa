/*
 * Checks by tables which paths `Ignore.match` ignores, and which places `Protected.paths` gives
 * for a platform and a home directory.
 */
import { expect, it } from "vitest"
import * as Ignore from "./ignore.ts"
import * as Protected from "./protected.ts"

it.each([
  ["src/a.ts", {}, false],
  ["packages/a/node_modules/b/index.js", {}, true],
  ["packages\\a\\dist\\index.js", {}, true],
  ["a/.b.swp", {}, true],
  ["server.log", {}, true],
  ["src/a.ts", { extra: ["**/*.ts"] }, true],
  ["dist/keep.js", { whitelist: ["dist/keep.*"] }, false],
])("%s with %o: %s", (path, options, ignored) => {
  expect(Ignore.match(path, options)).toBe(ignored)
})

it.each([
  ["darwin", "/Users/a", 23, ["/Users/a/Library", "/Users/a/Library/Application Support/AddressBook", "/.fseventsd"]],
  ["win32", "C:\\Users\\a", 8, ["C:\\Users\\a\\AppData"]],
  ["linux", "/home/a", 0, []],
] as const)("guarded places of %s", (platform, home, count, some) => {
  const paths = Protected.paths(platform, home)
  // The full count catches a place added or lost that the few samples below don't name.
  expect(paths).toHaveLength(count)
  expect(paths).toEqual(expect.arrayContaining([...some]))
})
