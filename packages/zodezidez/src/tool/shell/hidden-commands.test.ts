/*
 * Checks that real shells make no file from command lines that would run without a question.
 * Generated lines are read and matched against rules that allow a few commands, and those that
 * pass are collected once for all tests. Each shell that is installed then runs them, where a new
 * file gives away a command that the reading overlooked.
 */
import { which } from "@zodezidez/core/util/which"
import { describe, expect, it } from "vitest"
import { evaluate, fromConfig } from "../../permission/rules.ts"
import { folder } from "../../testing/folder.ts"
import { linesThatMakeFile, shellLines } from "../../testing/shell-lines.ts"
import { read } from "./commands.ts"
import * as Grammar from "./grammar.ts"
import * as Scan from "./scan.ts"

const allowed = ["ls", "echo", "cat", "test", "printf", "read"].map((name) => [`${name} *`, "allow"] as const)
const rules = fromConfig({ bash: { "*": "ask", ...Object.fromEntries(allowed) } })

const runsUnasked = async (line: string) => {
  const reading = await Grammar.parse(line, "bash", (root) => read(root, line, "bash"))
  const { patterns } = Scan.commandPatterns(line, reading)
  // Without patterns this is true as well, so a line in which no command was found counts as
  // unasked.
  return [...patterns].every((pattern) => evaluate("bash", pattern, rules).action === "allow")
}

const unasked: Array<string> = []
for (const line of shellLines(2, 1000)) if (await runsUnasked(line)) unasked.push(line)

// With an empty list, or a run that notices no new file, the tests below would pass without
// proving anything.
it("the test can tell", async () => {
  expect(unasked.length).toBeGreaterThan(30)
  expect(await linesThatMakeFile("sh", ["touch planted", "ls"], folder())).toEqual(["touch planted"])
})

describe.for(["bash", "dash", "zsh"])("%s", (shell) => {
  it.skipIf(!which(shell))("finds no command in a line that runs unasked", { timeout: 120_000 }, async () => {
    expect(await linesThatMakeFile(shell, unasked, folder({ a: "" }))).toEqual([])
  })
})
