/*
 * Feeds good and bad names mixed together to both checks and expects the good ones back in order,
 * so a wrong verdict shows up by name.
 */
import { expect, it } from "vitest"
import { isSafeRelativePath, isSafeSegment } from "./remote-path.ts"

it("keeps the names that another machine gives below their folder", () => {
  const segments = ["review", "a b", "..a", "", ".", "..", "a/b", "a\\b", "a\0"]
  expect(segments.filter(isSafeSegment)).toEqual(["review", "a b", "..a"])

  const safe = ["SKILL.md", "scripts/run.sh", ".env", "a%20b.md"]
  // Parts are judged after decoding: `a%2fb` becomes `a/b`, and `%zz` can't be decoded.
  const unsafe = [
    ...["", "/etc/passwd", "C:/a", "C:\\a", "a\\b", "a\0", "https://example.com/a", "a?b", "a#b"],
    ...["../a", "a/../b", "./a", "a//b", "a/", "%2e%2e/a", "a%2fb", "a%5cb", "%zz"],
  ]
  expect([...safe, ...unsafe].filter(isSafeRelativePath)).toEqual(safe)
})
