// Knows which chats are running, also in other projects, from status events and from asking after each overview load.
import type { RunEventOf } from "../../../../bridge/records/run-event.ts"
import type { SessionRef, WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import type { ChatPresentation } from "../../../chat-state/chat-presentation.ts"
import type { RunStatusChange } from "../../../chat-state/open-chat.svelte.ts"
import { Latest } from "../../latest.ts"
import type { Overview } from "../overview.svelte.ts"
import { BusyChatResolver } from "./busy-chat-resolver.ts"
import { queryRunningChats } from "./query-running-chats.ts"
import { type RunningChat, RunningSessionRegistry } from "./running-session-registry.ts"

interface RunningChatsOptions {
  overview: Overview
  presentation: ChatPresentation
  isOpen(chat: SessionRef): boolean
  onChanged(): void
}

export class RunningChats {
  list = $state.raw<RunningChat[]>([])
  readonly #options: RunningChatsOptions
  readonly #registry = new RunningSessionRegistry()
  readonly #resolver = new BusyChatResolver((chat) => this.update(chat))
  readonly #loads = new Latest()
  /** Outdated by anything that is newer than the answers of a load in flight. */
  readonly #knowledge = new Latest()

  constructor(options: RunningChatsOptions) {
    this.#options = options
  }

  get(chat: SessionRef) {
    return this.#registry.get(chat)
  }

  hasWorkspace(workspace: WorkspaceTarget) {
    return this.#registry.hasWorkspace(workspace)
  }

  /** Answers whether anything changed. */
  update(change: RunStatusChange) {
    const { presentation, isOpen } = this.#options
    if (!this.#registry.update(change)) return false
    // Runs for a first busy status, but also for a move between busy and retry or to another
    // directory. A chat that goes idle while it is open keeps its presentation.
    if (change.status !== "idle") presentation.begin(change)
    else if (!isOpen(change)) presentation.clear(change)
    this.#publish()
    return true
  }

  async load() {
    const isLatest = this.#loads.begin()
    // Taken before asking: if a chat settles while the query runs, publishing outdates this
    // ticket, and an answer that still lists the chat as busy is dropped.
    const nothingNewer = this.#knowledge.watch()
    const running = await queryRunningChats(this.#options.overview.chats, this.list)
    // The tickets are checked before replace is called, because replace already changes the
    // registry.
    if (!isLatest() || !nothingNewer() || !this.#registry.replace(running)) return
    for (const chat of running) this.#options.presentation.begin(chat)
    this.#publish()
  }

  applyStatus({ workspace, sessionID, status }: RunEventOf<"session-status">) {
    const chat = { workspace, sessionID }
    const running = this.get(chat)
    // Even a repeated status counts, though the registry would see no change and nothing would be
    // published: it is newer than what a load in flight was told.
    if (running) this.#knowledge.invalidate()
    // The chat counts as running until its settlement, so that its last events are still recorded.
    if (status === "idle") return this.#resolver.cancel(chat)

    const { overview } = this.#options
    const known = running ?? overview.findChat(chat)
    const directory = overview.directoryOf(workspace) || known?.directory
    // The registry would refuse an entry without a directory, so the event is dropped when neither
    // the overview nor the known chat has one.
    if (!directory) return
    if (known) this.update({ ...chat, directory, status })
    else void this.#resolver.resolve({ ...chat, directory, status })
  }

  /** Answers whether the chat was running. */
  settle({ workspace, sessionID }: SessionRef) {
    const chat = { workspace, sessionID }
    // Comes before the lookup, as a busy chat that the overview does not know may be with the
    // resolver and not yet in the registry.
    this.#resolver.cancel(chat)
    const running = this.get(chat)
    // The directory comes from the held entry, since the registry refuses a change without one,
    // idle included.
    return running !== undefined && this.update({ ...running, status: "idle" })
  }

  destroy() {
    // A load in flight then fails its isLatest check and publishes nothing.
    this.#loads.invalidate()
    this.#resolver.destroy()
  }

  #publish() {
    this.#knowledge.invalidate()
    this.list = this.#registry.values()
    this.#options.onChanged()
  }
}
