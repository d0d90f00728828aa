// Staging, unstaging and discarding the files of a review.
import type { GitChange } from "../../../../bridge/records/git.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import { type ListedFile, selectionKey } from "./listed-file.ts"
import type { Review } from "./review.svelte.ts"

export class FileActions {
  busy = $state(false)
  /** With its lines, if they were on show when the user asked for it. */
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

  askToDiscard(file: ListedFile) {
    const { listed, change } = this.#review.shown.current ?? {}
    this.pendingDiscard = listed && selectionKey(listed) === selectionKey(file) ? { ...file, ...change } : file
  }

  confirmDiscard = async () => {
    if (!this.pendingDiscard) return
    const { file, untracked, patch, additions, deletions } = this.pendingDiscard
    const shown = { patch, additions, deletions }
    await this.#apply({ action: "discard", path: file, shown, ...(untracked && { untracked }) })
    this.pendingDiscard = undefined
  }

  async #apply(change: GitChange) {
    if (this.locked) return
    this.busy = true
    const { project } = this.#review
    // It looks again after a failure too: a part may have gone through, or the list was out of date.
    await project.change(() =>
      desktopApi
        .applyGitChange({ workspace: project.workspace, ...change })
        .catch((error) => toasts.error(errorMessage(error, "Не удалось изменить Git-файлы"))),
    )
    this.busy = false
  }
}
