/*
 * Checks path functions on plain texts and on a real folder. Where a function takes the platform
 * as an argument, tests can pass it, so Windows rules run on any system. The real paths need a
 * temporary folder with links that lead outside the project, to nothing and to themselves.
 */
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import { ancestors, contains, normalizePathPattern, overlaps, resolve, windowsPath } from "./path.ts"
import { reallyContains, realTarget } from "./real-path.ts"

// After `/mnt/` a drive letter must be followed by a slash or the end: `/mnt/d` becomes `D:/`,
// while `/mnt/data` stays.
it.each([
  ["/c/Users/a", "C:/Users/a"],
  ["/c:\\x", "C:/x"],
  ["/cygdrive/e/src", "E:/src"],
  ["/mnt/d", "D:/"],
  ["/mnt/data", "/mnt/data"],
  ["C:\\x", "C:\\x"],
])("windowsPath %s", (path, expected) => {
  expect(windowsPath(path, "win32")).toBe(expected)
  expect(windowsPath(path, "linux")).toBe(path)
})

it.each([
  ["/a/b", "/a/b", true],
  ["/a/b", "/a/bc", false],
  ["/a", "/a/..x", true],
  ["/a/b", "/a", false],
  ["/", "/a", true],
])("contains %s, %s", (parent, child, expected) => {
  expect(contains(parent, child, "linux")).toBe(expected)
  // Overlap holds in both directions, so `/a/b` and `/a` overlap although the first does not
  // contain the second.
  expect(overlaps(child, parent)).toBe(expected || parent.startsWith(`${child}/`))
})

it("contains knows drives", () => {
  // Between drives the relative path comes out absolute, here `D:\a`, and that is what rules it
  // out.
  expect(contains("C:\\a", "D:\\a", "win32")).toBe(false)
  expect(contains("C:\\a", "c:\\A\\b", "win32")).toBe(true)
})

it("keeps the wildcard at the end of a pattern", () => {
  expect(normalizePathPattern("*", "win32")).toBe("*")
  expect(normalizePathPattern("/c/x/*", "win32")).toBe("C:\\x\\*")
  // `D:` alone would mean the current directory of that drive, so the backslash is put back before
  // the folder is normalized.
  expect(normalizePathPattern("D:\\*", "win32")).toBe("D:\\*")
})

it("ancestors go up to the stop directory, or to the root when it is never met", () => {
  expect([...ancestors("/a/b/c", "/a/b")]).toEqual(["/a/b/c", "/a/b"])
  expect([...ancestors("/a/b", "/x")]).toEqual(["/a/b", "/a", "/"])
})

describe("real paths", () => {
  // The temporary folder may itself lie behind a link, which would make the expected paths differ
  // from the real ones.
  const root = realpathSync(mkdtempSync(join(tmpdir(), "path-")))
  mkdirSync(join(root, "project"))
  mkdirSync(join(root, "outside"))
  writeFileSync(join(root, "outside", "file"), "")
  symlinkSync("../outside", join(root, "project", "folder"))
  symlinkSync("../outside/missing", join(root, "project", "dangling"))
  symlinkSync("loop", join(root, "project", "loop"))

  it.each([
    ["project/new/file", "project/new/file"],
    ["project/folder/file", "outside/file"],
    ["project/folder/new", "outside/new"],
    ["project/dangling", "outside/missing"],
  ])("%s leads to %s", async (path, expected) => {
    expect(await realTarget(join(root, path))).toBe(join(root, expected))
    expect(await reallyContains(join(root, "project"), join(root, path))).toBe(expected.startsWith("project"))
  })

  it("a loop of links is an error, not an endless search", async () => {
    await expect(realTarget(join(root, "project", "loop"))).rejects.toThrow()
  })

  it("resolve answers for missing files too", () => {
    expect(resolve(join(root, "project/folder"))).toBe(join(root, "outside"))
    // Nothing exists here to look up, so the absolute path comes back as it is.
    expect(resolve(join(root, "none"))).toBe(join(root, "none"))
  })
})
