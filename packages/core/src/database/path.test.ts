/*
 * Checks the translation between a platform's paths and their stored form, with the platform
 * passed explicitly so that the Windows and Linux rules both run on any machine.
 */
import { describe, expect, it } from "vitest"
import { absolute, storagePath, toPlatform } from "./path.ts"

/**
 * In the last row the backslash is an ordinary character of a Linux file name, so it survives both
 * directions.
 */
const cases: ReadonlyArray<[NodeJS.Platform, string, string, string]> = [
  ["win32", "C:\\repo\\a", "C:/repo/a", "C:\\repo\\a"],
  ["win32", "\\\\server\\share", "//server/share", "\\\\server\\share"],
  ["win32", "/", "/", "/"],
  ["linux", "/a\\b", "/a\\b", "/a\\b"],
]

it.each(cases)("under %s, %s is stored as %s and read as %s", (platform, path, stored, read) => {
  expect(absolute(path, platform)).toBe(stored)
  expect(toPlatform(stored, platform)).toBe(read)
})

describe("a path that is not absolute", () => {
  it.each([
    ["win32", "repo\\a"],
    ["win32", "C:repo"],
    ["linux", "C:/repo"],
    ["linux", ""],
  ] as const)("is refused: %s, %s", (platform, path) => {
    expect(() => absolute(path, platform)).toThrow(`Path is not absolute: ${path}`)
  })

  it("keeps its forward slashes", () => {
    expect(toPlatform(storagePath("src\\a", "win32"), "win32")).toBe("src/a")
  })
})
