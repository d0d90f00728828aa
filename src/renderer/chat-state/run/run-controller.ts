// What the user does to the open chat's run: submit, queue, steer and stop. It also decides what is sent when a run
// has ended: the steered prompt first, else the next of the queue.
import { desktopApi } from "../../state/desktop-api.ts"
import { isAbortError } from "../../state/errors.ts"
import { projectModes } from "../../state/project/project-modes.ts"
import { isBillingNotice } from "../messages/content.ts"
import { isFinalAnswer } from "../messages/turn.ts"
import { copyPrompt, isEmptyPrompt, type PromptContent } from "./prompt.ts"
import { type QueuedPrompt, toQueuedPrompt } from "./prompt-queue.svelte.ts"
import { RunEnding } from "./run-ending.ts"
import type { RunParts } from "./run-parts.ts"
import { RunStarter } from "./run-starter.ts"

/** A prompt that waits for the run to stop. */
interface SteerRequest {
  prompt: QueuedPrompt
  /** What goes back into the composer on a failure; absent for a prompt from the queue, which stays there. */
  typed?: PromptContent
}

export class RunController {
  readonly starter: RunStarter
  readonly ending: RunEnding
  readonly #parts: RunParts
  #steerRequest: SteerRequest | undefined
  /** The latest stop. Once it is answered, it can't hit a run that follows. */
  #stop: Promise<boolean> | undefined
  /** The queued prompts that go out as soon as the chat has been taken back; absent while it is not being. */
  #held: string[] | undefined

  constructor(parts: RunParts) {
    this.#parts = parts
    this.ending = new RunEnding(parts, () => void this.sendNext())
    this.starter = new RunStarter(parts, this.ending)
  }

  /** Sends the draft with `extra` after it, or queues it during a run or a revert. */
  async submit(extra = "") {
    const { chat, run, draft, queue } = this.#parts
    const content = draft.read(extra)
    const selection = chat.options.model()
    if (run.running || this.#held) {
      const queued = chat.destroyed ? undefined : queue.enqueue(content, selection)
      if (!queued) return false
      draft.clear()
      this.#hold(queued)
      return true
    }
    if (!this.starter.canSend(content, selection)) return false
    const typed = draft.read()
    draft.clear()
    return this.starter.submitMessage(content, selection, () => draft.add(typed))
  }

