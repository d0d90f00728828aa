/*
 * Checks the command line built for unpacking a ZIP archive, without running it.
 */
import { expect, it } from "vitest"
import { expandArchive } from "./archive.ts"

it("unpacks with the PowerShell that is there, whatever the paths hold", () => {
  // Knows only `pwsh.exe`, so the search for `powershell.exe` has to fall through to it.
  const find = (name: string) => (name === "pwsh.exe" ? "C:\\pwsh.exe" : undefined)
  const [program, ...options] = expandArchive("C:\\it's\\[a].zip", "C:\\it's", find)
  expect([program, ...options.slice(0, 3)]).toEqual(["C:\\pwsh.exe", "-NoProfile", "-NonInteractive", "-Command"])
  expect(options[3]).toContain("Expand-Archive -LiteralPath 'C:\\it''s\\[a].zip' -DestinationPath 'C:\\it''s' -Force")
})
