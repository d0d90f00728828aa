// Collects a subscription's run events and hands them on at most once in a frame of the display. Neighbours that say
// one thing together become one event.
import type { ProjectRunEvent } from "../../../bridge/records/run-event.ts"
import type { ServerHandle } from "../../server/handle.ts"

const RUN_EVENT_FLUSH_FRAME_MS = 16

/** Nothing when both must be delivered. */
function mergeRunEvents(previous: ProjectRunEvent, current: ProjectRunEvent): ProjectRunEvent | undefined {
  // Deltas "Hel" and "lo" of one part become a single "Hello". If one of the four fields differs,
  // both events stay.
  if (previous.type === "assistant-delta" && current.type === "assistant-delta") {
    const names = ["sessionID", "messageID", "partID", "partType"] as const
    const isSamePart = names.every((name) => previous[name] === current[name])
    return isSamePart ? { ...current, delta: previous.delta + current.delta } : undefined
  }
  // The newer event replaces the older one whole; nothing of the earlier block is carried over.
  if (previous.type === "message-part" && current.type === "message-part") {
    const isSameMessage = previous.sessionID === current.sessionID && previous.messageID === current.messageID
    return isSameMessage && previous.block.id === current.block.id ? current : undefined
  }
  if (previous.type === "session-overview-changed" && current.type === "session-overview-changed") {
    return previous.sessionID === current.sessionID ? current : undefined
  }
  return previous.type === "project-files-updated" && current.type === previous.type ? current : undefined
}

type Deliver = (event: ProjectRunEvent, server: ServerHandle) => void

export class RunEventBatch {
  readonly #signal: AbortSignal
  readonly #deliver: Deliver
  #pending: { event: ProjectRunEvent; readonly server: ServerHandle }[] = []
  /**
   * Makes the first delay 0, as no flush has happened yet.
   */
  #lastFlush = Number.NEGATIVE_INFINITY
  #timer: NodeJS.Timeout | undefined

  constructor(signal: AbortSignal, deliver: Deliver) {
    this.#signal = signal
    this.#deliver = deliver
  }

  enqueue(event: ProjectRunEvent, server: ServerHandle) {
    // Only the last waiting event is a candidate, which keeps the order: deltas of parts A, B and
    // A stay three events.
    const last = this.#pending.at(-1)
    const merged = last && mergeRunEvents(last.event, event)
    if (merged) last.event = merged
    else this.#pending.push({ event, server })
    // With a flush at 100 ms, an event at 105 waits 11 ms and one at 130 waits 0. Later events
    // join the timer that is already set.
    const delay = Math.max(0, this.#lastFlush + RUN_EVENT_FLUSH_FRAME_MS - performance.now())
    this.#timer ??= setTimeout(() => this.#flush(), delay)
  }

  /** The session runs again, so an idle status that still waits here is out of date. */
  dropIdleStatus(sessionID: string) {
    // The timer stays set, so a flush may find nothing to deliver.
    this.#pending = this.#pending.filter(
      ({ event }) => !(event.type === "session-status" && event.status === "idle" && event.sessionID === sessionID),
    )
  }

  #flush() {
    // Cleared before delivery, so that an event enqueued meanwhile can set a new timer; otherwise
    // it would wait with nothing to flush it.
    this.#timer = undefined
    this.#lastFlush = performance.now()
    // Empties the queue before the first delivery, so events added during the loop are left for
    // the next flush.
    for (const { event, server } of this.#pending.splice(0)) {
      // Checked for each event, because a delivery may itself lead to an abort; the rest is then
      // dropped.
      if (!this.#signal.aborted) this.#deliver(event, server)
    }
  }
}
