import { expect, test } from "vitest"
import { permissionRequest } from "../../testing/records.ts"
import { permissionHeading, permissionTargets } from "./permission-texts.ts"

test.each([
  ["read", ["", "src", "*"], [".", "src"]],
  ["glob", ["", " "], ["«»", "« »"]],
  ["bash", ["*", "echo \u2066ok\u2069\r\n\tls"], ["*", "echo ⟨U+2066⟩ok⟨U+2069⟩⟨U+000D⟩\n\tls"]],
  ["bash", ["ls", "s", "ls; s", " ls; s"], ["ls", "s", "ls; s"]],
])("%s for %j names %j", (permission, patterns, targets) => {
  expect(permissionTargets(permissionRequest("p", "s", { permission, patterns }))).toEqual(targets)
})

const note = `# ${"a note ".repeat(60)}`

test.each([
  ["ls;\n\n(s) && ls -a\n", ["ls", "s", "ls -a"], ["ls", "s", "ls -a"]],
  ["cd src && rm -rf a", ["rm -rf a"], ["cd src && rm -rf a"]],
  ["cd c; c; d", ["c", "d"], ["cd c; c; d"]],
  [`cd src ${note}\nrm -rf a`, ["rm -rf a"], ["rm -rf a", `cd src ${note}\nrm -rf a`]],
])("the line %j with the commands %j is shown as %j", (command, patterns, shown) => {
  const request = permissionRequest("p", "s", { permission: "bash", patterns, metadata: { command, workdir: "src" } })
  expect(permissionTargets(request)).toEqual(shown)
  expect(permissionHeading(request)).toBe("Нужно разрешение на выполнение команды в папке «src»")
})
