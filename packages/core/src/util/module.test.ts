import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, it } from "vitest"
import { resolve } from "./module.ts"

it("finds what is installed right now, in the directory or above it", () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "module-")))
  const library = join(root, "node_modules", "a", "lib")
  const find = () => resolve("a/lib/b.js", join(root, "project"))
  expect(find()).toBeUndefined()
  mkdirSync(library, { recursive: true })
  writeFileSync(join(library, "b.js"), "")
  expect(find()).toBe(join(library, "b.js"))
  rmSync(library, { recursive: true })
  expect(find()).toBeUndefined()
})
