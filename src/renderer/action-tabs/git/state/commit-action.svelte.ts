// Making a commit of what is staged, or, after a question, of everything when nothing is.
import type { GitBasis } from "../../../../bridge/records/git.ts"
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

/**
 * Both ways to commit end in the same private step and then look at the project again, whether or
 * not they succeeded.
 */
export class CommitAction {
  committing = $state(false)
  asksToStageAll = $state(false)
  readonly #parts: Parts

  constructor(parts: Parts) {
    this.#parts = parts
  }

  /**
   * Any changed file is enough, staged or not, because submitting with nothing staged leads to the
   * question.
   */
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
      // The basis is the one on show, so the host can tell whether the branch or the index has
      // moved since.
      await this.#commit(review.answer?.basis)
    } catch (error) {
      toasts.error(errorMessage(error, "Не удалось создать Git-коммит"))
    }
    await review.project.lookAgain()
    this.committing = false
  }

  /** The question stays after a failure. When a hook refused, all is staged already and a second yes only commits. */
  stageAllAndCommit = async () => {
    const { review, files } = this.#parts
    if (!this.canCommit || files.busy) return
    // The busy flag also locks the file actions, so no other staging can slip in between this one
    // and the commit.
    this.committing = files.busy = true
    const { project, answer: shown } = review
    const { workspace } = project
    try {
      await project.lookAgain()
      // Comparing objects is enough, since an unchanged answer stays the same object after a look.
      if (review.answer !== shown) throw new Error("Изменения теперь другие. Проверьте их и повторите попытку")
      const path = review.changes.map(({ file }) => file)
      if (path.length > 0) await desktopApi.applyGitChange({ workspace, action: "stage", path })
      const { basis } = await desktopApi.getGitReview(workspace)
      // The staging has just changed the index, so its state is read anew. The branch stays the
      // one that the user saw, so that a switch behind the question is not passed off as agreed
      // to.
      await this.#commit(basis && { ...basis, ...(shown?.basis && { branch: shown.basis.branch }) })
      this.asksToStageAll = false
    } catch (error) {
      toasts.error(errorMessage(error, "Не удалось подготовить изменения и создать Git-коммит"))
    }
    await project.lookAgain()
    this.committing = files.busy = false
  }

  async #commit(shown: GitBasis | undefined) {
    const { review, draft } = this.#parts
    const { message } = draft
    const { workspace } = review.project
    await desktopApi.commitGitChanges({ workspace, message: message.trim(), shown })
    // Hooks can take long, and what was typed meanwhile is the next commit's.
    if (draft.message === message) draft.message = ""
    toasts.success("Коммит создан")
  }
}
