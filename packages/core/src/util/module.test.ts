/*
 * Builds `node_modules` folders on disk and checks which copy of a package a look-up from a
 * project finds as they come, go and change owner.
 */
import { lchownSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, it, vi } from "vitest"
import { temporaryFolder } from "../testing/git-repository.ts"
import { resolve } from "./module.ts"

it("finds what is installed right now, in the directory or above it", () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "module-")))
  const library = join(root, "node_modules", "a", "lib")
  const find = () => resolve("a/lib/b.js", join(root, "project"))
  expect(find()).toBeUndefined()
  mkdirSync(library, { recursive: true })
  writeFileSync(join(library, "b.js"), "")
  expect(find()).toBe(join(library, "b.js"))
  // The file was found a moment ago; an answer remembered by the runtime would still name it.
  rmSync(library, { recursive: true })
  expect(find()).toBeUndefined()
})

// Giving files to another user takes root's rights, so the test is skipped for everyone else.
it.runIf(process.getuid?.() === 0)("passes over the packages that another user has put above the directory", () => {
  const file = "node_modules/a/b.js"
  const root = temporaryFolder({ [file]: "", [`one/${file}`]: "", [`one/two/${file}`]: "", "one/two/three/x": "" })
  const skipped = vi.fn()
  const find = () => resolve("a/b.js", join(root, "one/two/three"), skipped)
  expect(find()).toBe(join(root, "one/two", file))
  lchownSync(join(root, "one/two/node_modules/a"), 65534, 65534)
  rmSync(join(root, "one/node_modules/a"), { recursive: true })
  // The link itself goes to the other user while the package it leads to does not, so the owner of
  // the link must decide.
  symlinkSync(join(root, "node_modules/a"), join(root, "one/node_modules/a"))
  lchownSync(join(root, "one/node_modules/a"), 65534, 65534)
  expect(find()).toBe(join(root, file))
  expect(skipped.mock.calls.flat()).toEqual([join(root, "one/two/node_modules/a"), join(root, "one/node_modules/a")])
})
