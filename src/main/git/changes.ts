// What the user does to a repository: stage, unstage, discard, commit, fetch, pull and push.
import { items, toInput } from "@zodezidez/core/git/invocation"
import type { GitBasis, GitChange } from "../../bridge/records/git.ts"
import { requireBasis, requireBranch } from "./basis.ts"
import { currentBranch, pushRemote, upstreamBranch } from "./branches.ts"
import { CHANGE_FAILURE, discardGitChange } from "./discard.ts"
import type { Repository } from "./repository.ts"
import { type GitStatusEntry, isInConflict, pathsOf, readTrackedStatus } from "./status.ts"

const COMMIT_FAILURE = "Не удалось создать Git-коммит"
const PULL_FAILURE = "Не удалось получить изменения из удалённого Git-репозитория"
const PUSH_FAILURE = "Не удалось отправить Git-коммиты"
const LONG = { isLong: true }

const MARKER = /^(.*):\d+: leftover conflict marker$/m

/** Staging ends a conflict. In a list of files nobody has looked at each. */
async function refuseConflictMarkers(repository: Repository, inConflict: readonly GitStatusEntry[]) {
  if (inConflict.length === 0) return
  const { stdout } = await repository.run(["diff", "--check", "--", ...inConflict.map(({ path }) => path)])
  const file = MARKER.exec(stdout.toString())?.[1]
  if (file) throw new Error(`${CHANGE_FAILURE}: в файле «${file}» остались метки конфликта`)
}

/** A name that is no UTF-8 text reaches the page with this in place of its bytes. */
const UNREADABLE = "\ufffd"

/** Git wants the very bytes of a name, so one that the page can't tell is looked up. */
async function toPathspecs(repository: Repository, paths: readonly string[]) {
  const listed = await repository.run(["status", "--porcelain=v1", "-z", "--no-renames", "--untracked-files=all"])
  const names = Map.groupBy(
    items(listed.stdout, "latin1").map((entry) => entry.slice(3)),
    (name) => Buffer.from(name, "latin1").toString(),
  )
  return toInput(
    paths.flatMap((path) => names.get(path) ?? Buffer.from(path).toString("latin1")),
    "latin1",
  )
}

export async function applyGitChange(repository: Repository, change: GitChange) {
  if (change.action === "discard") return discardGitChange(repository, change)
  const { action, path } = change
  const paths = new Set([path].flat())
  // Without a path `reset` would unstage everything.
  if (paths.size === 0) return

  const section = action === "stage" ? "changes" : "staged"
  const entries = (await readTrackedStatus(repository)).filter((entry) => paths.has(entry.path))
  const isList = typeof path !== "string"
  if (isList && action === "stage") await refuseConflictMarkers(repository, entries.filter(isInConflict))
  // Half of a rename would be committed as a deletion, or as a copy.
  const touched = [...paths.union(new Set(entries.flatMap((entry) => pathsOf(entry, section))))]

  // Not `restore --staged`, which fails before the first commit.
  const command = action === "stage" ? ["add"] : ["reset", "-q"]
  const isReadable = !touched.some((name) => name.includes(UNREADABLE))
  if (isList || !isReadable) {
    const args = [...command, "--pathspec-from-file=-", "--pathspec-file-nul"]
    const input = isReadable ? toInput(touched) : await toPathspecs(repository, touched)
    await repository.require(CHANGE_FAILURE, args, { input })
  } else await repository.require(CHANGE_FAILURE, [...command, "--", ...touched])
}

export async function commitGitChanges(repository: Repository, message: string, shown?: GitBasis) {
  await requireBasis(repository, COMMIT_FAILURE, shown)
  await repository.require(COMMIT_FAILURE, ["commit", "-m", message], LONG)
}

export async function fetchGitChanges(repository: Repository) {
  await repository.require(
    "Не удалось получить изменения из удалённых Git-репозиториев",
    ["fetch", "--all", "--prune"],
    LONG,
  )
}

export async function pullGitChanges(repository: Repository, shownBranch?: string) {
  await requireBranch(repository, PULL_FAILURE, shownBranch)
  await repository.require(PULL_FAILURE, ["pull", "--ff-only"], LONG)
}

async function firstPushArguments(repository: Repository) {
  const branch = await currentBranch(repository)
  if (!branch) throw new Error("Нельзя отправить detached HEAD. Переключитесь на ветку и повторите попытку")
  const remote = await pushRemote(repository, branch)
  if (!remote) throw new Error("Настройте удалённый Git-репозиторий, чтобы отправить Git-коммиты")
  // In full: a bare name may also be a tag's, and one that begins with "+" would force the push.
  return ["--set-upstream", "--", remote.name, `refs/heads/${branch}`]
}

export async function pushGitChanges(repository: Repository, shownBranch?: string) {
  await requireBranch(repository, PUSH_FAILURE, shownBranch)
  const args = (await upstreamBranch(repository)) ? [] : await firstPushArguments(repository)
  await repository.require(PUSH_FAILURE, ["push", ...args], LONG)
}
