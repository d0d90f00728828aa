// How full the model's context is in the open chat.
import type { ContextUsage } from "../../../bridge/records/chat.ts"
import type { RunEventOf } from "../../../bridge/records/run-event.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { Latest } from "../../state/latest.ts"
import type { OpenChat } from "../open-chat.svelte.ts"

/**
 * Keeps the usage that is shown, from two sources: loads on request and run events. An event or
 * `clear()` invalidates a load under way, so its older answer is dropped when it arrives.
 */
export class ContextUsageStore {
  value = $state.raw<ContextUsage>()
  readonly #chat: OpenChat
  readonly #loads = new Latest()

  constructor(chat: OpenChat) {
    this.#chat = chat
  }

  /**
   * Errors reach the caller here; `refreshInBackground` passes them to the chat instead.
   */
  async refresh() {
    const { destroyed, session, directory } = this.#chat
    if (destroyed || !session || !directory) return
    const isLatest = this.#loads.begin()
    const usage = await desktopApi.getChatContextUsage(session)
    if (isLatest()) this.#set(usage)
  }

  refreshInBackground() {
    this.refresh().catch(this.#chat.onError)
  }

  applyEvent({ type: _type, workspace: _workspace, sessionID: _sessionID, ...usage }: RunEventOf<"context-usage">) {
    this.#loads.invalidate()
    this.#set(usage)
  }

  clear() {
    this.#loads.invalidate()
    this.value = undefined
  }

  /** Only when something that is shown changed. */
  #set(next: ContextUsage | undefined) {
    // Equal message, used, size and cost count as no change: if only `input` goes from 1 to 2, the
    // old object stays and nothing is drawn again.
    const shown = (usage?: ContextUsage) => [usage?.messageID, usage?.used, usage?.size, usage?.cost?.amount].join()
    if (shown(next) !== shown(this.value)) this.value = next
  }
}
