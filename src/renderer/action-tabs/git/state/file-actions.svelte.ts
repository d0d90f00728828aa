// Staging, unstaging and discarding the files of a review.
import type { GitChange } from "../../../../bridge/records/git.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import type { ListedFile } from "./listed-file.ts"
import type { Review } from "./review.svelte.ts"

export class FileActions {
  busy = $state(false)
  pendingDiscard = $state.raw<ListedFile>()
  readonly #review: Review
  readonly #isDisabled: () => boolean

  constructor(review: Review, isDisabled: () => boolean) {
    this.#review = review
    this.#isDisabled = isDisabled
  }

  get locked() {
    return this.busy || this.#isDisabled()
  }

  stage = (files: readonly ListedFile[]) => this.#apply({ action: "stage", path: files.map(({ file }) => file) })

  /** Unlike a list, also with a conflict's markers in it. */
  stageOne = ({ file }: ListedFile) => this.#apply({ action: "stage", path: file })

  unstage = (files: readonly ListedFile[]) => this.#apply({ action: "unstage", path: files.map(({ file }) => file) })

  confirmDiscard = async () => {
    if (!this.pendingDiscard) return
    const { file, untracked } = this.pendingDiscard
    await this.#apply({ action: "discard", path: file, ...(untracked && { untracked }) })
    this.pendingDiscard = undefined
  }

  async #apply(change: GitChange) {
    if (this.locked) return
    this.busy = true
    const applied = desktopApi
      .applyGitChange({ workspace: this.#review.workspace, ...change })
      .catch((error) => toasts.error(errorMessage(error, "Не удалось изменить Git-файлы")))
    // After a failure too: a part may have gone through, or the list was out of date.
    await this.#review.loadAfter(applied)
    this.busy = false
  }
}
