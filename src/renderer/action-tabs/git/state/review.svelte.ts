// What Git says of one project: its changed files, its history and its remote. Another project gets another review, so
// a late answer or an action can never land in the wrong one.
import type { GitRemoteState, GitReview } from "../../../../bridge/records/git.ts"
import type { WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import { coalesce } from "../../../state/coalesce.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import { Latest } from "../../../state/latest.ts"
import { History } from "./history.svelte.ts"
import { inSection, type ListedFile } from "./listed-file.ts"
import { ShownChange } from "./shown-change.svelte.ts"

const NOTHING: GitReview = { staged: [], changes: [], commits: [], hasMoreCommits: false, hasUnpushedCommits: false }

export class Review {
  staged = $state.raw<ListedFile[]>([])
  changes = $state.raw<ListedFile[]>([])
  hasUnpushedCommits = $state(false)
  /** Unknown until the host has answered. */
  remote = $state.raw<GitRemoteState>()
  loading = $state(true)
  loadError = $state("")
  readonly workspace: WorkspaceTarget
  readonly history: History
  readonly shown: ShownChange
  readonly #loads = new Latest()
  readonly #remoteLoads = new Latest()
  readonly #loadInTurn = coalesce(() => this.load())
  #isClosed = false
  #isChanging = false
  /** A file has changed since the last load began. */
  #isStale = false

  constructor(workspace: WorkspaceTarget) {
    this.workspace = workspace
    this.history = new History(workspace)
    this.shown = new ShownChange(workspace)
  }

  get hasFiles() {
    return this.staged.length + this.changes.length > 0
  }

  get isEmpty() {
    return !this.hasFiles && this.history.commits.length === 0
  }

  get remoteURL() {
    return this.remote?.url ?? ""
  }

  /** Supersedes a running load. The previous lists stay until the answer is there. */
  load = async () => {
    if (this.#isClosed) return
    const isCurrent = this.#loads.begin()
    this.#isStale = false
    this.history.dropPendingPage()
    this.loading = true
    this.loadError = ""
    if (!this.remote?.isRepository) void this.#loadRemote()
    try {
      const review = await desktopApi.getGitReview(this.workspace)
      if (isCurrent()) this.#take(review)
    } catch (error) {
      if (!isCurrent()) return
      this.#take(NOTHING)
      this.loadError = errorMessage(error, "Не удалось загрузить изменения")
    }
    if (isCurrent()) this.loading = false
  }

  /** For the user's own request. It asks for the remote too, which may have been set in the settings meanwhile. */
  refresh = () => {
    if (this.remote?.isRepository) void this.#loadRemote()
    return this.load()
  }

  /** For the counters, which grow with every file that the agent writes. */
  follow() {
    this.#isStale = true
    if (!this.#isChanging) void this.#loadInTurn()
  }

  /** The watcher reports a change of our own too. A load for that would supersede this one, so it waits. */
  async loadAfter(change: Promise<unknown>) {
    this.#isChanging = true
    await change
    await this.load()
    this.#isChanging = false
    if (this.#isStale) this.follow()
  }

  close() {
    this.#isClosed = true
    this.#loads.invalidate()
    this.history.dropPendingPage()
    this.shown.clear()
  }

  #take({ staged, changes, commits, hasMoreCommits, hasUnpushedCommits }: GitReview) {
    this.staged = inSection(staged, "staged")
    this.changes = inSection(changes, "changes")
    this.hasUnpushedCommits = hasUnpushedCommits
    this.history.restart({ commits, hasMore: hasMoreCommits })
    const first = this.staged[0] ?? this.changes[0]
    if (first) void this.shown.showListed(first)
    else this.shown.clear()
  }

  async #loadRemote() {
    const isCurrent = this.#remoteLoads.begin()
    // A failure does not say that there is no repository: that stays unknown, and the next load asks again.
    const remote = await desktopApi.getGitRemote(this.workspace).catch(() => undefined)
    if (isCurrent()) this.remote = remote
  }
}