  /** Stops the run; the draft is sent when it has ended. */
  async steer(extra = "") {
    const { chat, draft } = this.#parts
    const content = draft.read(extra)
    if (!this.#canSteer() || isEmptyPrompt(content)) return false
    const request = { prompt: toQueuedPrompt(content, chat.options.model(), chat.ref), typed: draft.read() }
    draft.clear()
    return this.#stopFor(request)
  }

  async steerQueuedMessage(id: string) {
    const { run, queue } = this.#parts
    const prompt = queue.find(id)
    if (!prompt || queue.isSending(prompt)) return false
    if (this.#hold(prompt)) return true
    if (!run.running) return this.#sendQueued(prompt)
    return this.#canSteer() && this.#stopFor({ prompt })
  }

  /** The queued prompt goes back into the draft, after what is typed there. */
  editQueuedMessage(id: string) {
    const { draft, queue } = this.#parts
    const prompt = queue.find(id)
    if (!prompt || queue.isSending(prompt)) return false
    draft.add(copyPrompt(prompt))
    queue.remove(id)
    return true
  }

  /**
   * Takes the chat back. What the user submits meanwhile is sent when that has ended, before anything that was queued
   * earlier; if the chat stays where it was, it returns to the composer.
   */
  async takeBack(revert: () => Promise<boolean>) {
    if (this.#held) return revert()
    const stillOpen = this.#parts.chat.visit.watch()
    const held: string[] = []
    this.#held = held
    let done = false
    try {
      done = await revert()
      return done
    } finally {
      if (stillOpen()) this.#release(held, done)
    }
  }

  /** A prompt that waits for the run to stop is kept back too, and waits for the user in the queue. */
  async stopRun() {
    if (!this.#steerRequest) return this.#stopNow()
    this.#queueSteeredPrompt()
    return true
  }

  /** True when the stop was confirmed. The run stays running until its settlement. */
  async #stopNow() {
    const { chat, run } = this.#parts
    if (chat.destroyed || !run.running || run.stopRequested || !chat.directory) return false
    run.stopRequested = true
    run.stopExpected = true
    this.#stop = this.starter.keepBack(run.pendingClientRunID) ? Promise.resolve(true) : this.#abort()
    return this.#stop
  }

  /** What the user does meanwhile, such as opening another chat, changes nothing: the run is to end. */
  async #abort() {
    const { chat, run, interactions } = this.#parts
    const { ref } = chat
    const { pendingClientRunID } = run
    const stillOpen = chat.visit.watch()
    const sameRun = run.generation.watch()
    await interactions.rejectQuestions().catch(chat.onError)
    // A rejected question can end the run by itself.
    if (stillOpen() && !(sameRun() && run.running)) return true
    try {
      const isConfirmed = await desktopApi.abortPrompt(ref, pendingClientRunID)
      if (!isConfirmed) throw new Error("Сервер не подтвердил отмену запроса")
      return true
    } catch (error) {
      if (isAbortError(error)) return true
      if (sameRun()) {
        run.stopRequested = false
        run.stopExpected = false
      }
      chat.onError(error)
      return false
    }
  }

  async sendNext(): Promise<void> {
    const stillOpen = this.#parts.chat.visit.watch()
    await this.#stop
    if (!stillOpen()) return
    const steer = this.#steerRequest
    this.#steerRequest = undefined
    if (steer && (await this.#sendSteered(steer))) return
    const [first] = this.#parts.queue.currentMessages
    if (first && !this.#parts.run.stopExpected && this.#answeredWell()) await this.#sendQueued(first)
  }

  handleInstanceDisposed() {
    this.#queueSteeredPrompt()
    this.ending.handleInstanceDisposed()
  }

  /** Before another chat is shown. The draft and the queues stay. */
  leaveChat(next: { sessionID: string; running: boolean }) {
    const { run, reducer, browser, browserCalls } = this.#parts
    this.#queueSteeredPrompt()
    this.#stop = undefined
    this.#held = undefined
    this.starter.giveUpUnsent()
    run.restart(next.running, next.sessionID)
    reducer.resetRunBuffers()
    browserCalls.startFrom([])
    browser.close()
  }

  /** Before a new chat is shown. The draft stays, and takes back what was queued for a chat that has no session. */
  reset() {
    const { draft, queue, browser } = this.#parts
    this.leaveChat({ sessionID: "", running: false })
    for (const prompt of queue.takeSessionless()) draft.add(copyPrompt(prompt))
    browser.reset()
  }

  #hold({ id }: QueuedPrompt) {
    if (!this.#held) return false
    if (!this.#held.includes(id)) {
      this.#parts.queue.move(id, this.#held.length)
      this.#held.push(id)
    }
    return true
  }

  #release(held: readonly string[], isTakenBack: boolean) {
    this.#held = undefined
    if (!isTakenBack) for (const id of held) this.editQueuedMessage(id)
    const [first] = held.flatMap((id) => this.#parts.queue.find(id) ?? [])
    if (first) void this.#sendQueued(first)
  }

  #canSteer() {
    const { chat, run } = this.#parts
    return !chat.destroyed && run.running && !chat.reverting && !this.#steerRequest
  }

  async #stopFor(request: SteerRequest) {
    this.#steerRequest = request
    if (await this.#stopNow()) return true
    if (this.#steerRequest !== request) return false
    this.#steerRequest = undefined
    if (request.typed) this.#parts.draft.add(request.typed)
    return false
  }

  async #sendSteered({ prompt, typed }: SteerRequest) {
    const { draft, queue } = this.#parts
    if (!typed) return queue.find(prompt.id) !== undefined && this.#sendQueued(prompt)
    let givenBack = false
    const giveBack = () => {
      if (!givenBack) draft.add(typed)
      givenBack = true
    }
    const inTranscript = this.starter.canSend(prompt, prompt.selection)
    const sent = await this.starter.submitMessage(prompt, this.#selectionOf(prompt), giveBack)
    if (!sent && (!inTranscript || isEmptyPrompt(draft))) giveBack()
    return sent
  }

  async #sendQueued(prompt: QueuedPrompt) {
    const { chat, queue, run } = this.#parts
    const sent = await queue.send(prompt, () => this.starter.submitMessage(prompt, this.#selectionOf(prompt)))
    // The run may have settled before its send was answered, and found the queue taken.
    if (sent && !run.running && !chat.destroyed) void this.sendNext()
    return sent
  }

  /** The project may have lost the agent since the prompt was typed. */
  #selectionOf({ session, selection }: QueuedPrompt) {
    const agents = projectModes(session.workspace).agents.value
    const isGone = agents && !agents.some(({ id }) => id === selection.agentID)
    return isGone ? { ...selection, agentID: this.#parts.chat.options.model().agentID } : selection
  }

  /** The stop's settlement will not be seen here, so the prompt waits in its chat's queue instead. */
  #queueSteeredPrompt() {
    const { queue } = this.#parts
    const steer = this.#steerRequest
    this.#steerRequest = undefined
    if (steer?.typed) queue.putFirst(steer.prompt)
    else if (steer) queue.moveFirst(steer.prompt.id)
  }

  /** After a turn that was cut short or taken back the queue waits for the user. A billing notice is no answer. */
  #answeredWell() {
    const { revertedMessageID, messages } = this.#parts.chat
    const last = messages.findLast((message) => !isBillingNotice(message))
    return !revertedMessageID && last !== undefined && isFinalAnswer(last)
  }
}
