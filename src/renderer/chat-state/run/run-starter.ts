// Starts a run: sends a prompt, which shows at once as the user's message, or resumes an interrupted turn.
import type { TakenPrompt } from "../../../bridge/records/chat.ts"
import type { SessionRef } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { isAbortError } from "../../state/errors.ts"
import { projectModes } from "../../state/project/project-modes.ts"
import { appendMessage, findMessage, updateMessage } from "../live/message-list.ts"
import { hasCompaction } from "../messages/content.ts"
import { nextClientMessageId } from "../messages/message-id.ts"
import { isUser } from "../messages/turn.ts"
import { hasModel, type ModelSelection } from "../open-chat.svelte.ts"
import { buildPromptParts, copyPrompt, isEmptyPrompt, type PromptContent, promptTitle } from "./prompt.ts"
import type { RunEnding } from "./run-ending.ts"
import type { RunParts } from "./run-parts.ts"

/** One send, as it was when it left. The user may be in another chat by the time it is answered. */
interface Send {
  clientRunID: string
  messageID: string
  target: SessionRef
  directory: string
  title: string
}

export class RunStarter {
  readonly #parts: RunParts
  readonly #ending: RunEnding
  /** Ends the wait of a prompt that has not left yet, by the name of its run. */
  readonly #waits = new Map<string, (reason: Error) => void>()
  /** Failed sends whose prompts only the open transcript holds. */
  readonly #unsent: { send: Send; onLost: () => void }[] = []

  constructor(parts: RunParts, ending: RunEnding) {
    this.#parts = parts
    this.#ending = ending
  }

  canSend(content: PromptContent, selection: ModelSelection) {
    return this.#isFree() && !isEmptyPrompt(content) && hasModel(selection)
  }

  /**
   * True once the host has accepted the prompt. After a failure the prompt stays in the transcript as a local message;
   * `onLost` is called when the user has left that transcript, or leaves it later. Without `onLost` the caller keeps the
   * prompt.
   */
  async submitMessage(composed: PromptContent, selection: ModelSelection, onLost?: () => void) {
    if (!this.canSend(composed, selection)) return false
    const { chat } = this.#parts
    const content = { ...copyPrompt(composed), prompt: composed.prompt.trim() }
    const send = this.#showPrompt(content)
    const { modelID, providerID, reasoningEffort, agentID } = selection
    let answer: TakenPrompt
    try {
      const { arrival } = projectModes(send.target.workspace).approval
      if (arrival) await this.#waitFor(arrival, send)
      answer = await desktopApi.sendPrompt({
        ...send.target,
        ...content,
        messageID: send.messageID,
        clientRunID: send.clientRunID,
        modelID,
        providerID,
        ...(send.title && { title: send.title }),
        ...(reasoningEffort && { reasoningEffort }),
        ...(agentID && { agentID }),
      })
    } catch (error) {
      if (!chat.destroyed) await this.#handleFailure(send, error, onLost)
      return false
    }
    if (!chat.destroyed) this.#admit(send, answer)
    return true
  }

  /** The transcript is about to be dropped. A prompt that a history has shown since did arrive after all. */
  giveUpUnsent() {
    const { chat } = this.#parts
    for (const { send, onLost } of this.#unsent.splice(0)) {
      // A new chat may have got its session since, or its project may no longer be the selected one.
      const shown = [chat.ref, send.target].flatMap((ref) => chat.presentation.messages(ref))
      if (shown.some(({ id, source }) => id === send.messageID && source === "local")) onLost()
    }
  }

  get canResumeInterruptedTask() {
    const { chat, run } = this.#parts
    const last = chat.messages.findLast(({ unsent }) => !unsent)
    if (!chat.session || !chat.messagesLoaded || run.running || chat.reverting || run.isCurrentCompletedTurn)
      return false
    if (!last || hasCompaction(last) || chat.messages.some(({ pending }) => pending)) return false
    return isUser(last) || !last.completed || last.failed === true
  }

  async resumeInterruptedTask() {
    if (!this.#isFree() || !this.canResumeInterruptedTask) return false
    const { chat, run, interactions } = this.#parts
    this.#startRun()
    const sameRun = run.generation.watch()
    try {
      await desktopApi.resumeSession(chat.ref, run.pendingClientRunID)
    } catch (error) {
      if (!sameRun()) return false
      chat.presentation.complete(chat.ref)
      run.activeRunSessionID = ""
      run.markIdle()
      if (!isAbortError(error)) chat.onError(error)
      return false
    }
    if (!sameRun()) return false
    run.pendingClientRunID = ""
    interactions.restore()
    chat.refreshChats()
    return true
  }

  #isFree() {
    const { chat, run } = this.#parts
    return !chat.destroyed && !run.running && !chat.reverting && chat.directory !== ""
  }

