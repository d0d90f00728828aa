// A context compaction as it streams. Its block comes with one message and its text with another, the summary
// message; this folds the two into one row, as the history does, and lets the text in at a steady pace.
import type { CompactionBlock } from "../../../bridge/records/chat.ts"
import { Frame } from "../frame.ts"
import { blocksHaveSettledCompaction, withCompactionStatus } from "../messages/content.ts"
import { appendMessage, findMessage, type MessageList, updateMessage, upsertBlock } from "./message-list.ts"

const compactionSummaryCharsPerFrame = 160

type Status = CompactionBlock["status"]

export class LiveCompaction {
  /** Summary message id to compaction message id. */
  readonly summaryParents = new Map<string, string>()
  readonly #list: MessageList
  readonly #onSettled: (messageID: string) => void
  /** Summary text received but not shown yet. */
  readonly #buffer = new Map<string, string>()
  /** Outcomes that came before their compaction message. */
  readonly #early = new Map<string, { summary: string; status: Status }>()
  readonly #frame = new Frame(() => this.#drainFrame())
  #runningMessageID = ""

  constructor(list: MessageList, onSettled: (messageID: string) => void) {
    this.#list = list
    this.#onSettled = onSettled
  }

  applyBlock(id: string, received: CompactionBlock) {
    this.#drain(id)
    const early = this.#early.get(id)
    const block = early ? withCompactionStatus(received, early.summary, early.status) : received
    const running = block.status === "running"
    const shown = findMessage(this.#list, id)
    if (running && shown && blocksHaveSettledCompaction(shown.blocks, block.id)) return

    this.#runningMessageID = running ? id : ""
    this.#early.delete(id)
    if (shown) {
      updateMessage(this.#list, id, () => ({ ...upsertBlock(shown, block), ...(!running && { pending: false }) }))
    } else {
      appendMessage(this.#list, {
        id,
        role: "assistant",
        text: "",
        blocks: [block],
        time: Date.now(),
        pending: running,
      })
    }
    if (!running) this.#onSettled(id)
  }

  appendSummary(id: string, text: string) {
    this.#buffer.set(id, (this.#buffer.get(id) ?? "") + text)
    this.#frame.request()
  }

  replaceSummary(id: string, text: string) {
    this.#drain(id)
    this.#update(id, () => text)
  }

  /** An empty `text` leaves the summary as streamed. */
  settle(id: string, status: Status, text: string) {
    if (this.#runningMessageID === id) this.#runningMessageID = ""
    this.#drain(id)
    if (this.#update(id, (summary) => text || summary, status)) this.#onSettled(id)
  }

  /** The agent goes on working, so the compaction before it is done. */
  settleOnContinuation() {
    updateMessage(this.#list, this.#runningMessageID, (message) => ({
      ...message,
      completed: true,
      pending: false,
      blocks: message.blocks.map((block) =>
        block.type === "compaction" && block.status === "running" ? { ...block, status: "completed" } : block,
      ),
    }))
    this.#runningMessageID = ""
  }

  reset() {
    this.#frame.cancel()
    this.summaryParents.clear()
    this.#buffer.clear()
    this.#early.clear()
    this.#runningMessageID = ""
  }

  #drainFrame() {
    let budget = compactionSummaryCharsPerFrame
    for (const id of this.#buffer.keys()) if (budget > 0) budget -= this.#drain(id, budget)
    if (this.#buffer.size > 0) this.#frame.request()
  }

  /** Shows up to `limit` buffered characters and answers how many. */
  #drain(id: string, limit = Number.POSITIVE_INFINITY) {
    const text = this.#buffer.get(id) ?? ""
    const taken = text.slice(0, limit)
    if (taken.length < text.length) this.#buffer.set(id, text.slice(limit))
    else this.#buffer.delete(id)
    if (taken) this.#update(id, (summary) => summary + taken)
    return taken.length
  }

  #update(id: string, nextSummary: (summary: string) => string, status?: Status) {
    const shown = updateMessage(this.#list, id, (message) => ({
      ...message,
      pending: false,
      blocks: message.blocks.map((block) =>
        block.type === "compaction"
          ? withCompactionStatus(block, nextSummary(block.summary), status ?? block.status)
          : block,
      ),
    }))
    if (!shown) {
      const early = this.#early.get(id) ?? { summary: "", status: "running" }
      this.#early.set(id, { summary: nextSummary(early.summary), status: status ?? early.status })
    }
    return shown
  }
}
