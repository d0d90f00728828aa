// Discarding one file's change in the working tree. Git would also remove what has taken the file's place, so a row is
// restored only where nothing else is lost, and refused otherwise.

import type { GitChange, GitShownLines } from "../../bridge/records/git.ts"
import { CHECK_AGAIN } from "./basis.ts"
import type { Repository } from "./repository.ts"
import { getGitReviewFileDiff } from "./review.ts"
import type { GitResult } from "./runner.ts"
import {
  type GitStatusEntry,
  gitPreviewAvailable,
  gitReviewNumstats,
  isInConflict,
  isUntracked,
  readStatus,
} from "./status.ts"

export const CHANGE_FAILURE = "Не удалось изменить Git-файл"

const refuse = (reason: string): never => {
  throw new Error(`${CHANGE_FAILURE}: ${reason}`)
}

const restore = (repository: Repository, path: string) => repository.run(["restore", "--worktree", "--", path])

/** Unlike "restore", "checkout-index" writes a file only where nothing lies. */
async function restoreMissing(repository: Repository, path: string) {
  const result = await repository.run(["checkout-index", "-u", "--", path])
  const complaint = result.stderr.toString()
  if (!complaint.includes("exists")) return result
  // What remains of a folder whose files were discarded one by one.
  const isEmptyFolder =
    complaint.includes("already exists") && (await repository.machine.holdsNoFile(repository.root, path))
  if (isEmptyFolder) return restore(repository, path)
  return refuse("на месте файла лежит другой файл или папка. Перенесите их и повторите попытку")
}

type Discard = (repository: Repository, path: string) => Promise<GitResult>

/** By the letter of the change. */
const DISCARDS: Readonly<Record<string, Discard>> = {
  "?": (repository, path) => repository.run(["clean", "-f", "--", path]),
  D: restoreMissing,
  M: restore,
  T: restore,
}

const findRow = async (repository: Repository, path: string) =>
  (await readStatus(repository, path)).find((entry) => entry.path === path && gitPreviewAvailable(entry, "changes"))

/** An untracked one, a submodule or what has taken its place, or one in a file's place. */
const isNestedRepository = async (repository: Repository, path: string) =>
  path.endsWith("/") || /^:(\d+ )?160000 /.test(await repository.line("diff-files", "--", path))

async function isAsShown(repository: Repository, path: string, { patch, additions, deletions }: GitShownLines) {
  if (patch) return (await getGitReviewFileDiff(repository, { path, section: "changes" })).patch === patch
  const counts = (await gitReviewNumstats(repository, "changes")).get(path)
  return additions === (counts?.additions ?? 0) && deletions === (counts?.deletions ?? 0)
}

/** Git names a file that was only announced, and is gone again, like a deleted one. It would come back empty. */
const isMerelyAnnounced = async (repository: Repository, { index, worktree, path }: GitStatusEntry) =>
  index === " " && worktree === "D" && !(await repository.line("ls-tree", "--name-only", "HEAD", "--", path))

export async function discardGitChange(
  repository: Repository,
  { path, untracked = false, shown }: Extract<GitChange, { action: "discard" }>,
) {
  const row = await findRow(repository, path)
  if (!row || isUntracked(row) !== untracked) return refuse("изменение больше не доступно")
  if (await isNestedRepository(repository, path)) return refuse("вложенный репозиторий нужно изменить вручную")
  const discard = isInConflict(row) ? undefined : DISCARDS[row.worktree]
  if (!discard || (await isMerelyAnnounced(repository, row)))
    return refuse("в Git нет готовой версии файла, к которой можно вернуться")

  if (shown && !(await isAsShown(repository, path, shown))) {
    return refuse(`в нём теперь другие изменения. ${CHECK_AGAIN}`)
  }
  const result = await discard(repository, path)
  if (result.exitCode !== 0) throw new Error(repository.machine.failureMessage(CHANGE_FAILURE, result))
  // Some changes come back at once, such as line ends that the repository's own settings rewrite.
  if (await findRow(repository, path)) refuse("Git оставил изменения на месте")
}
