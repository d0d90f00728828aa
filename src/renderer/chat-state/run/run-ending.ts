// The ways in which a run of the open chat ends: with its settled history, without one, or with the server instance.
import type { MessagePage } from "../../../bridge/records/chat.ts"
import { playCelebrationSound } from "../../kit/sound/notification-sounds.ts"
import { endsWithFinalAnswer, isAssistant } from "../messages/turn.ts"
import type { RunParts } from "./run-parts.ts"

export class RunEnding {
  readonly #parts: RunParts
  readonly #sendNext: () => void

  /** `sendNext`: the chat is free for a prompt that waits. */
  constructor(parts: RunParts, sendNext: () => void) {
    this.#parts = parts
    this.#sendNext = sendNext
  }

  async applySettledSession(page: MessagePage) {
    const { chat, run, reducer, history } = this.#parts
    if (!run.running) {
      const wasAwaited = run.settledWithoutHistory
      if ((!chat.messagesLoaded && !wasAwaited) || history.isHidden(page)) return
      run.settledWithoutHistory = false
      this.#reconcile(page)
      run.markCompletedTurn(chat.messages)
      if (wasAwaited) this.#sendNext()
      return
    }
    reducer.flushPendingPartRenders()
    const sameRun = run.generation.watch()
    // The other handlers of this event must be through with it before the next prompt goes out.
    await Promise.resolve()
    if (sameRun() && run.running) this.#finish(page)
  }

  /** What was streamed stays. The history may still arrive, and is merged then. */
  settleSessionWithoutHistory() {
    const { chat, run, reducer } = this.#parts
    if (!run.running) return
    reducer.flushPendingPartRenders()
    reducer.finalizePendingAssistant()
    chat.presentation.complete(chat.ref)
    run.settledWithoutHistory = true
    run.pendingUserMessageID = ""
    run.pendingClientRunID = ""
    run.activeRunSessionID = ""
    this.#end()
  }

  /** Nothing that waits is sent: the user decides how to go on. */
  handleInstanceDisposed() {
    const { chat, run, reducer, interactions } = this.#parts
    run.generation.invalidate()
    interactions.reset()
    if (!run.running) return
    reducer.flushPendingPartRenders()
    reducer.finalizePendingAssistant()
    run.pendingUserMessageID = ""
    run.markIdle()
    chat.refreshChats()
  }

  #finish(page: MessagePage) {
    const { chat, run, browser, browserCalls } = this.#parts
    chat.revertedMessageID = ""
    this.#reconcile(page)

    const answer = page.messages.findLast(isAssistant)
    if (answer) run.endTurn(answer)
    if (endsWithFinalAnswer(page.messages)) playCelebrationSound()
    void browser.openCompletedRequest(browserCalls.latest(answer), chat.workspace)
    this.#end()
  }

  #reconcile(page: MessagePage) {
    const { chat, run, reducer, history, subtasks } = this.#parts
    // Summary text that still waits for a frame is in the history already.
    reducer.resetRunBuffers()
    const { pendingAssistantMessageID, pendingUserMessageID } = run
    history.reconcileSettled(page, { pendingAssistantMessageID, pendingUserMessageID })
    if (!chat.messages.some(({ id, source }) => source && id === pendingUserMessageID)) run.pendingUserMessageID = ""
    subtasks.bootstrap()
  }

  #end() {
    const { chat, run, interactions } = this.#parts
    run.markIdle()
    // A stopped agent withdraws its requests and tells nobody.
    if (interactions.anyWaiting) interactions.restore()
    chat.refreshChats()
    this.#sendNext()
  }
}
