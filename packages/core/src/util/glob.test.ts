/*
 * Links two folders to each other and to their root, then scans through the links to see that the
 * search ends.
 */
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join, relative } from "node:path"
import { expect, it } from "vitest"
import { scan } from "./glob.ts"

it("follows links, but not in circles", async () => {
  const root = mkdtempSync(join(tmpdir(), "glob-"))
  for (const name of ["a", "b"]) {
    mkdirSync(join(root, name))
    writeFileSync(join(root, name, "x.md"), "")
  }
  symlinkSync("../b", join(root, "a", "to-b"))
  symlinkSync("../a", join(root, "b", "to-a"))
  symlinkSync("..", join(root, "b", "up"))
  const found = await scan("**/*.md", { cwd: root, absolute: true, symlink: true })
  // Each folder is entered once through the other. Inside a/to-b, the link to-a leads back to a
  // and is not followed.
  expect(found.map((path) => relative(root, path)).sort()).toEqual(["a/to-b/x.md", "a/x.md", "b/to-a/x.md", "b/x.md"])
})
