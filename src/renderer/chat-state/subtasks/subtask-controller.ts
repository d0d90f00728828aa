// Feeds the sub-task tracker from run events and histories, and redraws the open chat's task blocks at most once in
// a frame. Learning of a sub-task never waits for the frame.
import { Frame } from "../frame.ts"
import { mapChanged } from "../messages/identity.ts"
import type { OpenChat } from "../open-chat.svelte.ts"
import type { PresentedBlock, PresentedMessage } from "../presented-message.ts"
import { isMessageEvent, type RuntimeEvent } from "../run-events.ts"
import { SubtaskLoader } from "./subtask-loader.ts"
import { SubtaskTracker } from "./subtask-tracker.ts"

export class SubtaskController {
  readonly #chat: OpenChat
  readonly #onDiscovered: () => void
  readonly #tracker = new SubtaskTracker()
  readonly #loader = new SubtaskLoader(this.#tracker, () => this.#changed())
  readonly #redraw = new Frame(() => {
    this.#chat.messages = this.decorateMessages(this.#chat.messages)
    this.#loadMissing()
  })
  #announced = 0

  /** `onDiscovered`: the chat has more sub-tasks than before. */
  constructor(chat: OpenChat, onDiscovered: () => void) {
    this.#chat = chat
    this.#onDiscovered = onDiscovered
  }

  isKnownSession = (sessionID: string) => this.#tracker.isKnownSession(sessionID)

  registerBlock = (block: PresentedBlock) => {
    const decorated = this.#decorate(block)
    this.#announceDiscoveries()
    return decorated
  }

  /** Messages whose sub-tasks did not change stay the same objects. */
  decorateMessages = (messages: PresentedMessage[]) => {
    const decorated = mapChanged(messages, (message) => {
      const blocks = mapChanged(message.blocks, (block) => this.#decorate(block))
      return blocks === message.blocks ? message : { ...message, blocks }
    })
    this.#announceDiscoveries()
    return decorated
  }

  /** An event of any other session of the project; it is held while that is not known as a sub-task. */
  applyEvent(event: RuntimeEvent) {
    if (!isMessageEvent(event) && event.type !== "session-status") return
    this.#tracker.apply(event)
    if (this.isKnownSession(event.sessionID)) this.#changed()
  }

  /** Loads the sub-tasks that are not loaded yet, also those that failed a moment ago. */
  bootstrap() {
    this.#loader.retryNow()
    this.#loadMissing()
  }

  reset() {
    this.#tracker.clear()
    this.#loader.reset()
    this.#redraw.cancel()
    this.#announced = 0
  }

  #decorate(block: PresentedBlock) {
    this.#tracker.registerTask(block)
    return this.#tracker.decorate(block)
  }

  #changed() {
    this.#announceDiscoveries()
    this.#redraw.request()
  }

  #announceDiscoveries() {
    if (this.#announced === this.#tracker.size) return
    this.#announced = this.#tracker.size
    this.#onDiscovered()
    this.#loadMissing()
  }

  #loadMissing() {
    if (this.#chat.session) void this.#loader.loadMissing(this.#chat.session)
  }
}
