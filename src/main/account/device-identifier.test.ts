/*
 * Checks the host fingerprint from both of its sources, the machine's identifier and the one kept
 * in a file, and how tool output is read per platform. The readers are passed in, so no system
 * tool is run; the file lives in a temporary folder.
 */
import { createHash } from "node:crypto"
import { readFileSync, statSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, it, vi } from "vitest"
import { createHostFingerprint, getInstallationIdentifier, readMachineIdentifier } from "./device-identifier.ts"

const sha256 = (text: string) => createHash("sha256").update(text).digest("hex")

it("is a digest of the machine's identifier, read once", async () => {
  // The expected digest is of "abc", so "ABC\n" must be trimmed and lowercased first. The two
  // calls overlap and still share one read.
  const read = vi.fn(async () => "ABC\n")
  const fingerprint = createHostFingerprint(read, async () => "unused")
  expect(await Promise.all([fingerprint(), fingerprint()])).toEqual(Array(2).fill(sha256("velto-host-v1:abc")))
  expect(read).toHaveBeenCalledOnce()
})

it("takes an empty machine identifier for none, and then stays the same from start to start", async () => {
  // The stored text is no UUID, so the first start replaces it and the second must find the
  // replacement.
  const folder = temporaryFolder({ "installation-id": "damaged" }, 0o600)
  const start = () =>
    createHostFingerprint(
      async () => "",
      () => getInstallationIdentifier(folder),
    )()
  const first = await start()
  const file = join(folder, "installation-id")
  expect([first, await start()]).toEqual(Array(2).fill(sha256(`velto-installation-v1:${readFileSync(file)}`)))
  expect(readFileSync(file, "utf8")).toHaveLength(36)
  // The mask drops the file type bits and leaves the permissions.
  expect(statSync(file).mode & 0o777).toBe(0o600)
})

it.each([
  ["win32", "\r\nHKEY_LOCAL_MACHINE\\SOFTWARE\r\n    MachineGuid    REG_SZ    ab-12\r\n", "ab-12"],
  ["darwin", '  "IOPlatformSerialNumber" = "X"\n  "IOPlatformUUID" = "AB-12"\n', "AB-12"],
  ["darwin", "", undefined],
  ["aix", "ab-12", undefined],
] as const)("reads the tool's output on %s", async (platform, output, identifier) => {
  expect(await readMachineIdentifier(platform, async () => output)).toBe(identifier)
})
