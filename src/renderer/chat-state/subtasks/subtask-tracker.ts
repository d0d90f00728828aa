// What the sub-agents of one chat are doing. Their messages are in child sessions, not in the chat's history; this
// keeps their blocks and statuses and writes them into the task blocks that name them.
import type { RunStatus } from "../../../bridge/records/chat.ts"
import type { RunEventOf } from "../../../bridge/records/run-event.ts"
import { LiveMessageOverlay } from "../live/live-message-overlay.ts"
import { sameItems } from "../messages/identity.ts"
import { isAssistant } from "../messages/turn.ts"
import type { PresentedBlock, PresentedMessage, PresentedToolBlock } from "../presented-message.ts"
import type { MessageRunEvent } from "../run-events.ts"
import { HeldEvents } from "./held-events.ts"

export type SubtaskEvent = MessageRunEvent | RunEventOf<"session-status">

interface Child {
  activity?: Map<string, PresentedBlock>
  status?: RunStatus
  /** Counts the live statuses, so that a loaded one does not replace a newer. */
  statusRevision: number
}

interface Held {
  event: SubtaskEvent
  /** The overlay has it already; a second time would double a delta. */
  recorded: boolean
}

export class SubtaskTracker {
  readonly #children = new Map<string, Child>()
  readonly #overlay = new LiveMessageOverlay()
  readonly #held = new HeldEvents<Held>()
  readonly #decorated = new WeakMap<PresentedBlock, PresentedToolBlock>()

  clear() {
    this.#children.clear()
    this.#overlay.clear()
    this.#held.clear()
  }

  get size() {
    return this.#children.size
  }

  sessionIDs() {
    return [...this.#children.keys()]
  }

  isKnownSession(sessionID: string) {
    return this.#children.has(sessionID)
  }

  /** Learns of the child session that a task block names, and of those in its activity. */
  registerTask(block: PresentedBlock) {
    if (block.type !== "tool" || !block.subtask || this.#children.has(block.subtask.sessionID)) return
    this.#children.set(block.subtask.sessionID, { statusRevision: 0 })
    this.#replay(block.subtask.sessionID)
    for (const nested of block.subtask.activity ?? []) this.registerTask(nested)
  }

  apply(event: SubtaskEvent) {
    const held = { event, recorded: false }
    if (!this.#tryApply(held)) this.#held.hold(event.sessionID, held)
    else if (event.type === "message-role") this.#replay(event.sessionID)
  }

  /** Call before asking for a child's history and status; hand the answers to the function it gives. */
  beginLoad(sessionID: string) {
    const child = this.#children.get(sessionID)
    const since = this.#overlay.checkpoint()
    const statusRevision = child?.statusRevision
    return (history: readonly PresentedMessage[], status: RunStatus | undefined) => {
      if (!child) return
      const messages = this.#overlay.hydrate(sessionID, history, { replace: true, since, appendDeltas: true })
      child.activity = new Map()
      for (const block of messages.filter(isAssistant).flatMap(({ blocks }) => blocks)) this.#show(child, block)
      if (status && child.statusRevision === statusRevision) child.status = status
    }
  }

  /** The block with its child's status and activity; the same object for as long as those stay the same. */
  decorate(block: PresentedBlock, path: readonly string[] = []): PresentedBlock {
    if (block.type !== "tool" || !block.subtask || path.includes(block.subtask.sessionID)) return block
    const { status: _status, activity: own = [], ...link } = block.subtask
    const child = this.#children.get(link.sessionID)
    const status = child?.status
    const activity = [...(child?.activity?.values() ?? own)].map((each) =>
      this.decorate(each, [...path, link.sessionID]),
    )

    const upToDate = [block, this.#decorated.get(block)].find(
      (copy) => copy && copy.subtask?.status === status && sameItems(copy.subtask?.activity ?? [], activity),
    )
    if (upToDate) return upToDate
    const copy = { ...block, subtask: { ...link, ...(status && { status }), ...(activity.length > 0 && { activity }) } }
    this.#decorated.set(block, copy)
    return copy
  }

  /** Roles first: only they tell the sub-agent's text from its prompt. */
  #replay(sessionID: string) {
    const isRole = ({ event }: Held) => event.type === "message-role"
    this.#held.replay(sessionID, (events) =>
      [...events.filter(isRole), ...events.filter((held) => !isRole(held))].filter((held) => !this.#tryApply(held)),
    )
  }

  /** False when the event has to wait: for its session to be known, or for its message's role. */
  #tryApply(held: Held) {
    const { event } = held
    const child = this.#children.get(event.sessionID)
    if (!child) return false
    if (event.type === "session-status") {
      child.status = event.status
      child.statusRevision++
      return true
    }
    // A text part starts empty and so is never announced: its deltas come without a type.
    if (event.type === "assistant-delta" && !["text", "reasoning"].includes(event.partType ?? "text")) return true
    if (!held.recorded) this.#overlay.apply(event)
    held.recorded = true

    if (event.type === "message-role") {
      child.status ??= "busy"
      return true
    }
    if (event.type === "message-part-removed") {
      child.activity?.delete(event.partID)
      return true
    }
    const entry = this.#overlay.entry(event.sessionID, event.messageID ?? "")
    const block = entry?.part((event.type === "message-part" ? event.block.id : event.partID) ?? "")
    if (!block || entry?.role === "user") return true
    if (block.type === "text" && !entry?.role) return false
    child.status ??= "busy"
    this.#show(child, block)
    return true
  }

  #show(child: Child, block: PresentedBlock) {
    if (block.type === "image") return
    child.activity ??= new Map()
    child.activity.set(block.id, block)
    this.registerTask(block)
  }
}
