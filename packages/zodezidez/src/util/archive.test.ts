import { expect, it } from "vitest"
import { unzipCommand } from "./archive.ts"

it("unpacks with PowerShell under Windows, and with unzip elsewhere", () => {
  const command = unzipCommand("C:\\a.zip", "C:\\b", "win32")
  expect([command[0], command.at(-1)]).toEqual(["powershell.exe", expect.stringContaining("'C:\\a.zip'")])
  expect(unzipCommand("/a.zip", "/b", "linux")).toEqual(["unzip", "-o", "-q", "/a.zip", "-d", "/b"])
})
