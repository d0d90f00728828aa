// The state of one open chat, for its owner: the app controller or a side chat's tab. Switching chats reuses it.
import { runEventFanout } from "../state/run-event-fanout.ts"
import { ChatControls } from "./chat-controls.ts"
import type { ChatSessionOptions } from "./open-chat.svelte.ts"
import type { OpenChatRequest } from "./session/chat-opener.svelte.ts"
import { type ChatParts, createChatParts } from "./session/chat-parts.ts"
import { keepShown } from "./shown-chats.ts"

export class ChatSessionController extends ChatControls {
  readonly #parts: ChatParts
  #stopListening: (() => void) | undefined

  constructor(options: ChatSessionOptions) {
    const parts = createChatParts(options)
    super(parts)
    this.#parts = parts
  }

  /** Follows run events from now on. The owner holds the project's stream open (`subscribeWorkspaceEvents`). */
  start() {
    if (this.#parts.chat.destroyed) return
    this.#stopListening?.()
    const leave = keepShown(this.#parts.chat)
    const stop = runEventFanout(this.#parts.router.handle)
    this.#stopListening = () => {
      stop()
      leave()
    }
  }

  /** `workspace()` of the options must already answer the chat's project. Fails when the history cannot be loaded. */
  open(request: OpenChatRequest) {
    return this.#parts.opener.open(request)
  }

  /** Starts a new chat. What was typed stays in the draft. */
  reset() {
    if (!this.#parts.chat.destroyed) this.#parts.opener.startNewChat()
  }

  refreshContextUsage() {
    return this.#parts.contextUsage.refresh()
  }

  destroy() {
    this.#stopListening?.()
    this.#stopListening = undefined
    this.#parts.opener.destroy()
  }
}
