// Applies the open chat's message events to its presented list, right after the overlay recorded them. Text is in the
// list at once, tool blocks with the next frame; both are drawn once in a frame.
import type { TextBlock } from "../../../bridge/records/chat.ts"
import type { RunEventOf } from "../../../bridge/records/run-event.ts"
import { Frame } from "../frame.ts"
import { dropBlankTextBlocks, visibleText, withBlocks } from "../messages/content.ts"
import { mapChanged, sameItems } from "../messages/identity.ts"
import type { PresentedBlock, PresentedMessage } from "../presented-message.ts"
import type { MessageRunEvent } from "../run-events.ts"
import { LiveCompaction } from "./live-compaction.ts"
import type { LiveMessageEntry } from "./live-message-entry.ts"
import { appendMessage, findMessage, growBlock, type MessageList, updateMessage, upsertBlock } from "./message-list.ts"

export interface LiveReducerBindings {
  list: MessageList
  /** What the overlay holds of a message of the open chat. */
  entry(messageID: string): LiveMessageEntry | undefined
  run: { readonly running: boolean; pendingAssistantMessageID: string }
  /** False once the turn is complete, so that a late event opens no new answer. */
  canCreateAssistantMessage(): boolean
  /** Learns of the sub-task that a block names, and answers the block to show. */
  registerBlock(block: PresentedBlock): PresentedBlock
  onCompactionSettled(messageID: string): void
}

export class LiveMessageReducer {
  readonly #bindings: LiveReducerBindings
  readonly #list: MessageList
  readonly #compaction: LiveCompaction
  /** Message id to the ids of its tool blocks that the next frame draws. */
  readonly #queuedTools = new Map<string, Set<string>>()
  readonly #toolFrame = new Frame(() => this.flushPendingPartRenders())

  constructor(bindings: LiveReducerBindings) {
    this.#bindings = bindings
    this.#list = bindings.list
    this.#compaction = new LiveCompaction(bindings.list, bindings.onCompactionSettled)
  }

  apply(event: MessageRunEvent) {
    switch (event.type) {
      case "message-role":
        return this.#applyRole(event)
      case "assistant-delta":
        return this.#appendDelta(event)
      case "message-part":
        return this.#applyPart(event)
      case "message-part-removed":
        return this.#removePart(event)
    }
  }

  markRestoredAssistantLive(messageID: string) {
    updateMessage(this.#list, messageID, (message) => ({ ...message, pending: true, streamingTextSettled: true }))
  }

  /** For a run that ends without a history: what was streamed stays, and none of its steps is in progress any more. */
  finalizePendingAssistant() {
    this.#list.messages = mapChanged(this.#list.messages, (message) =>
      message.pending ? { ...message, pending: false } : message,
    )
    this.#bindings.run.pendingAssistantMessageID = ""
  }

  flushPendingPartRenders() {
    this.#toolFrame.cancel()
    const queued = [...this.#queuedTools]
    this.#queuedTools.clear()
    for (const [messageID, partIDs] of queued) this.#renderTools(messageID, partIDs)
  }

  resetRunBuffers() {
    this.#toolFrame.cancel()
    this.#queuedTools.clear()
    this.#compaction.reset()
  }

  #applyRole({ messageID, role, summary, parentID, completed, failed }: RunEventOf<"message-role">) {
    const parts = this.#bindings.entry(messageID)?.parts ?? []
    if (summary && parentID) {
      const text = visibleText(parts)
      this.#compaction.summaryParents.set(messageID, parentID)
      if (failed || completed) this.#compaction.settle(parentID, failed ? "error" : "completed", text)
      else if (text) this.#compaction.replaceSummary(parentID, text)
    } else if (role === "assistant") {
      for (const part of parts) this.#render(messageID, part)
    }
  }

  #appendDelta({ messageID, partID, delta }: RunEventOf<"assistant-delta">) {
    if (!messageID || !partID) return
    const compactionID = this.#compaction.summaryParents.get(messageID)
    if (compactionID) return this.#compaction.appendSummary(compactionID, delta)
    const part = this.#bindings.entry(messageID)?.part(partID)
    if (part && this.#isAssistant(messageID) && !growBlock(this.#list, messageID, part)) this.#render(messageID, part)
  }

