// The Git operations of a project on any machine. Each request looks the root up once and remembers nothing; this file
// says what each answers outside a repository.
import { unavailable } from "../util/unavailable.ts"
import { listGitBranches } from "./branches.ts"
import { applyGitChange, commitGitChanges, fetchGitChanges, pullGitChanges, pushGitChanges } from "./changes.ts"
import type { ProjectGit } from "./contract.ts"
import { commitFile, listGitCommitPage, showCommitFile } from "./history.ts"
import { getGitReviewFilePreview } from "./preview.ts"
import { checkGitRemoteAccess, getGitRemote, removeGitRemote, setGitRemote } from "./remote.ts"
import { findRepository, type GitMachine, NO_REPOSITORY, requireRepository } from "./repository.ts"
import { emptyReview, getGitReviewFileDiff, listGitReview, unchangedFile } from "./review.ts"

/**
 * Reads go through `find` and put an empty value in place of a missing repository. What changes
 * something or contacts origin goes through `required`, which rejects with `NO_REPOSITORY` before
 * the operation begins. As the lookup is awaited inside each method, a folder that becomes a
 * repository later is seen by the next call on the same object.
 */
export function createProjectGit(machine: GitMachine, directory: string): ProjectGit {
  // Without options, a repository that Git refuses to open makes the request reject; `lenient`
  // turns that refusal into undefined as well.
  const find = (options?: { lenient: boolean }) => findRepository(machine, directory, options)
  const required = () => requireRepository(machine, directory)

  return {
    async review() {
      const repository = await find()
      return repository ? listGitReview(repository) : emptyReview()
    },
    async reviewFileDiff(file) {
      const repository = await find()
      return repository ? getGitReviewFileDiff(repository, file) : unchangedFile(file.path)
    },
    async reviewFilePreview(file) {
      const repository = await find()
      return repository ? getGitReviewFilePreview(repository, file) : unavailable(NO_REPOSITORY)
    },
    async commitPage(offset) {
      const repository = await find()
      return repository ? listGitCommitPage(repository, offset) : { commits: [], hasMore: false }
    },
    async commitFileDiff(file) {
      const repository = await find()
      // `commitFile` shapes the answer in both cases: from the raw output as text, or from an
      // empty string when there is no repository.
      return commitFile(file.path, repository ? (await showCommitFile(repository, file)).stdout.toString() : "")
    },
    async branches() {
      const repository = await find({ lenient: true })
      // Undefined passes through `&&`, so callers must tell it from a list of branches.
      return repository && listGitBranches(repository)
    },

    change: async (change) => applyGitChange(await required(), change),
    commit: async (message, shown) => commitGitChanges(await required(), message, shown),
    fetch: async () => fetchGitChanges(await required()),
    pull: async (branch) => pullGitChanges(await required(), branch),
    push: async (branch) => pushGitChanges(await required(), branch),

    async remote() {
      // A repository that Git refuses to open reads here as no repository, while `setRemote` on
      // the same folder rejects with the failure.
      const repository = await find({ lenient: true })
      return repository ? getGitRemote(repository) : { isRepository: false }
    },
    setRemote: async (url) => setGitRemote(await required(), url),
    removeRemote: async () => removeGitRemote(await required()),
    checkRemote: async () => checkGitRemoteAccess(await required()),
  }
}
