// What lies on the disk of a project: one record for each, which every view of it reads, wherever the chat is. It looks
// again when something may have changed: the host says so, a run or a command has ended, the window has the focus back,
// or the page itself has changed something and calls `lookAgain`.

import { on } from "svelte/events"
import { createSubscriber } from "svelte/reactivity"
import {
  sameWorkspace,
  toBridgeWorkspace,
  type WorkspaceTarget,
  workspaceKey,
} from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../desktop-api.ts"
import { listGitWorktrees, loadWorktreeBranches } from "../git-lists.ts"
import { runEventFanout } from "../run-event-fanout.ts"
import { subscribeWorkspaceEvents } from "../workspace-events.ts"
import { tellsOfDiskChange } from "./disk-changes.ts"
import { SharedAnswer } from "./shared-answer.ts"
import { TerminalLooks } from "./terminal-looks.ts"

export class ProjectOnDisk {
  readonly workspace: WorkspaceTarget
  #revision = 0
  #ownChanges = 0
  #tellRevision = () => {}
  readonly #readRevision = createSubscriber((tell) => {
    this.#tellRevision = tell
  })
  readonly #follow = createSubscriber(() => this.#listen())
  readonly terminals: TerminalLooks = new TerminalLooks(() => this.lookAgain())

  /** The branch that is checked out, and those of the other worktrees. Nothing outside a repository. */
  readonly branches = this.#share(() => loadWorktreeBranches(this.workspace))
  readonly worktrees = this.#share(() => listGitWorktrees(this.workspace))
  readonly review = this.#share(() => desktopApi.getGitReview(this.workspace))
  readonly remote = this.#share(() => desktopApi.getGitRemote(this.workspace))

  constructor(workspace: WorkspaceTarget) {
    this.workspace = toBridgeWorkspace(workspace)
  }

  /** Grows whenever the project's files, or what Git says of them, may have changed. */
  get revision() {
    this.#follow()
    this.#readRevision()
    return this.#revision
  }

  /** Ends when the review is one that was made after this call. The rest follows: an SSH host answers one by one. */
  lookAgain = () => {
    this.#revise()
    const reviewed = this.review.refresh()
    this.#refreshRest()
    return reviewed
  }

  /**
   * For a quick change of the page's own to files or the index: one look at its end stands for all signs that come
   * meanwhile, and the user waits for the review alone.
   */
  async change(work: () => Promise<unknown>) {
    this.#ownChanges++
    await work().finally(() => this.#ownChanges--)
    this.#revise()
    await this.review.refresh()
    this.#refreshRest()
  }

  #share<Value>(ask: () => Promise<Value>) {
    return new SharedAnswer(ask, this.#follow, this.terminals.quicken)
  }

  #revise() {
    this.#revision++
    this.#tellRevision()
  }

  #refreshRest() {
    for (const answer of [this.branches, this.worktrees, this.remote]) void answer.refresh()
  }

  #listen() {
    const stops = [
      runEventFanout((event) => {
        if (this.#ownChanges > 0 || !tellsOfDiskChange(event)) return
        if (sameWorkspace(event.workspace, this.workspace)) void this.lookAgain()
      }),
      on(window, "focus", this.lookAgain),
      this.#holdEvents(),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }

  /** An SSH host watches no files. The runs there are followed already, and a look must not start a server. */
  #holdEvents() {
    if (this.workspace.kind === "ssh") return () => {}
    // Without the stream the other signs remain, and a host that is gone is told of by every request.
    const held = subscribeWorkspaceEvents(this.workspace).catch(() => undefined)
    return () => void held.then((release) => release?.())
  }
}

const records = new Map<string, ProjectOnDisk>()

/** The one record of the project. Read in a component or an effect, it stays up to date for as long as that lives. */
export function projectOnDisk(workspace: WorkspaceTarget): ProjectOnDisk {
  const key = workspaceKey(workspace)
  const record = records.get(key) ?? new ProjectOnDisk(workspace)
  records.set(key, record)
  return record
}

/** For changes that reach into other projects, as those of worktrees do. */
export function lookAgainEverywhere() {
  for (const record of records.values()) void record.lookAgain()
}
