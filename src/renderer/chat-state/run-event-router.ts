// Decides, for the chat that one controller shows, which run events matter and who handles them. The order of the
// tests is the point: it says what applies while a chat is being opened and after its turn has settled.
import type { RunEvent, RunEventOf } from "../../bridge/records/run-event.ts"
import { sameWorkspace, type WorkspaceTarget } from "../../bridge/records/workspace.ts"
import { isInteractionEvent, isMessageEvent, type MessageRunEvent, type RuntimeEvent } from "./run-events.ts"

export interface RunEventRouterOptions {
  chat: {
    readonly destroyed: boolean
    readonly workspace: WorkspaceTarget
    readonly sessionID: string
    readonly opening: boolean
  }
  /** The session whose turn is over, or empty. */
  completedSessionID(): string
  compacting(): boolean
  knownSubtask(sessionID: string): boolean
  /** False when the event must go no further. */
  applyMessageEvent(event: MessageRunEvent): boolean
  reconnectEventStream(): void
  disposeInstance(): void
  settleSession(event: RunEventOf<"session-settled">): void
  failSessionSettlement(event: RunEventOf<"session-settlement-failed">): void
  /** Where the chat is taken back to, if it is. */
  followRevert(messageID?: string): void
  updateContext(event: RunEventOf<"context-usage">): void
  startAssistant(event: RunEventOf<"assistant-start">): void
  reconcileCompaction(): void
  /** An event of a session that may still turn out to be a sub-task. */
  queueSubtaskEvent(event: RuntimeEvent): void
  handleRuntimeEvent(event: RuntimeEvent, isSubtask: boolean): void
}

export class RunEventRouter {
  readonly #options: RunEventRouterOptions

  constructor(options: RunEventRouterOptions) {
    this.#options = options
  }

  handle = (event: RunEvent) => {
    const to = this.#options
    const { chat } = to
    if (chat.destroyed || event.type === "server" || !sameWorkspace(event.workspace, chat.workspace)) return
    const own = "sessionID" in event && event.sessionID === chat.sessionID

    switch (event.type) {
      case "session-overview-changed":
        if (own) to.followRevert(event.revertMessageID)
        return
      case "session-deleted":
      case "vcs-branch-updated":
      case "project-files-updated":
      case "approval-mode-changed":
        return
      case "event-stream-connected":
        return to.reconnectEventStream()
      case "instance-disposed":
        return to.disposeInstance()
      case "session-settled":
        if (own) to.settleSession(event)
        return
      case "session-settlement-failed":
        if (own) to.failSessionSettlement(event)
        return
      case "context-usage":
        if (own) to.updateContext(event)
        return
      case "assistant-start":
        if (!chat.opening) to.startAssistant(event)
        return
      case "session-compacted":
        if (own && !chat.opening) to.reconcileCompaction()
        return
      default:
        return this.#handleRuntime(event, own)
    }
  }

  #handleRuntime(event: RuntimeEvent, own: boolean) {
    const to = this.#options
    const isSubtask = event.type !== "error" && to.knownSubtask(event.sessionID)
    if (to.chat.opening) {
      // The app controller records the message events meanwhile, and the opening merges them with the history.
      if (isInteractionEvent(event) && (own || isSubtask)) to.handleRuntimeEvent(event, isSubtask)
      return
    }
    if (isMessageEvent(event)) {
      if (event.sessionID === to.completedSessionID() && !to.compacting()) return
      if (own && !to.applyMessageEvent(event)) return
    }
    if (own || isSubtask || !event.sessionID) to.handleRuntimeEvent(event, isSubtask)
    else to.queueSubtaskEvent(event)
  }
}