  #applyPart({ messageID, block }: RunEventOf<"message-part">) {
    const compactionID = this.#compaction.summaryParents.get(messageID)
    if (block.type === "compaction") {
      this.#compaction.applyBlock(messageID, block)
    } else if (compactionID) {
      if (block.type === "text") this.#compaction.replaceSummary(compactionID, block.text)
    } else if (block.type === "tool") {
      // Now, not in the frame: a sub-agent may ask for a permission while the window is minimised.
      this.#bindings.registerBlock(block)
      this.#queueTool(messageID, block.id)
    } else if (block.type === "text" && block.compactionContinuation) {
      this.#showContinuation(messageID, block)
    } else if (this.#isAssistant(messageID)) {
      this.#render(messageID, block)
    }
  }

  #removePart({ messageID, partID }: RunEventOf<"message-part-removed">) {
    const shown = findMessage(this.#list, messageID)?.blocks.find(({ id }) => id === partID)
    if (shown?.type === "tool") return this.#queueTool(messageID, partID)
    this.#list.messages = mapChanged(this.#list.messages, (message) => {
      const blocks = message.blocks.filter(({ id }) => id !== partID)
      return blocks.length === message.blocks.length ? message : withBlocks(message, blocks)
    })
  }

  #showContinuation(id: string, block: TextBlock) {
    this.#compaction.settleOnContinuation()
    if (updateMessage(this.#list, id, (message) => upsertBlock(message, block))) return
    appendMessage(this.#list, { id, role: "user", text: block.text, blocks: [block], time: Date.now() })
  }

  #queueTool(messageID: string, partID: string) {
    this.#queuedTools.set(messageID, (this.#queuedTools.get(messageID) ?? new Set<string>()).add(partID))
    this.#toolFrame.request()
  }

  #renderTools(messageID: string, partIDs: Set<string>) {
    if (!this.#isAssistant(messageID)) return
    const parts = this.#bindings.entry(messageID)?.parts ?? []
    const fresh = parts.filter(({ id }) => partIDs.has(id)).map((part) => this.#bindings.registerBlock(part))
    if (updateMessage(this.#list, messageID, (message) => withFreshBlocks(message, partIDs, fresh))) return
    this.#createAssistantMessage(messageID, fresh)
  }

  #render(messageID: string, part: PresentedBlock) {
    const block = this.#bindings.registerBlock(part)
    // A tool call that still waits for its frame came first and must not land behind this block.
    const isNew = () => !findMessage(this.#list, messageID)?.blocks.some(({ id }) => id === block.id)
    if (this.#queuedTools.size > 0 && isNew()) this.flushPendingPartRenders()
    if (updateMessage(this.#list, messageID, (message) => upsertBlock(message, block))) return
    this.#createAssistantMessage(messageID, [block])
  }

  #createAssistantMessage(id: string, blocks: PresentedBlock[]) {
    if (blocks.length === 0 || !this.#bindings.canCreateAssistantMessage()) return
    const { run } = this.#bindings
    run.pendingAssistantMessageID = id
    appendMessage(this.#list, {
      id,
      role: "assistant",
      text: visibleText(blocks),
      blocks,
      time: Date.now(),
      pending: run.running,
      renderKey: id,
    })
  }

  #isAssistant(messageID: string) {
    return (this.#bindings.entry(messageID)?.role ?? findMessage(this.#list, messageID)?.role) === "assistant"
  }
}

/** Each queued block is replaced by its fresh one, or is gone when there is none. */
function withFreshBlocks(message: PresentedMessage, queued: Set<string>, fresh: PresentedBlock[]) {
  const blocks = dropBlankTextBlocks([
    ...message.blocks.flatMap((block) => (queued.has(block.id) ? fresh.filter(({ id }) => id === block.id) : block)),
    ...fresh.filter((block) => !message.blocks.some(({ id }) => id === block.id)),
  ])
  return sameItems(blocks, message.blocks) ? message : withBlocks(message, blocks)
}
