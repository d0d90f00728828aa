// Follows what the host reports of the open chat's run while it goes on: its start, statuses, errors and requests.
import type { RunEventOf } from "../../../bridge/records/run-event.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { isBillingNotice } from "../messages/content.ts"
import { failureText, isBusy, isInteractionEvent, isOwnRunEvent, type RuntimeEvent } from "../run-events.ts"
import type { RunEnding } from "./run-ending.ts"
import type { RunParts } from "./run-parts.ts"

export class RunFollower {
  readonly #parts: RunParts
  readonly #ending: RunEnding
  readonly #onChatError: () => void

  /** `onChatError`: the agent server reported a failure in the open chat. */
  constructor(parts: RunParts, ending: RunEnding, onChatError: () => void) {
    this.#parts = parts
    this.#ending = ending
    this.#onChatError = onChatError
  }

  /** Binds a new chat to its session before the send is answered, so that the first events find it. */
  handleAssistantStart(event: RunEventOf<"assistant-start">) {
    const { chat, run, queue } = this.#parts
    chat.refreshChats()
    const own = isOwnRunEvent({
      eventSessionID: event.sessionID,
      eventClientRunID: event.clientRunID,
      sessionID: chat.sessionID,
      activeRunSessionID: run.activeRunSessionID,
      pendingClientRunID: run.pendingClientRunID,
    })
    if (!own) return
    if (!chat.session) queue.adoptSession({ workspace: chat.workspace, sessionID: event.sessionID })
    chat.bind(event.sessionID)
    chat.presentation.begin(chat.ref)
    run.statusAnswers.invalidate()
    run.reopenTurn()
    run.activeRunSessionID = event.sessionID
  }

  handleRuntimeEvent(event: RuntimeEvent, isSubtask: boolean) {
    const { run, interactions, subtasks, browserCalls } = this.#parts
    if (event.type === "message-part") interactions.observe(event.block)
    if (isInteractionEvent(event)) interactions.apply(event)
    else if (event.type === "error") this.#handleError(event)
    else if (isSubtask) subtasks.applyEvent(event)
    else if (event.type === "session-status") this.#handleStatus(event)
    else if (run.running) browserCalls.observe(event)
  }

  /** A request was answered or found waiting: the chat may be working without this view knowing. */
  async resumeQuestionRun() {
    const { chat, run } = this.#parts
    if (!chat.session || !chat.directory) return
    const isCurrent = run.statusAnswers.watch()
    // Only a second source: the status events say the same.
    const status = await desktopApi.getRunStatus(chat.session).catch(() => undefined)
    if (isBusy(status) && isCurrent()) run.markBusy(status)
  }

  /** "idle" ends nothing: the settlement does. */
  #handleStatus({ status }: RunEventOf<"session-status">) {
    const { chat, run } = this.#parts
    if (!isBusy(status)) return
    run.settledWithoutHistory = false
    // Before it goes to work, the agent removes what was reverted.
    chat.revertedMessageID = ""
    chat.presentation.begin(chat.ref)
    if (!run.isCurrentCompletedTurn) run.markBusy(status)
  }

  #handleError(event: RunEventOf<"error">) {
    const { chat } = this.#parts
    const { sessionID, kind } = event
    if (sessionID) this.#onChatError()
    if (kind === "stop") return
    if (kind === "billing") this.#showBillingNotice(failureText(event))
    else chat.onError(new Error(event.message))
    // The host settles only a session that it can name.
    if (!sessionID) this.#ending.settleSessionWithoutHistory()
  }

  #showBillingNotice(text: string) {
    const { chat, run } = this.#parts
    chat.messages = [
      ...chat.messages.filter((message) => message.id !== run.pendingAssistantMessageID && !isBillingNotice(message)),
      {
        id: crypto.randomUUID(),
        role: "assistant",
        text,
        blocks: [{ id: crypto.randomUUID(), type: "billing", message: text }],
        time: Date.now(),
        source: "local",
      },
    ]
    run.pendingAssistantMessageID = ""
  }
}
