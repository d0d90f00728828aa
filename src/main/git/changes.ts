// What the user does to a repository: stage, unstage, discard, commit, fetch, pull and push.
import { toInput } from "@zodezidez/core/git/invocation"
import type { GitChange } from "../../bridge/records/git.ts"
import { currentBranch, pushRemote, upstreamBranch } from "./branches.ts"
import type { Repository } from "./repository.ts"
import { readStatus } from "./status.ts"

const CHANGE_FAILURE = "Не удалось изменить Git-файл"
const PUSH_FAILURE = "Не удалось отправить Git-коммиты"

export async function applyGitChange(repository: Repository, change: GitChange) {
  if (change.action === "discard") return discard(repository, change.path, change.untracked === true)
  // Not `restore --staged`, which fails before the first commit.
  const command = change.action === "stage" ? ["add"] : ["reset", "-q"]
  const { path } = change
  if (typeof path === "string") await repository.require(CHANGE_FAILURE, [...command, "--", path])
  // Without a path `reset` would unstage everything.
  else if (path.length > 0) {
    const args = [...command, "--pathspec-from-file=-", "--pathspec-file-nul"]
    await repository.require(CHANGE_FAILURE, args, { input: toInput(path) })
  }
}

async function discard(repository: Repository, path: string, untracked: boolean) {
  await repository.require(CHANGE_FAILURE, [...(untracked ? ["clean", "-f"] : ["restore", "--worktree"]), "--", path])
  // Git passes over a nested repository and a changed submodule, and reports success all the same.
  const left = (await readStatus(repository, path)).find((entry) => entry.path === path && /[?M]/.test(entry.worktree))
  if (!left) return
  const reason = path.endsWith("/") ? "вложенный репозиторий нужно удалить вручную" : "Git оставил изменения на месте"
  throw new Error(`${CHANGE_FAILURE}: ${reason}`)
}

export async function commitGitChanges(repository: Repository, message: string) {
  await repository.require("Не удалось создать Git-коммит", ["commit", "-m", message])
}

export async function fetchGitChanges(repository: Repository) {
  await repository.require("Не удалось получить изменения из удалённых Git-репозиториев", ["fetch", "--all", "--prune"])
}

export async function pullGitChanges(repository: Repository) {
  await repository.require("Не удалось получить изменения из удалённого Git-репозитория", ["pull", "--ff-only"])
}

async function firstPushArguments(repository: Repository) {
  const branch = await currentBranch(repository)
  if (!branch) throw new Error("Нельзя отправить detached HEAD. Переключитесь на ветку и повторите попытку")
  const remote = await pushRemote(repository, branch)
  if (!remote) throw new Error("Настройте удалённый Git-репозиторий, чтобы отправить Git-коммиты")
  // In full: a bare name may also be a tag's, and one that begins with "+" would force the push.
  return ["--set-upstream", "--", remote.name, `refs/heads/${branch}`]
}

export async function pushGitChanges(repository: Repository) {
  const args = (await upstreamBranch(repository)) ? [] : await firstPushArguments(repository)
  await repository.require(PUSH_FAILURE, ["push", ...args])
}
