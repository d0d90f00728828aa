// What the tab shows of one project's repository: the changed files, the history and the chosen change. Another project
// gets another review, so a late answer or an action can never land in the wrong one.
import { errorMessage } from "../../../state/errors.ts"
import type { ProjectOnDisk } from "../../../state/project/project-on-disk.ts"
import { History } from "./history.svelte.ts"
import { inSection } from "./listed-file.ts"
import { ShownChange } from "./shown-change.svelte.ts"

export class Review {
  /** The user has asked for a look. Those that the project takes by itself are not shown. */
  isRefreshing = $state(false)
  readonly project: ProjectOnDisk
  readonly history: History
  readonly shown: ShownChange
  readonly staged = $derived(inSection(this.answer?.staged ?? [], "staged"))
  readonly changes = $derived(inSection(this.answer?.changes ?? [], "changes"))

  constructor(project: ProjectOnDisk) {
    this.project = project
    this.history = new History(project.workspace)
    this.shown = new ShownChange(project.workspace)
  }

  /** An unchanged answer stays the same object. */
  get answer() {
    return this.project.review.value
  }

  get loading() {
    return this.isRefreshing || this.project.review.isAwaited
  }

  get loadError() {
    const { error } = this.project.review
    return error === undefined ? "" : errorMessage(error, "Не удалось загрузить изменения")
  }

  get hasFiles() {
    return this.staged.length + this.changes.length > 0
  }

  get isEmpty() {
    return !this.hasFiles && this.history.commits.length === 0
  }

  get hasUnpushedCommits() {
    return this.answer?.hasUnpushedCommits ?? false
  }

  /** Unknown until the host has answered, and while Git cannot be asked. */
  get remote() {
    return this.project.remote.value
  }

  get remoteURL() {
    return this.remote?.url ?? ""
  }

  refresh = async () => {
    this.isRefreshing = true
    await this.project.lookAgain()
    this.isRefreshing = false
  }

  /** Follows each new answer. */
  show() {
    const { commits = [], hasMoreCommits: hasMore = false } = this.answer ?? {}
    this.history.restart({ commits, hasMore })
    const first = this.staged[0] ?? this.changes[0]
    if (first) void this.shown.showListed(first)
    else this.shown.clear()
  }

  close() {
    this.history.dropPendingPage()
    this.shown.clear()
  }
}
