/*
 * Runs replacements on real files and checks both which ones are answered as failed and what is
 * left on disk. The full disk needs a script of its own, whose results are compared here.
 */
import { readdirSync, readFileSync, statSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { temporaryFolder } from "../testing/git-repository.ts"
import { hasSmallDisk, NO_SMALL_DISK, runOnSmallDisk } from "../testing/small-disk.ts"
import { replace } from "./replace-texts.ts"

it("writes over nothing but the expected text", async () => {
  const root = temporaryFolder({ same: "1", other: "mine", gone: "1" }, 0o600)
  // `other` holds "mine" instead of "1", so it is skipped without counting as failed. `gone` has
  // no `to` and is deleted; `back` has no `from`, so it is written only because no file is there.
  const files = { same: { from: "1", to: "2" }, other: { from: "1", to: "2" }, gone: { from: "1" }, back: { to: "2" } }
  const replacements = Object.entries(files).map(([name, texts]) => ({ file: join(root, name), mode: 0o600, ...texts }))
  expect(await replace(root, replacements)).toEqual([])
  const found = readdirSync(root).map((name) => [name, readFileSync(join(root, name), "utf8")])
  expect(Object.fromEntries(found)).toEqual({ same: "2", other: "mine", back: "2" })
  expect(statSync(join(root, "back")).mode & 0o777).toBe(0o600)
})

it.skipIf(!hasSmallDisk)(`replaces nothing when the disk is full (${NO_SMALL_DISK})`, () => {
  expect(runOnSmallDisk(join(import.meta.dirname, "../testing/full-disk-texts.ts"))).toEqual([
    { failed: ["long"], length: 5, isNewThere: true },
    { failed: [], length: 50_000, isNewThere: false },
  ])
})
