/*
 * Renders the description for several pairs of shell and platform and checks that each speaks of
 * its own command kind, chaining syntax and path style.
 */
import { expect, it } from "vitest"
import { render } from "./prompt.ts"

const limits = { maxLines: 500, maxBytes: 10_000, timeout: 300_000 }

it.each<readonly [string, string, ReadonlyArray<string>, ReadonlyArray<string>]>([
  ["zsh", "darwin", ["a bash command", "system is darwin and the shell is zsh", '"&&" in one call'], ["PowerShell"]],
  ["pwsh", "linux", ["PowerShell (7+) command", '"&&" in one call', '"/work/shop" && npm test'], ["C:"]],
  ["pwsh", "win32", ['"C:\\work\\shop" && npm test'], ["/work/shop"]],
  ["powershell", "win32", ["PowerShell (5.1) command", "; if ($?) { npm test }"], ['"&&" in one call']],
  ["cmd", "win32", ["a cmd.exe command", "cd /d"], ["Set-Location"]],
])("speaks of %s on %s", (shell, platform, included, excluded) => {
  const { description } = render({ shell, platform, ...limits })
  // The numbers are printed as they are, so `10_000` has to show up as "10000 bytes", whatever the
  // shell.
  for (const text of [...included, "500 lines", "10000 bytes", "300000ms"]) expect(description).toContain(text)
  for (const text of excluded) expect(description).not.toContain(text)
})
