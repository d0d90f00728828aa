// The branches of a repository, and what the current one tracks. A name that Git does not have is the empty text.
import type { GitBranchState } from "../../bridge/records/git.ts"
import { type Repository, STATUS_FAILURE } from "./repository.ts"
import { readStatus } from "./status.ts"

export const currentBranch = (repository: Repository) => repository.line("branch", "--show-current")

export const upstreamBranch = (repository: Repository) =>
  repository.line("rev-parse", "--abbrev-ref", "--symbolic-full-name", "@{upstream}")

export const gitTrackingRemote = async (repository: Repository, branch: string) =>
  branch && repository.line("config", "--get", `branch.${branch}.remote`)

export const gitRemoteURL = (repository: Repository, remote: string) =>
  repository.line("remote", "get-url", "--", remote)

/** The remote that the branch tracks, else "origin"; nothing when neither has an address. */
export async function pushRemote(repository: Repository, branch: string) {
  for (const name of [await gitTrackingRemote(repository, branch), "origin"]) {
    const url = name && (await gitRemoteURL(repository, name))
    if (url) return { name, url }
  }
  return undefined
}

/** Nothing before the first commit. */
export async function listGitBranches(repository: Repository): Promise<GitBranchState | undefined> {
  const [names, shown, changes] = await Promise.all([
    // Not the short name: that is "heads/x" when there is a tag "x".
    repository.require(STATUS_FAILURE, ["for-each-ref", "--format=%(refname:lstrip=2)", "refs/heads"]),
    repository.require(STATUS_FAILURE, ["branch", "--show-current"]),
    readStatus(repository),
  ])
  const branches = names.split(/\r?\n/).filter(Boolean)
  const detached = !branches.includes(shown.trim())
  const current = detached ? await repository.line("rev-parse", "--short", "HEAD") : shown.trim()
  if (!current) return undefined
  return { branches, current, dirty: changes.length > 0, dirtyCount: changes.length, ...(detached && { detached }) }
}
