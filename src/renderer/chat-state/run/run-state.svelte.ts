// Whether the open chat's agent is working, as far as this view knows, and which messages belong to that run.
import { Latest } from "../../state/latest.ts"
import { isFinalAnswer, isUser } from "../messages/turn.ts"
import type { OpenChat } from "../open-chat.svelte.ts"
import type { PresentedMessage } from "../presented-message.ts"

export class RunState {
  running = $state(false)
  /** Empty while the first send of a new chat waits for its session. */
  activeRunSessionID = ""
  /** Names the run to the host until its start is answered. */
  pendingClientRunID = ""
  /** The optimistic prompt, until a history holds it. */
  pendingUserMessageID = ""
  /** The answer being streamed. */
  pendingAssistantMessageID = ""
  /** From a stop until it is refused or the run ends. */
  stopRequested = false
  /** The failures that the stop itself causes are not shown. */
  stopExpected = false
  /** The run ended here without a history; one may still come. */
  settledWithoutHistory = false
  /** Outdated by every run start, opened chat, new chat and lost server instance. */
  readonly generation = new Latest()
  /** Outdated by the end of a run as well: a status asked before it must not revive the run. */
  readonly statusAnswers = new Latest()
  readonly #chat: OpenChat
  #endedTurn = $state.raw<{ assistantMessageID: string; answered: boolean }>()

  constructor(chat: OpenChat) {
    this.#chat = chat
  }

  /** The session whose message events are late ones, or empty. */
  get completedSessionID() {
    return this.settledWithoutHistory || this.#endedTurn ? this.#chat.sessionID : ""
  }

  /** The chat ends with an answer that this view saw succeed. A late "busy" then starts nothing. */
  get isCurrentCompletedTurn() {
    const turn = this.#endedTurn
    if (!turn?.answered) return false
    const last = this.#chat.messages.findLast((message) => message.id === turn.assistantMessageID || isUser(message))
    return last?.id === turn.assistantMessageID
  }

  /** Forgets the run before; `running` when another starts or is known to go on. */
  restart(running: boolean, sessionID = this.#chat.sessionID) {
    this.generation.invalidate()
    this.statusAnswers.invalidate()
    this.reopenTurn()
    this.running = running
    this.activeRunSessionID = running ? sessionID : ""
    this.pendingClientRunID = ""
    this.pendingUserMessageID = ""
    this.pendingAssistantMessageID = ""
    this.stopRequested = false
    this.stopExpected = false
  }

  reopenTurn() {
    this.#endedTurn = undefined
    this.settledWithoutHistory = false
  }

  /** `last`: the last step of the turn, which may have been cut short. */
  endTurn(last: PresentedMessage) {
    this.#endedTurn = { assistantMessageID: last.id, answered: isFinalAnswer(last) }
  }

  /** From a history: the turn is complete when the last prompt has a successful answer. */
  markCompletedTurn(messages: readonly PresentedMessage[]) {
    const last = messages.at(-1)
    if (last && isFinalAnswer(last)) this.endTurn(last)
    else this.#endedTurn = undefined
  }

  markBusy(status: "busy" | "retry") {
    const chat = this.#chat
    this.reopenTurn()
    this.running = true
    this.activeRunSessionID = chat.sessionID
    chat.presentation.begin(chat.ref)
    chat.reportStatus(status)
  }

  markIdle() {
    this.statusAnswers.invalidate()
    this.running = false
    this.stopRequested = false
    this.pendingAssistantMessageID = ""
    this.#chat.reportStatus("idle")
  }
}