  /**
   * Nothing goes out under an approval mode that the user could not see yet. Whether one can be read at all is the host's to
   * say: it refuses a prompt without.
   */
  async #waitFor(mode: Promise<void>, { clientRunID }: Send) {
    const stop = Promise.withResolvers<never>()
    this.#waits.set(clientRunID, stop.reject)
    await Promise.race([mode, stop.promise]).finally(() => this.#waits.delete(clientRunID))
  }

  /** Answers whether the prompt of that run was still here. It is not sent any more. */
  keepBack(clientRunID: string) {
    const stop = this.#waits.get(clientRunID)
    stop?.(new DOMException("Aborted", "AbortError"))
    return stop !== undefined
  }

  #startRun() {
    const { chat, run, reducer, browserCalls } = this.#parts
    run.restart(true)
    run.pendingClientRunID = crypto.randomUUID()
    reducer.resetRunBuffers()
    browserCalls.startFrom(chat.messages)
    chat.presentation.begin(chat.ref)
  }

  #showPrompt(content: PromptContent): Send {
    const { chat, run } = this.#parts
    const id = nextClientMessageId(chat.messages)
    this.#startRun()
    run.pendingUserMessageID = id
    chat.messagesLoaded = false
    const blocks = buildPromptParts(content)
    appendMessage(chat, {
      id,
      role: "user",
      text: content.prompt,
      blocks,
      time: Date.now(),
      source: "local",
      renderKey: id,
    })
    const { ref: target, directory } = chat
    return { clientRunID: run.pendingClientRunID, messageID: id, target, directory, title: promptTitle(content) }
  }

  #admit(send: Send, { sessionID, isStopped }: TakenPrompt) {
    const { chat, run, queue, interactions } = this.#parts
    const session = { workspace: send.target.workspace, sessionID }
    const isNewChat = !send.target.sessionID
    const awaited = run.pendingClientRunID === send.clientRunID
    chat.refreshChats()
    if (awaited) {
      run.pendingClientRunID = ""
      chat.bind(sessionID)
    }
    // If the user has opened another new chat meanwhile, the prompts queued without a session belong to that chat.
    if (isNewChat && chat.session) queue.adoptSession(session)
    if (!chat.is(session)) return chat.reportStatus(isStopped ? "idle" : "busy", session, send.directory)

    // A very short run can settle before its send is answered.
    updateMessage(chat, send.messageID, (message) => (message.source ? { ...message, source: "admitted" } : message))
    if (run.running) run.markBusy("busy")
    if (isNewChat) chat.options.onSessionCreated?.({ sessionID, title: send.title || "Новый чат" })
    interactions.restore()
    if (!isStopped || !awaited) return
    this.#ending.settleSessionWithoutHistory()
    void this.#recoverHistory(send)
  }

  async #handleFailure(send: Send, error: unknown, onLost: (() => void) | undefined) {
    const { chat, run } = this.#parts
    const shown = findMessage(chat, send.messageID)
    // If the prompt has arrived after all, the server's copy takes the place of this one.
    if (shown?.source && onLost) updateMessage(chat, send.messageID, (message) => ({ ...message, unsent: true }))
    // One from the queue still waits there, and would go out twice if it could be sent from here too.
    else if (shown?.source) chat.messages = chat.messages.filter(({ id }) => id !== send.messageID)
    if (shown && onLost) this.#unsent.push({ send, onLost })
    if (run.pendingClientRunID !== send.clientRunID) {
      if (shown) return
      if (!isAbortError(error)) chat.onError(error)
      return onLost?.()
    }
    run.pendingClientRunID = ""
    const sameRun = run.generation.watch()
    if (run.stopExpected) {
      run.stopExpected = false
      // The prompt may never have reached the agent, and then no settlement follows. Without an answer the server is
      // away, and its return ends the run.
      const neverLeft = !chat.session || isAbortError(error)
      const status = neverLeft ? "idle" : await desktopApi.getRunStatus(chat.ref).catch(() => undefined)
      if (status !== "idle" || !sameRun() || !run.running) return
      this.#ending.settleSessionWithoutHistory()
    } else {
      run.markIdle()
      chat.onError(error)
    }
    if (chat.session && sameRun()) await this.#recoverHistory(send)
  }

  async #recoverHistory(send: Send) {
    const { chat, run, history, subtasks } = this.#parts
    const sameRun = run.generation.watch()
    // A second failure would only repeat the first.
    const page = await history.fetchNewest().catch(() => undefined)
    if (!page) return
    chat.refreshChats()
    if (!sameRun()) return
    history.reconcileNewest(page, { pendingUserMessageID: send.messageID })
    run.pendingUserMessageID = ""
    subtasks.bootstrap()
  }
}
