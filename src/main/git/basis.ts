// What a commit goes out from: the branch and all that is staged. The agent, a terminal or another program may change
// either after the page has shown it, so whoever acts on it says what was shown.
import { sha256 } from "@zodezidez/core/util/hash"
import type { GitBasis } from "../../bridge/records/git.ts"
import { currentBranch } from "./branches.ts"
import type { Repository } from "./repository.ts"

export const CHECK_AGAIN = "Проверьте их и повторите попытку"

const readBranch = async (repository: Repository) =>
  (await currentBranch(repository)) || repository.line("rev-parse", "--short", "HEAD")

async function readStaged(repository: Repository) {
  const { stdout } = await repository.run(["diff", "--cached", "--raw", "--no-abbrev", "--no-renames", "-z"])
  return sha256(stdout)
}

export async function readBasis(repository: Repository): Promise<GitBasis> {
  const [branch, staged] = await Promise.all([readBranch(repository), readStaged(repository)])
  return { branch, staged }
}

/** Nothing that was shown is nothing to keep to. */
export async function requireBranch(repository: Repository, failure: string, shown: string | undefined) {
  const branch = shown && (await readBranch(repository))
  if (branch !== shown) throw new Error(`${failure}: в проекте теперь ветка «${branch}», а не «${shown}»`)
}

export async function requireBasis(repository: Repository, failure: string, shown: GitBasis | undefined) {
  if (!shown) return
  await requireBranch(repository, failure, shown.branch)
  if ((await readStaged(repository)) === shown.staged) return
  throw new Error(`${failure}: в staged теперь другие изменения. ${CHECK_AGAIN}`)
}
