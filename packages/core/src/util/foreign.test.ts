/*
 * Gives parts of a small tree to other users and asks which paths then count as foreign. Each row
 * holds the new owners by entry, the path to judge and the answer; entries not named stay root's,
 * except the opened folder.
 */
import { chmodSync, lchownSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { temporaryFolder } from "../testing/git-repository.ts"
import { isForeign } from "./foreign.ts"

const [stranger, owner] = [65534, 12345]

// Only root can give files away.
it.runIf(process.getuid?.() === 0).each<[string, Record<string, number>, string, boolean]>([
  ["a stranger's file", { file: stranger }, "file", true],
  ["root's", { file: 0 }, "file", false],
  ["that of the opened folder's owner", { file: owner }, "file", false],
  ["a file in a stranger's folder", { folder: stranger }, "folder/inner/file", true],
  ["a stranger's link to the user's file", { link: stranger }, "link", true],
  ["the user's link to a stranger's file", { file: stranger }, "link", true],
  ["a folder to which everybody can add", {}, "folder", false],
  ["and to which a stranger has", { "folder/inner/file": stranger }, "folder", true],
  ["a stranger's file in the opened folder", { "opened/file": stranger }, "opened/file", false],
])("%s", (_, owners, path, expected) => {
  const root = temporaryFolder({ file: "", "folder/inner/file": "", "opened/file": "" })
  symlinkSync("file", join(root, "link"))
  // Set explicitly, because the umask would limit a mode given at creation. Only a folder open to
  // all has its contents searched.
  chmodSync(join(root, "folder"), 0o777)
  lchownSync(join(root, "opened"), owner, owner)
  // This changes a link itself and not its target, which keeps the two rows about links apart.
  for (const [name, uid] of Object.entries(owners)) lchownSync(join(root, name), uid, uid)
  expect(isForeign(join(root, path), join(root, "opened"))).toBe(expected)
})
