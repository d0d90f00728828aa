// The state of a Git changes tab: the review of its project, with the actions on it.
import { type ProjectOnDisk, projectOnDisk } from "../../state/project/project-on-disk.ts"
import { whenChanged } from "../../state/when-changed.svelte.ts"
import type { GitChangesTabProps } from "../tabs/view-props.ts"
import { CommitAction } from "./state/commit-action.svelte.ts"
import { FileActions } from "./state/file-actions.svelte.ts"
import { RemoteSync } from "./state/remote-sync.svelte.ts"
import { Review } from "./state/review.svelte.ts"

/** What outlives a change of project and a failed load. */
export interface TabView {
  message: string
  listWidth: number
  historyHeight: number
  open: { staged: boolean; changes: boolean }
}

export type Repository = ReturnType<typeof openRepository>

function openRepository(project: ProjectOnDisk, draft: TabView, isDisabled: () => boolean) {
  const review = new Review(project)
  const files = new FileActions(review, isDisabled)
  const commit = new CommitAction({ review, files, draft, isDisabled })
  return { review, files, commit, sync: new RemoteSync(review, isDisabled) }
}

export function createGitChangesTab(inputs: () => GitChangesTabProps) {
  const view = $state<TabView>({
    message: "",
    listWidth: 240,
    historyHeight: 220,
    open: { staged: true, changes: true },
  })
  const project = $derived(inputs().directory ? projectOnDisk(inputs().workspace) : undefined)
  const repository = $derived(project && openRepository(project, view, () => inputs().gitDisabled ?? false))

  whenChanged(
    () => repository,
    (opened) => () => opened?.review.close(),
  )
  whenChanged(
    () => repository?.review.answer,
    () => repository?.review.show(),
  )
  // The lines of a file may change without a change of the lists.
  whenChanged(
    () => project?.revision,
    () => repository?.review.shown.refresh(),
  )

  return {
    view,
    get project() {
      return project
    },
    get repository() {
      return repository
    },
  }
}
