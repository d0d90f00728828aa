import { mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, it } from "vitest"
import * as NpmConfig from "./npm-config.ts"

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
  const before = { ...process.env }
  expect(await NpmConfig.load(directory)).toMatchObject({ omit: ["dev"] })
  expect({ ...process.env }).toEqual(before)
})
