/*
 * Checks npm's settings as read from real `.npmrc` files in temporary folders: the registry, the
 * untouched environment, and whose settings count above the directory.
 */
import { chownSync, mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, it, vi } from "vitest"
import * as NpmConfig from "./npm-config.ts"
import { temporaryFolder } from "./testing/git-repository.ts"

it.each([
  { settings: "", registry: "https://registry.npmjs.org" },
  { settings: "registry=http://localhost:1/npm/", registry: "http://localhost:1/npm" },
  { settings: "registry=http://localhost:1//", registry: "http://localhost:1/" },
])("reads the registry of a directory whose settings are $settings", async ({ settings, registry }) => {
  const directory = mkdtempSync(join(tmpdir(), "project-"))
  writeFileSync(join(directory, ".npmrc"), settings)
  expect(await NpmConfig.registry(directory)).toBe(registry)
})

it("leaves the environment as it is, whatever npm does with the settings", async () => {
  const directory = mkdtempSync(join(tmpdir(), "project-"))
  writeFileSync(join(directory, ".npmrc"), "omit=dev")
  // A copy, since `process.env` itself would change along with what is being tested.
  const before = { ...process.env }
  expect(await NpmConfig.load(directory)).toMatchObject({ omit: ["dev"] })
  expect({ ...process.env }).toEqual(before)
})

// Only root may give a file to another user, so the cases are skipped for others and where
// `getuid` doesn't exist.
it.runIf(process.getuid?.() === 0).each([
  ["root's", 0, "http://localhost:1/"],
  ["but not a stranger's", 65534, "https://registry.npmjs.org/"],
])("also reads the settings above the directory, %s", async (_, owner, registry) => {
  // The `package.json` makes npm take the outer folder as the project of "inner", and so read its
  // `.npmrc`.
  const outer = temporaryFolder({ ".npmrc": "registry=http://localhost:1/", "package.json": "{}", "inner/a": "" })
  const settings = join(outer, ".npmrc")
  chownSync(settings, owner, owner)
  const skipped = vi.fn()
  expect(await NpmConfig.load(join(outer, "inner"), { skipped })).toMatchObject({ registry })
  expect(skipped.mock.calls).toEqual(owner === 0 ? [] : [[settings]])
})
