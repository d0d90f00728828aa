// The commits of a review: its first page, and the older ones as the user scrolls to them.
import type { GitCommitEntry, GitCommitPage } from "../../../../bridge/records/git.ts"
import type { WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import { Latest } from "../../../state/latest.ts"

const PAGE_SIZE = 100

export class History {
  commits = $state.raw<GitCommitEntry[]>([])
  hasMore = $state(false)
  loadingMore = $state(false)
  readonly #workspace: WorkspaceTarget
  readonly #latest = new Latest()
  readonly #held = new Set<string>()
  #firstPage = ""
  /** Not the number held: the host counts commits that it does not list, and enough of them would stop the paging. */
  #offset = 0

  constructor(workspace: WorkspaceTarget) {
    this.#workspace = workspace
  }

  dropPendingPage() {
    this.#latest.invalidate()
    this.loadingMore = false
  }

  /** The older pages stay while the first one does. */
  restart(firstPage: GitCommitPage) {
    const text = JSON.stringify(firstPage)
    if (text === this.#firstPage) return
    this.#firstPage = text
    this.dropPendingPage()
    this.#held.clear()
    this.#offset = 0
    this.commits = []
    this.#append(firstPage)
  }

  loadMore = async () => {
    if (this.loadingMore || !this.hasMore) return
    const isCurrent = this.#latest.begin()
    this.loadingMore = true
    try {
      const page = await desktopApi.getGitCommitPage({ workspace: this.#workspace, offset: this.#offset })
      if (isCurrent()) this.#append(page)
    } catch (error) {
      if (isCurrent()) toasts.error(errorMessage(error, "Не удалось загрузить историю Git"))
    }
    if (isCurrent()) this.loadingMore = false
  }

  #append({ commits, hasMore }: GitCommitPage) {
    const older = commits.filter(({ id }) => !this.#held.has(id))
    for (const { id } of older) this.#held.add(id)
    this.#offset += commits.length || PAGE_SIZE
    this.commits = this.commits.concat(older)
    this.hasMore = hasMore
  }
}
