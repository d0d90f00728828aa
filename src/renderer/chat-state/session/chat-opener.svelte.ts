// Opens a chat: loads its history, merges it with the live events recorded meanwhile, and finds out whether its agent
// is working. Also starts a new chat, which is the same leaving without the loading.
import type { MessagePage, RunStatus } from "../../../bridge/records/chat.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import type { IsCurrent } from "../../state/latest.ts"
import { openSshProject } from "../../state/open-ssh-project.ts"
import type { NewestPage } from "../history/chat-history.svelte.ts"
import type { ContextUsageStore } from "../history/context-usage.svelte.ts"
import { messagesDiffer } from "../messages/identity.ts"
import { isAssistant } from "../messages/turn.ts"
import type { RunController } from "../run/run-controller.ts"
import type { RunParts } from "../run/run-parts.ts"
import { isBusy } from "../run-events.ts"
import type { ContextCompaction } from "./context-compaction.svelte.ts"

export interface OpenChatRequest {
  /** The controller's current project when absent. */
  workspace?: WorkspaceTarget
  sessionID: string
  /** The same as `directory()` of the controller's options answers by now. */
  directory: string
  /** As the owner last saw it. */
  knownRunStatus?: RunStatus
}

interface OpenerParts extends RunParts {
  controller: RunController
  contextUsage: ContextUsageStore
  compaction: ContextCompaction
}

export class ChatOpener {
  /** Raised when an open shows another list, so that the transcript starts afresh. */
  viewRevision = $state(0)
  readonly #parts: OpenerParts
  #loadFailed = false
  /** The end of a run that came while the history was loading; the history may be from before it. */
  #heldEnding: (() => void) | undefined

  constructor(parts: OpenerParts) {
    this.#parts = parts
  }

  /** Fails when the history cannot be loaded; the same request then tries again. */
  async open(request: OpenChatRequest) {
    const { chat, run, controller, contextUsage, interactions, subtasks } = this.#parts
    const target = { workspace: request.workspace ?? chat.workspace, sessionID: request.sessionID }
    if (chat.destroyed || (chat.is(target) && !this.#loadFailed)) return

    openSshProject(target.workspace)
    controller.leaveChat({ sessionID: target.sessionID, running: isBusy(request.knownRunStatus) })
    this.#forgetChat()
    chat.switchTo(target)
    const stillOpen = chat.visit.watch()
    const nothingSent = run.generation.watch()

    contextUsage.refreshInBackground()
    let status = request.knownRunStatus
    // Without an answer the known status stands, and the run events correct it.
    const statusAnswer = desktopApi.getRunStatus(target).catch(() => undefined)
    void statusAnswer.then((answer) => {
      status = answer ?? status
    })
    const page = await this.#loadHistory(stillOpen)
    if (!page) return

    this.#show(page, isBusy(status) || run.running)
    if (nothingSent()) {
      this.#restoreStatus(status)
      const stillTrue = run.statusAnswers.watch()
      void statusAnswer.then((answer) => answer && stillTrue() && this.#applyLateStatus(answer))
    }
    this.#releaseEnding()
    interactions.restore()
    subtasks.bootstrap()
  }

  startNewChat() {
    const { chat, controller } = this.#parts
    controller.reset()
    this.#forgetChat()
    chat.switchTo(undefined)
  }

  destroy() {
    this.#parts.controller.reset()
    this.#forgetChat()
    this.#parts.chat.destroy()
  }

  /** With the settled history, or without when the host could not load it. */
  settle(page?: MessagePage) {
    const { chat, controller } = this.#parts
    this.#heldEnding = page
      ? () => void controller.ending.applySettledSession(page)
      : () => controller.ending.settleSessionWithoutHistory()
    if (!chat.opening) this.#releaseEnding()
  }

  #releaseEnding() {
    const end = this.#heldEnding
    this.#heldEnding = undefined
    end?.()
  }

  #forgetChat() {
    const { history, interactions, compaction, subtasks, contextUsage } = this.#parts
    this.#loadFailed = false
    this.#heldEnding = undefined
    history.restartPaging()
    interactions.reset()
    compaction.end()
    subtasks.reset()
    contextUsage.clear()
  }

  async #loadHistory(stillOpen: IsCurrent) {
    const { chat, history } = this.#parts
    try {
      const page = await history.fetchNewest()
      return stillOpen() ? page : undefined
    } catch (error) {
      if (stillOpen()) {
        this.#loadFailed = true
        chat.opening = false
        this.#releaseEnding()
      }
      throw error
    }
  }

  #show(page: NewestPage, live: boolean) {
    const { chat, run, history, browser, browserCalls } = this.#parts
    const before = chat.messages
    if (live) chat.presentation.begin(chat.ref)
    history.applyNewest(page, live)
    browserCalls.startFrom(chat.messages)
    browser.restore(chat.messages)
    if (live) {
      this.#resumeStreamingAnswer()
    } else {
      chat.presentation.complete(chat.ref)
      run.markCompletedTurn(chat.messages)
    }
    if (messagesDiffer(before, chat.messages)) this.viewRevision++
    chat.opening = false
  }

  #resumeStreamingAnswer() {
    const { chat, run, reducer } = this.#parts
    const answer = chat.messages.findLast((message) => isAssistant(message) && !message.completed && !message.source)
    run.pendingAssistantMessageID = answer?.id ?? ""
    if (answer) reducer.markRestoredAssistantLive(answer.id)
  }

  #restoreStatus(status: RunStatus | undefined) {
    const { chat, run, reducer } = this.#parts
    if (isBusy(status)) return run.markBusy(status)
    if (status !== "idle" || !run.running) return
    reducer.finalizePendingAssistant()
    chat.presentation.complete(chat.ref)
    run.activeRunSessionID = ""
    run.markIdle()
  }

  /** A chat that turns out idle sends its next queued prompt. */
  #applyLateStatus(status: RunStatus) {
    const wasRunning = this.#parts.run.running
    this.#restoreStatus(status)
    if (status === "idle") void this.#parts.controller.sendNext()
    else if (!wasRunning) this.#resumeStreamingAnswer()
  }
}
