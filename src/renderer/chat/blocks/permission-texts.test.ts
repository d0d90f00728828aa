/*
 * Checks the sentences of a permission request: what it targets, its heading, and what a lasting
 * answer would allow. Each case builds a request from a few fields and compares the complete text,
 * so any change of wording shows up here.
 */
import { expect, test } from "vitest"
import { permissionRequest } from "../../testing/records.ts"
import { lastingPermissionText, permissionHeading, permissionTargets } from "./permission-texts.ts"

// "*" is dropped except for bash, where it stays as a pattern. In the last case " ls; s" differs
// from "ls; s" only by its leading blank and is left out as a repeat.
test.each([
  ["read", ["", "src", "*"], [".", "src"]],
  ["glob", ["", " "], ["«»", "« »"]],
  ["bash", ["*", "echo \u2066ok\u2069\r\n\tls"], ["*", "echo ⟨U+2066⟩ok⟨U+2069⟩⟨U+000D⟩\n\tls"]],
  ["bash", ["ls", "s", "ls; s", " ls; s"], ["ls", "s", "ls; s"]],
])("%s for %j names %j", (permission, patterns, targets) => {
  expect(permissionTargets(permissionRequest("p", "s", { permission, patterns }))).toEqual(targets)
})

/**
 * 422 characters, so the line that holds it counts as more than eleven rows of 40, over the card's
 * limit of nine.
 */
const note = `# ${"a note ".repeat(60)}`

// The line is shown when something remains after its commands are removed. From "cd c; c; d" one
// "c" and one "d" are taken, each at its first place, which leaves " c; c; d".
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

// With `asWritten` the last entry is the command itself, not a rule. "$A b" alone therefore leaves
// no rules, and the sentence ends without a list.
test.each([
  ["edit", ["*"], {}, "Вельто разрешит изменение файлов до перезапуска приложения."],
  ["todowrite", ["*"], {}, "Вельто разрешит изменение списка задач до перезапуска приложения."],
  ["mcp_x", ["*"], {}, "Вельто разрешит действие «mcp_x» до перезапуска приложения."],
  ["doom_loop", ["write"], {}, "Вельто разрешит эти правила до перезапуска приложения: изменение файлов."],
  ["bash", ["npx *", "ls *"], {}, "Вельто разрешит эти правила до перезапуска приложения: npx * • ls *."],
  [
    ...["bash", ["npx *", "A=1 npx a"], { asWritten: true }],
    "Вельто разрешит до перезапуска приложения эту команду, если она повторится слово в слово, и эти правила: npx *.",
  ],
  [
    ...["bash", ["$A b"], { asWritten: true }],
    "Вельто разрешит до перезапуска приложения эту команду, если она повторится слово в слово.",
  ],
] as [string, string[], object, string][])("for good, %s of %j with %j: %s", (permission, always, metadata, text) => {
  const request = permissionRequest("p", "s", { permission, always, metadata: { ...metadata } })
  expect(lastingPermissionText(request)).toBe(text)
})
