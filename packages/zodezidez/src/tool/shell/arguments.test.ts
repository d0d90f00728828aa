/*
 * Checks which paths are found in a command line and what they mean in PowerShell, cmd.exe and Git
 * Bash on Windows. Each command is parsed, its path arguments are picked and each is resolved
 * against fixed surroundings, so no real files matter.
 */
import { describe, expect, it } from "vitest"
import { pathArguments, pathOf, type Surroundings } from "./arguments.ts"
import { read } from "./commands.ts"
import * as Grammar from "./grammar.ts"

/**
 * "Temp" differs in case from the $env:TEMP used below, as Windows ignores case in variable names.
 */
const surroundings: Surroundings = {
  kind: "pwsh",
  shell: "C:\\pwsh\\pwsh.exe",
  directory: "C:\\work",
  home: "C:\\Users\\sam",
  environment: { Temp: "C:\\Temp" },
  platform: "win32",
}

/**
 * An empty list means that the command names no paths, an undefined entry that a path can't be
 * known. Commands for cmd.exe are parsed with the bash grammar.
 */
const paths = async (command: string, at: Surroundings) => {
  const language = at.kind === "pwsh" ? "powershell" : "bash"
  const reading = await Grammar.parse(command, language, (root) => read(root, command, at.kind))
  return reading!.commands.flatMap((each) => pathArguments(each, at.kind)).map(({ text }) => pathOf(text, at))
}

describe("paths of a command", () => {
  it.each<readonly [string, ReadonlyArray<string | undefined>]>([
    ["Remove-Item -Recurse -Force C:\\Old", ["C:\\Old"]],
    ["Copy-Item -Path a -Destination 'b c'", ["a", "b c"]],
    ["Get-Content Env:PATH", [undefined]],
    ["Remove-Item Registry::HKEY_CURRENT_USER\\Software\\Demo", [undefined]],
    ["Get-Content FileSystem::C:\\x.txt", ["C:\\x.txt"]],
    ['rm "$env:TEMP\\x"', ["C:\\Temp\\x"]],
    [`rm "\${ENV:missing}x"`, ["x"]],
    ['rm "$HOME\\x" "$PSHome\\y" "$other\\z"', ["C:\\Users\\sam\\x", "C:\\pwsh\\y", undefined]],
    ["rm ~\\x", ["C:\\Users\\sam\\x"]],
    ["Write-Output C:\\x", []],
  ])("in PowerShell: %s", async (command, expected) => {
    expect(await paths(command, surroundings)).toEqual(expected)
  })

  it("in cmd.exe", async () => {
    // /q counts as an option only in cmd.exe.
    expect(await paths("DEL /q C:\\temp\\x.txt", { ...surroundings, kind: "cmd" })).toEqual(["C:\\temp\\x.txt"])
  })

  it("in Git Bash, where a backslash separates folders", async () => {
    expect(await paths('rm "C:\\temp\\x"', { ...surroundings, kind: "bash" })).toEqual(["C:\\temp\\x"])
  })
})
