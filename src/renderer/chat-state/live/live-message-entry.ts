// What the live events said of one message, each stamped with the overlay's revision, and the rules by which that
// meets a history snapshot: an event newer than the snapshot's request wins, an older one loses.
import type { ChatRole } from "../../../bridge/records/chat.ts"
import type { RunEventOf } from "../../../bridge/records/run-event.ts"
import { blocksHaveSettledCompaction, isSettledCompaction, visibleText } from "../messages/content.ts"
import type { PresentedBlock, PresentedMessage } from "../presented-message.ts"
import type { MessageRunEvent } from "../run-events.ts"
import { appendLiveText, isStreamed, prependHistoryText, type StreamedBlock } from "./streamed-text.ts"

export interface OverlayMergeOptions {
  /** Parts that an earlier snapshot brought and this one lacks are gone. */
  replace?: boolean
  /** The checkpoint taken before the snapshot was requested. */
  since?: number | undefined
  /** A part known only from deltas continues the snapshot's text. */
  appendDeltas?: boolean
  /** The run goes on: streamed text is merged into the snapshot's, whatever its revision. */
  preserveLiveParts?: boolean
}

export class LiveMessageEntry {
  role: ChatRole | undefined
  summary = false
  #completed = false
  #failed = false
  #eventRole: number | undefined
  readonly #parts = new Map<string, PresentedBlock>()
  readonly #eventParts = new Map<string, number>()
  readonly #removedParts = new Map<string, number>()
  /** All delta text since the part last came whole. */
  readonly #streamedDeltas = new Map<string, Pick<StreamedBlock, "type" | "text">>()
  readonly #deltaOnlyParts = new Set<string>()
  /** Parts whose snapshot already held more than was streamed: the next deltas repeat what they show. */
  readonly #aheadOfStream = new Set<string>()
  #historyParts = new Set<string>()

