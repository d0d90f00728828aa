// A real Git repository in a temporary folder, driven directly so that tests don't depend on what they test.
import { execFileSync } from "node:child_process"
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, utimesSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { AbsolutePath } from "@zodezidez/schema/base"

export type Files = Readonly<Record<string, string | Uint8Array>>

export const writeFiles = (directory: string, files: Files, mode?: number) => {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(directory, name)), { recursive: true })
    writeFileSync(join(directory, name), content, { mode })
  }
}

/** A new folder with these files, by their paths. */
export const temporaryFolder = (files: Files = {}, mode?: number) => {
  const folder = AbsolutePath.make(realpathSync(mkdtempSync(join(tmpdir(), "folder-"))))
  writeFiles(folder, files, mode)
  return folder
}

/** A worktree and the means to work in it. */
export const at = (path: AbsolutePath) => ({
  path,
  git: (...args: ReadonlyArray<string>) => execFileSync("git", args, { cwd: path, stdio: "pipe" }).toString().trim(),
  write: (files: Files) => writeFiles(path, files),
  read: (name: string) => readFileSync(join(path, name)),
  text: (name: string) => readFileSync(join(path, name), "utf8"),
})

/**
 * Changes a tracked file in the second in which the index is written, which was long ago. To Git's first look the file is
 * the same when its length is.
 */
export const writeAtOnce = ({ path, git, write }: ReturnType<typeof at>, name: string, text: string) => {
  const second = new Date(1_700_000_000_000)
  const age = (file: string) => utimesSync(join(path, file), second, second)
  git("config", "core.trustctime", "false")
  age(name)
  git("update-index", "--refresh")
  age(".git/index")
  write({ [name]: text })
  age(name)
}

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
