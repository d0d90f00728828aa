// The open chat as the screens see it: its state, read reactively, and what the user can do with it. The main chat
// (`AppController`) and a side chat (`ChatSessionController`) both have this face, so one screen draws either.
import type { PermissionReply, PromptAttachment, StagedDocument } from "../../bridge/records/chat.ts"
import type { PresentedBlock } from "./presented-message.ts"
import { isEmptyPrompt, type PromptContent } from "./run/prompt.ts"
import { chatsWithQueue, type QueuedMessage } from "./run/prompt-queue.svelte.ts"
import type { ChatParts } from "./session/chat-parts.ts"
import { type EditMode, submitEditedMessage } from "./session/edit-message.ts"

export class ChatControls {
  readonly #parts: ChatParts

  constructor(source: ChatParts | ChatControls) {
    this.#parts = source instanceof ChatControls ? source.#parts : source
  }

  // The composer's draft. Its lists are replaced, never changed in place.
  get prompt() {
    return this.#parts.draft.prompt
  }
  set prompt(prompt: string) {
    this.#parts.draft.prompt = prompt
  }
  get attachments() {
    return this.#parts.draft.attachments
  }
  set attachments(attachments: PromptAttachment[]) {
    this.#parts.draft.attachments = attachments
  }
  get stagedDocuments() {
    return this.#parts.draft.stagedDocuments
  }
  set stagedDocuments(stagedDocuments: StagedDocument[]) {
    this.#parts.draft.stagedDocuments = stagedDocuments
  }

  /** Prompts that would go with this view. Those that are queued stay with their chat. */
  get holdsPrompts() {
    const { chat, draft, queue } = this.#parts
    return !isEmptyPrompt(draft) || !queue.isEmptyForNewChat || chat.messages.some(({ unsent }) => unsent)
  }
  /** Prompts that exist nowhere but in this window: here, or queued in any chat. */
  get hasUnsentPrompts() {
    return this.holdsPrompts || chatsWithQueue().length > 0
  }

  /** Empty for a new chat. */
  get sessionID() {
    return this.#parts.chat.sessionID
  }
  /** The transcript starts afresh when this changes. */
  get viewKey() {
    return `${this.sessionID}:${this.#parts.opener.viewRevision}`
  }
  /** The history is loading; the list is empty meanwhile. */
  get opening() {
    return this.#parts.chat.opening
  }
  /** Key the rows by `renderKey ?? id`. */
  get messages() {
    return this.#parts.chat.messages
  }
  get hasOlderMessages() {
    return this.#parts.history.olderCursor !== undefined
  }
  get loadingOlderMessages() {
    return this.#parts.history.loadingOlder
  }
  get running() {
    return this.#parts.run.running
  }
  get reverting() {
    return this.#parts.chat.reverting
  }
  get canRevert() {
    const { chat, run } = this.#parts
    return chat.messagesLoaded && !run.running && !chat.revertedMessageID
  }
  get canResumeTask() {
    return this.#parts.controller.starter.canResumeInterruptedTask
  }
  get queuedMessages(): QueuedMessage[] {
    return this.#parts.queue.currentMessages
  }
  get contextUsage() {
    return this.#parts.contextUsage.value
  }
  get compactingContext() {
    return this.#parts.compaction.compacting
  }
  get canSummarizeContext() {
    return this.#parts.compaction.canSummarize
  }
  get pendingQuestions() {
    return this.#parts.interactions.questions.pending
  }
  get answeringQuestionIDs() {
    return this.#parts.interactions.questions.respondingIDs
  }
  get pendingPermissions() {
    return this.#parts.interactions.permissions.pending
  }
  get replyingPermissionIDs() {
    return this.#parts.interactions.permissions.respondingIDs
  }
  get browserUrl() {
    return this.#parts.browser.url
  }
  get browserTarget() {
    return this.#parts.browser.target
  }
  get browserLaunchID() {
    return this.#parts.browser.launchID
  }
  get browserOpen() {
    return this.#parts.browser.open
  }

  // The operations are bound, so they can be handed on as callbacks. They report their own failures; those that
  // answer a boolean say whether they did their work.

  /** Sends the draft with `extra` after it, or queues it during a run or a revert. */
  submit = (extra?: string) => this.#parts.controller.submit(extra)
  /** Stops the run and then sends the draft with `extra` after it. */
  steer = (extra?: string) => this.#parts.controller.steer(extra)
  stopRun = () => this.#parts.controller.stopRun()
  resumeInterruptedTask = () => this.#parts.controller.starter.resumeInterruptedTask()

  steerQueuedMessage = (id: string) => this.#parts.controller.steerQueuedMessage(id)
  editQueuedMessage = (id: string) => this.#parts.controller.editQueuedMessage(id)
  moveQueuedMessage = (id: string, index: number) => this.#parts.queue.move(id, index)
  removeQueuedMessage = (id: string) => this.#parts.queue.remove(id)

  loadOlderMessages = () => this.#parts.history.loadOlder()
  summarizeContext = () => this.#parts.compaction.summarize()
  revertLastTurn = (messageID: string) =>
    this.#parts.controller.takeBack(() => this.#parts.historyOps.revertLastTurn(messageID))
  submitEditedMessage = (messageID: string, content: PromptContent, mode: EditMode) =>
    this.#parts.controller.takeBack(() => submitEditedMessage(this.#parts, { messageID, content, mode }))

  answerQuestion = (requestID: string, answers: string[][]) =>
    this.#parts.interactions.answerQuestion(requestID, answers)
  replyToPermission = (requestID: string, reply: PermissionReply) =>
    this.#parts.interactions.replyToPermission(requestID, reply)

  openBrowser = (block: PresentedBlock) => this.#parts.browser.openRequest(block, this.#parts.chat.workspace)
  openBrowserUrl = (url: string) => this.#parts.browser.openUrl(url)
  closeBrowser = () => this.#parts.browser.close()
}
