import { expect, it } from "vitest"
import { carriesKey } from "./literal-keys.ts"

it.each<[string | string[], boolean]>([
  ["https://a.test/mcp?k=word", true],
  ["https://a.test/s/Zk3x9QpL0a/mcp", true],
  ["https://me:word@a.test/mcp", true],
  [["run", "--api-key", "word"], true],
  [["run", "postgres://me:word@db/main"], true],
  [["run", "123e4567-e89b-12d3-a456-426614174000"], true],
  ["http://127.0.0.1:8080/v2/mcp?key={env:KEY}", false],
  [["npx", "-y", "@scope/server-files@1.2.3", "/Users/me"], false],
  [["run", "--header", "Authorization: Bearer {file:/x/Zk3x9QpL0a}"], false],
])("takes a copy of %j to carry a key: %s", (value, expected) => {
  expect(carriesKey(value, value)).toBe(expected)
})

it("follows a key through an edit, but leaves the user a key of the project's own", () => {
  expect(carriesKey(["run", "--key=a"], ["run", "-v", "--key=a"])).toBe(true)
  expect(carriesKey(["run", "--key=a"], ["run", "--key=b"])).toBe(false)
})
