/*
 * Builds two search folders and puts programs called `tool` into them and into the server's own
 * folder. The steps build on each other: the same lookup is repeated as files become executable.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { delimiter, join } from "node:path"
import { expect, it } from "vitest"
import { Path } from "../global.ts"
import { which } from "./which.ts"

it("takes the first executable on the search path, the server's own programs last", () => {
  const [first, second] = [mkdtempSync(join(tmpdir(), "a-")), mkdtempSync(join(tmpdir(), "b-"))]
  const PATH = [first, second].join(delimiter)
  const install = (folder: string) => {
    writeFileSync(join(folder, "tool"), "#!/bin/sh\n")
    chmodSync(join(folder, "tool"), 0o755)
    return join(folder, "tool")
  }
  // Neither a directory nor a plain file of that name is a program.
  mkdirSync(join(first, "tool"))
  // Written without the executable bit, so it is passed over until `chmodSync` sets it below.
  writeFileSync(join(second, "tool"), "")
  expect(which("tool", { PATH })).toBeUndefined()
  const own = install(Path.bin)
  expect(which("tool", { PATH })).toBe(own)
  expect(which("tool", { PATH: "" })).toBe(own)
  // Without an environment the inherited search path counts, so this needs a machine that has no
  // `tool` there.
  expect(which("tool")).toBe(own)
  chmodSync(join(second, "tool"), 0o755)
  expect(which("tool", { PATH })).toBe(join(second, "tool"))
  rmSync(own)
})
