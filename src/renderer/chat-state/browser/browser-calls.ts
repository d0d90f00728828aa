// Which `open_browser` call of a run the in-app browser should open when the run ends.
import type { BrowserTarget } from "../../../bridge/records/chat.ts"
import type { PresentedBlock, PresentedMessage, PresentedToolBlock } from "../presented-message.ts"
import type { MessageRunEvent } from "../run-events.ts"

export type BrowserCall = PresentedToolBlock & { browserTarget: BrowserTarget }

export const hasBrowserTarget = (block: PresentedBlock): block is BrowserCall =>
  block.type === "tool" && block.browserTarget !== undefined

export const browserCallsOf = (messages: readonly PresentedMessage[]) =>
  messages.flatMap(({ blocks }) => blocks.filter(hasBrowserTarget))

const browserTargetBlockIds = (messages: readonly PresentedMessage[]) =>
  new Set(browserCallsOf(messages).map(({ id }) => id))

const latestUnhandledBrowserOpen = (blocks: readonly PresentedBlock[], handled: ReadonlySet<string>) =>
  blocks
    .filter(hasBrowserTarget)
    .findLast(({ id, name, status }) => name === "open_browser" && status === "completed" && !handled.has(id))

export class RunBrowserCalls {
  #known: ReadonlySet<string> = new Set()
  #candidate: BrowserCall | undefined

  /** The calls in `messages` are from before the run. */
  startFrom(messages: readonly PresentedMessage[]) {
    this.#known = browserTargetBlockIds(messages)
    this.#candidate = undefined
  }

  observe(event: MessageRunEvent) {
    if (event.type === "message-part") {
      this.#candidate = latestUnhandledBrowserOpen([event.block], this.#known) ?? this.#candidate
    } else if (event.type === "message-part-removed" && event.partID === this.#candidate?.id) {
      this.#candidate = undefined
    }
  }

  /** The call in the final answer, else the last one seen live. */
  latest(answer: PresentedMessage | undefined) {
    return latestUnhandledBrowserOpen(answer?.blocks ?? [], this.#known) ?? this.#candidate
  }
}
