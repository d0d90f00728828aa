// Making a commit of what is staged, or, after a question, of everything when nothing is.
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import type { FileActions } from "./file-actions.svelte.ts"
import type { Review } from "./review.svelte.ts"

interface Parts {
  review: Review
  files: FileActions
  draft: { message: string }
  isDisabled(): boolean
}

export class CommitAction {
  committing = $state(false)
  asksToStageAll = $state(false)
  readonly #parts: Parts

  constructor(parts: Parts) {
    this.#parts = parts
  }

  get canCommit() {
    const { review, draft, isDisabled } = this.#parts
    return review.hasFiles && draft.message.trim() !== "" && !isDisabled() && !this.committing
  }

  submit = async () => {
    const { review, files } = this.#parts
    if (!this.canCommit || files.busy) return
    if (review.staged.length === 0) {
      this.asksToStageAll = true
      return
    }
    this.committing = true
    try {
      await this.#commit()
      await review.load()
    } catch (error) {
      toasts.error(errorMessage(error, "Не удалось создать Git-коммит"))
    }
    this.committing = false
  }

  /** The question stays after a failure. When a hook refused, all is staged already and a second yes only commits. */
  stageAllAndCommit = async () => {
    const { review, files } = this.#parts
    if (!this.canCommit || files.busy) return
    this.committing = files.busy = true
    try {
      const path = review.changes.map(({ file }) => file)
      if (path.length > 0) await desktopApi.applyGitChange({ workspace: review.workspace, action: "stage", path })
      await this.#commit()
      this.asksToStageAll = false
    } catch (error) {
      toasts.error(errorMessage(error, "Не удалось подготовить изменения и создать Git-коммит"))
    }
    await review.load()
    this.committing = files.busy = false
  }

  async #commit() {
    const { review, draft } = this.#parts
    const { message } = draft
    await desktopApi.commitGitChanges({ workspace: review.workspace, message: message.trim() })
    // Hooks can take long, and what was typed meanwhile is the next commit's.
    if (draft.message === message) draft.message = ""
    toasts.success("Коммит создан")
  }
}