  get parts() {
    return [...this.#parts.values()]
  }

  part(id: string) {
    return this.#parts.get(id)
  }

  isRemoved(id: string) {
    return this.#removedParts.has(id)
  }

  /** The history shows a finished compaction as one assistant message; late events of its request must not undo it. */
  refuses(event: MessageRunEvent) {
    if (event.type === "message-role") return event.role === "user" && blocksHaveSettledCompaction(this.parts)
    if (event.type !== "message-part" || event.block.type !== "compaction") return false
    return event.block.status === "running" && blocksHaveSettledCompaction(this.parts, event.block.id)
  }

  record(event: MessageRunEvent, revision: number) {
    switch (event.type) {
      case "message-role":
        this.#setRole(event, revision)
        this.summary = event.summary === true
        return
      case "message-part":
        this.#forgetDeltas(event.block.id)
        this.#removedParts.delete(event.block.id)
        this.#parts.set(event.block.id, event.block)
        this.#eventParts.set(event.block.id, revision)
        return
      case "message-part-removed":
        this.#forgetDeltas(event.partID)
        this.#removedParts.set(event.partID, revision)
        this.#parts.delete(event.partID)
        this.#eventParts.delete(event.partID)
        return
      case "assistant-delta":
        return this.#recordDelta(event, revision)
    }
  }

  mergeHistory(message: PresentedMessage, options: OverlayMergeOptions) {
    const { since } = options
    const liveRoleWins = since !== undefined && (this.#eventRole ?? 0) > since
    if (!liveRoleWins || blocksHaveSettledCompaction(message.blocks)) this.#setRole(message, undefined)

    const ids = new Set(message.blocks.map(({ id }) => id))
    if (options.replace) {
      for (const id of this.#historyParts) if (!ids.has(id) && !this.#eventParts.has(id)) this.#parts.delete(id)
    }
    this.#historyParts = options.replace ? ids : new Set([...this.#historyParts, ...ids])
    for (const block of message.blocks) this.#mergeBlock(block, options)

    if (since === undefined) return
    for (const [id, revision] of this.#eventParts) if (revision <= since && ids.has(id)) this.#eventParts.delete(id)
    for (const [id, revision] of this.#removedParts)
      if (revision <= since && !ids.has(id)) this.#removedParts.delete(id)
  }

  changedAfter(since: number) {
    const revisions = [this.#eventRole ?? 0, ...this.#eventParts.values(), ...this.#removedParts.values()]
    return revisions.some((revision) => revision > since)
  }

  /** The history's message with the live state laid over it. */
  project({ completed: _completed, failed: _failed, ...message }: PresentedMessage): PresentedMessage {
    const known = message.blocks.flatMap((block) => (this.isRemoved(block.id) ? [] : (this.part(block.id) ?? block)))
    const newIDs = [...this.#eventParts.keys()].filter((id) => !message.blocks.some((block) => block.id === id))
    return this.#present(message, [...known, ...newIDs.flatMap((id) => this.part(id) ?? [])])
  }

  /** A message that no history holds yet. A compaction's summary never shows on its own. */
  projectAlone(id: string): PresentedMessage | undefined {
    if (!this.role || this.summary || this.#parts.size === 0) return undefined
    return this.#present({ id, role: this.role }, this.parts)
  }

  #present(message: Pick<PresentedMessage, "id" | "role">, blocks: PresentedBlock[]): PresentedMessage {
    return {
      ...message,
      role: this.role ?? message.role,
      ...(this.#completed && { completed: true }),
      ...(this.#failed && { failed: true }),
      text: visibleText(blocks),
      blocks,
    }
  }

  #setRole(from: Pick<PresentedMessage, "role" | "completed" | "failed">, revision: number | undefined) {
    this.role = from.role
    this.#completed = from.completed === true
    this.#failed = from.failed === true
    this.#eventRole = revision
  }

  #forgetDeltas(id: string) {
    this.#streamedDeltas.delete(id)
    this.#deltaOnlyParts.delete(id)
    this.#aheadOfStream.delete(id)
  }

  #recordDelta({ partID: id, partType, delta }: RunEventOf<"assistant-delta">, revision: number) {
    if (!id || this.isRemoved(id)) return
    const part = this.part(id)
    if (!part) this.#deltaOnlyParts.add(id)
    const type = partType ?? part?.type ?? "text"
    if (type === "text" || type === "reasoning") {
      const before = this.#streamedDeltas.get(id)
      const streamed = (before?.type === type ? before.text : "") + delta
      this.#streamedDeltas.set(id, { type, text: streamed })
      const shown = isStreamed(part) && part.type === type ? part.text : ""
      const text = this.#aheadOfStream.has(id) ? this.#catchUp(id, shown, streamed, delta) : shown + delta
      const time = part?.type === "reasoning" ? part.time : ""
      this.#parts.set(id, type === "text" ? { id, type, text } : { id, type, text, running: true, time })
    }
    if (this.#parts.has(id)) this.#eventParts.set(id, revision)
  }

  #catchUp(id: string, shown: string, streamed: string, delta: string) {
    if (shown.startsWith(streamed)) return shown
    this.#aheadOfStream.delete(id)
    return streamed.startsWith(shown) ? streamed : shown + delta
  }

  #mergeBlock(block: PresentedBlock, { since, appendDeltas, preserveLiveParts }: OverlayMergeOptions) {
    const { id } = block
    const revision = this.#eventParts.get(id)
    const streamed = this.#streamedDeltas.get(id)
    if (preserveLiveParts && revision !== undefined && streamed) {
      this.#parts.set(id, appendLiveText(block, streamed))
      this.#deltaOnlyParts.delete(id)
      if (isStreamed(block) && block.text.startsWith(streamed.text)) this.#aheadOfStream.add(id)
      return
    }
    const liveWins = revision !== undefined && (since === undefined || revision > since) && !isSettledCompaction(block)
    if (!liveWins) {
      if (this.isRemoved(id)) return
      this.#eventParts.delete(id)
      this.#forgetDeltas(id)
      this.#parts.set(id, block)
      return
    }
    const live = this.part(id)
    if (live && appendDeltas && (since !== undefined || preserveLiveParts) && this.#deltaOnlyParts.delete(id)) {
      this.#parts.set(id, prependHistoryText(block, live))
    }
  }
}
