import { expect, it } from "vitest"
import { unzipCommand } from "./archive.ts"

it("unpacks with PowerShell under Windows, whatever the paths hold", () => {
  const command = unzipCommand("C:\\it's\\[a].zip", "C:\\it's", "win32")
  expect(command.slice(0, 4)).toEqual(["powershell", "-NoProfile", "-NonInteractive", "-Command"])
  expect(command[4]).toContain("Expand-Archive -LiteralPath 'C:\\it''s\\[a].zip' -DestinationPath 'C:\\it''s' -Force")
  expect(unzipCommand("/a.zip", "/b", "linux")).toEqual(["unzip", "-o", "-q", "/a.zip", "-d", "/b"])
})
