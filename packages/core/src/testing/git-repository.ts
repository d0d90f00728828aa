// A real Git repository in a temporary folder, driven directly so that tests don't depend on what they test.
import { execFileSync } from "node:child_process"
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { AbsolutePath } from "@zodezidez/schema/base"

export type Files = Readonly<Record<string, string | Uint8Array>>

export const temporaryFolder = () => AbsolutePath.make(realpathSync(mkdtempSync(join(tmpdir(), "git-"))))

export const writeFiles = (directory: string, files: Files) => {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(directory, name)), { recursive: true })
    writeFileSync(join(directory, name), content)
  }
}

/** A worktree and the means to work in it. */
export const at = (path: AbsolutePath) => ({
  path,
  git: (...args: ReadonlyArray<string>) => execFileSync("git", args, { cwd: path, stdio: "pipe" }).toString().trim(),
  write: (files: Files) => writeFiles(path, files),
  read: (name: string) => readFileSync(join(path, name)),
  text: (name: string) => readFileSync(join(path, name), "utf8"),
})

/** A new repository with the files in its first commit, or without a commit when there are none. */
export const repository = (files: Files = {}) => {
  const result = at(temporaryFolder())
  result.git("init", "--quiet")
  result.write(files)
  if (Object.keys(files).length > 0) {
    result.git("add", "--all")
    result.git("commit", "--quiet", "--message", "first")
  }
  return result
}
