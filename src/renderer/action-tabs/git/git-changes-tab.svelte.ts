// The state of a Git changes tab: the review of its project with the actions on it, and when that is loaded again.
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { stableWorkspace } from "../../chat/composer/stable-workspace.svelte.ts"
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

function openRepository(workspace: WorkspaceTarget, draft: TabView, isDisabled: () => boolean) {
  const review = new Review(workspace)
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
  const workspace = stableWorkspace(() => inputs().workspace)
  const directory = $derived(inputs().directory)
  const revision = $derived((inputs().gitBranchRevision ?? 0) + (inputs().gitWorktreeRevision ?? 0))
  const nonce = $derived(inputs().refreshNonce ?? 0)

  const repository = $derived.by(() => {
    const target = workspace()
    return target && directory ? openRepository(target, view, () => inputs().gitDisabled ?? false) : undefined
  })

  whenChanged(
    () => repository,
    (opened) => () => opened?.review.close(),
  )
  // One rule for all three, as a changed file raises both counters at once.
  whenChanged(
    () => ({ repository, revision, nonce }),
    (now) => now.repository?.review.follow(),
  )

  return {
    view,
    workspace,
    get repository() {
      return repository
    },
    get revision() {
      return revision
    },
  }
}
