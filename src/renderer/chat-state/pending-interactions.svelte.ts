// The questions and permission requests that wait for the user in the open chat and its sub-tasks.
import type { ChatBlock, PermissionReply, PermissionRequest, QuestionRequest } from "../../bridge/records/chat.ts"
import type { SessionRef, WorkspaceTarget } from "../../bridge/records/workspace.ts"
import { playNotificationSound } from "../kit/sound/notification-sounds.ts"
import { desktopApi } from "../state/desktop-api.ts"
import { Latest } from "../state/latest.ts"
import type { OpenChat } from "./open-chat.svelte.ts"
import type { InteractionEvent } from "./run-events.ts"

interface PendingOptions {
  chat: OpenChat
  isSubtask(sessionID: string): boolean
  /** A request was answered or found waiting, so a run may be going on that the page does not know of. */
  onResume(): void
}

type Request = { id: string; sessionID: string }
type RequestRef = SessionRef & { requestID: string }

class PendingInteractionStore<Item extends Request> {
  pending = $state.raw<Item[]>([])
  respondingIDs = $state.raw<string[]>([])
  readonly #options: PendingOptions
  readonly #list: (workspace: WorkspaceTarget) => Promise<Item[]>
  readonly #loads = new Latest()
  readonly #changes = new Latest()

  constructor(options: PendingOptions, list: (workspace: WorkspaceTarget) => Promise<Item[]>) {
    this.#options = options
    this.#list = list
  }

  reset() {
    this.#loads.invalidate()
    this.pending = []
    this.respondingIDs = []
  }

  async restore(): Promise<void> {
    const { session } = this.#options.chat
    if (!session) return this.reset()
    const isLatest = this.#loads.begin()
    const unchanged = this.#changes.watch()
    const listed = await this.#list(session.workspace)
    if (!isLatest()) return
    // An event overtook the answer. Dropping it would also drop the other requests in it, which nobody announces again.
    if (!unchanged()) return this.restore()
    this.pending = listed.filter((request) => this.#isRelated(request))
    this.respondingIDs = this.respondingIDs.filter((id) => this.pending.some((request) => request.id === id))
    if (this.pending.length > 0) this.#options.onResume()
  }

  /** Answers whether the request is new. */
  receive(request: Item) {
    if (!this.#isRelated(request)) return false
    const others = this.pending.filter(({ id }) => id !== request.id)
    const isNew = others.length === this.pending.length
    this.#changes.invalidate()
    this.pending = [...others, request]
    return isNew
  }

  resolve(requestID: string) {
    this.#changes.invalidate()
    this.pending = this.pending.filter(({ id }) => id !== requestID)
    this.#endResponse(requestID)
  }

  async respond(requestID: string, send: (request: RequestRef) => Promise<boolean>) {
    const { chat } = this.#options
    const request = this.pending.find(({ id }) => id === requestID)
    if (!request || this.respondingIDs.includes(requestID)) return
    const stillShown = chat.visit.watch()
    this.respondingIDs = [...this.respondingIDs, requestID]
    const accepted = await send({ workspace: chat.workspace, sessionID: request.sessionID, requestID }).catch(
      (error) => {
        if (stillShown()) chat.onError(error)
        return false
      },
    )
    if (!stillShown()) return
    if (accepted) {
      this.resolve(requestID)
      this.#options.onResume()
    } else {
      this.#endResponse(requestID)
      // The agent server may have withdrawn the request without a word.
      await this.restore().catch(chat.onError)
    }
  }

  #endResponse(requestID: string) {
    this.respondingIDs = this.respondingIDs.filter((id) => id !== requestID)
  }

  #isRelated({ sessionID }: Request) {
    return sessionID === this.#options.chat.sessionID || this.#options.isSubtask(sessionID)
  }
}

export class PendingInteractions {
  readonly questions: PendingInteractionStore<QuestionRequest>
  readonly permissions: PendingInteractionStore<PermissionRequest>
  readonly #chat: OpenChat

  constructor(options: PendingOptions) {
    this.#chat = options.chat
    this.questions = new PendingInteractionStore(options, desktopApi.listPendingQuestions)
    this.permissions = new PendingInteractionStore(options, desktopApi.listPendingPermissions)
  }

  get anyWaiting() {
    return this.questions.pending.length + this.permissions.pending.length > 0
  }

  apply(event: InteractionEvent) {
    switch (event.type) {
      case "question-asked":
        if (this.questions.receive(event.request)) playNotificationSound()
        return
      case "permission-asked":
        // One sound for a burst of parallel tool calls.
        if (this.permissions.receive(event.request) && this.permissions.pending.length === 1) playNotificationSound()
        return
      case "question-resolved":
        return this.questions.resolve(event.requestID)
      case "permission-resolved":
        return this.permissions.resolve(event.requestID)
    }
  }

  /** A tool call that ends takes its requests with it, and the agent server publishes nothing about them. */
  observe(block: ChatBlock) {
    if (block.type !== "tool" || !block.callID || block.status === "pending" || block.status === "running") return
    const requests = [...this.questions.pending, ...this.permissions.pending]
    if (requests.some(({ tool }) => tool?.callID === block.callID)) this.restore()
  }

  answerQuestion(requestID: string, answers: readonly (readonly string[])[]) {
    const copies = answers.map((chosen) => [...chosen])
    return this.questions.respond(requestID, (request) => desktopApi.answerQuestion({ ...request, answers: copies }))
  }

  replyToPermission(requestID: string, reply: PermissionReply) {
    return this.permissions.respond(requestID, (request) => desktopApi.replyToPermission({ ...request, reply }))
  }

  /** The list itself changes through the resolution events that follow. */
  async rejectQuestions() {
    const { workspace } = this.#chat
    await Promise.all(
      this.questions.pending.map(({ id, sessionID }) =>
        desktopApi.rejectQuestion({ workspace, sessionID, requestID: id }),
      ),
    )
  }

  /** Loads both lists again. */
  restore() {
    for (const store of [this.questions, this.permissions]) store.restore().catch(this.#chat.onError)
  }

  reset() {
    this.questions.reset()
    this.permissions.reset()
  }
}
