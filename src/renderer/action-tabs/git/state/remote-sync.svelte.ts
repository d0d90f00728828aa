// Fetch, pull and push, one at a time.
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import type { Review } from "./review.svelte.ts"

/**
 * The method names are keys of the desktop API, which lets one function run all three operations.
 */
const OPERATIONS = {
  fetch: {
    method: "fetchGitChanges",
    done: "Изменения получены",
    failed: "Не удалось получить изменения из удалённых Git-репозиториев",
  },
  pull: {
    method: "pullGitChanges",
    done: "Ветка обновлена",
    failed: "Не удалось получить изменения из удалённого Git-репозитория",
  },
  push: { method: "pushGitChanges", done: "Коммиты отправлены", failed: "Не удалось отправить Git-коммиты" },
} as const

export type SyncKind = keyof typeof OPERATIONS

export class RemoteSync {
  syncing = $state<SyncKind>()
  readonly #review: Review
  readonly #isDisabled: () => boolean

  constructor(review: Review, isDisabled: () => boolean) {
    this.#review = review
    this.#isDisabled = isDisabled
  }

  /**
   * An empty address also stands for a remote that is not known yet, so nothing can run before the
   * host has answered.
   */
  get canSync() {
    return this.#review.remoteURL !== "" && !this.#isDisabled() && !this.syncing
  }

  get canPush() {
    return this.canSync && this.#review.hasUnpushedCommits
  }

  /**
   * The check is repeated here, so a call while another operation runs does nothing.
   */
  async run(kind: SyncKind) {
    if (!(kind === "push" ? this.canPush : this.canSync)) return
    const { method, done, failed } = OPERATIONS[kind]
    // Both are taken before the request, which names the branch that was on show at the start.
    const { project, answer } = this.#review
    this.syncing = kind
    try {
      await desktopApi[method]({ workspace: project.workspace, branch: answer?.basis?.branch })
      toasts.success(done)
    } catch (error) {
      toasts.error(errorMessage(error, failed))
    }
    // The look follows a failure too, and the next operation has to wait until it has ended.
    await project.lookAgain()
    this.syncing = undefined
  }
}
