// The worktrees of a repository on this machine, as Git lists them.
import { resolve } from "node:path"
import type { GitWorktree } from "../../bridge/records/git.ts"
import { canonicalDirectory } from "../util/canonical-directory.ts"
import { localMachine } from "./local-git.ts"
import { findRepository, STATUS_FAILURE } from "./repository.ts"

export type Worktree = Omit<GitWorktree, "workspace">

/**
 * The last non-empty part wins, so "/srv/app/" gives "app" in spite of its closing slash. A root
 * such as "/" has no such part and gets the fallback text.
 */
const worktreeName = (directory: string) => directory.split(/[\\/]/).findLast(Boolean) ?? "Рабочая папка"

const parseGitWorktrees = (porcelain: string): Worktree[] =>
  porcelain.split(/\r?\n\r?\n/).flatMap((record) => {
    const lines = record.split(/\r?\n/)
    // A bare `locked` line gives an empty string and a missing one gives undefined, which is why
    // the flags below compare with undefined instead of testing for truth.
    const field = (name: string) => lines.find((line) => line.startsWith(name))?.slice(name.length)
    const directory = field("worktree ")
    // A bare entry has no working folder to open. The empty text after the last record has no
    // directory either, and drops out here too.
    if (!directory || lines.includes("bare")) return []
    const branch = field("branch ")?.replace(/^refs\/heads\//, "")
    return {
      directory,
      name: worktreeName(directory),
      ...(branch && { branch }),
      ...(field("locked") !== undefined && { locked: true as const }),
      ...(field("prunable") !== undefined && { prunable: true as const }),
    }
  })

/** Only the primary worktree has the repository's common folder as its own. */
async function isPrimary({ directory }: Worktree) {
  const { exitCode, stdout } = await localMachine.run(directory, ["rev-parse", "--git-dir", "--git-common-dir"])
  if (exitCode !== 0) return false
  const folders = stdout.toString().trim().split(/\r?\n/)
  // Git may answer with relative paths such as ".git", so both are resolved against the worktree
  // and made canonical before they are compared.
  const [own, common] = await Promise.all(folders.map((folder) => canonicalDirectory(resolve(directory, folder))))
  return own === common
}

/** `projectWorktree`, the folder by which the agent server knows the project, stands for the primary one. */
export async function listGitWorktrees(directory: string, projectWorktree?: string) {
  const repository = await findRepository(localMachine, directory, { lenient: true })
  if (!repository) return undefined
  const listed = parseGitWorktrees(await repository.require(STATUS_FAILURE, ["worktree", "list", "--porcelain"]))
  const all = await Promise.all(
    listed.map(async (it) => ({ ...it, directory: await canonicalDirectory(it.directory) })),
  )
  // When no worktree is primary, `indexOf` gives -1 and the lookup undefined, so the caller gets
  // undefined instead of a list without its main entry.
  const primary = all[(await Promise.all(all.map(isPrimary))).indexOf(true)]
  if (!primary) return undefined

  const known = projectWorktree && (await canonicalDirectory(projectWorktree))
  // The primary one may be answered under another path, yet the filter below still leaves it out,
  // because it compares with the object from `all` and not with this copy.
  return {
    primary: known ? { ...primary, directory: known, name: worktreeName(known) } : primary,
    worktrees: all.filter((worktree) => worktree !== primary),
    currentDirectory: await canonicalDirectory(repository.root),
  }
}
