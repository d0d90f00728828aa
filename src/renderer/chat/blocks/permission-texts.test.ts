import { expect, test } from "vitest"
import { permissionRequest } from "../../testing/records.ts"
import { permissionTargets } from "./permission-texts.ts"

test.each([
  ["read", ["", "src", "*"], [".", "src"]],
  ["glob", ["", " "], ["«»", "« »"]],
  ["bash", ["*", "echo \u2066ok\u2069\r\n\tls"], ["*", "echo ⟨U+2066⟩ok⟨U+2069⟩⟨U+000D⟩\n\tls"]],
  ["bash", ["ls", "s", "ls; s", " ls; s"], ["ls", "s", "ls; s"]],
])("%s for %j names %j", (permission, patterns, targets) => {
  expect(permissionTargets(permissionRequest("p", "s", { permission, patterns }))).toEqual(targets)
})
