// What the relay writes to the diagnostics log about the events that pass: kinds and counts, never their contents.
import type { ProjectRunEvent } from "../../../bridge/records/run-event.ts"
import type { DiagnosticCode } from "../../diagnostics/names.ts"
import type { WriteDiagnostic } from "../../diagnostics/record.ts"
import { fieldsOf } from "../model/loose.ts"
import type { Frame } from "../model/run-event.ts"

/**
 * Read once when the module loads, so a later change of the variable has no effect. Values other
 * than "1" leave it off.
 */
export const DEBUG_INTERACTION_EVENTS = process.env.RADAD_DEBUG_EVENTS === "1"

/**
 * Partial, as an event type without a code is simply not written from that table.
 */
type Codes = Partial<Record<ProjectRunEvent["type"], DiagnosticCode>>

const deliveryCodes: Codes = {
  "message-part": "stream-message-part",
  "message-role": "stream-message-metadata",
  "session-status": "stream-session-status",
}

export class DeliveryDiagnostics {
  readonly #write: (code: DiagnosticCode, count?: number) => void
  /** By session: of a part's deltas only the first is written. */
  readonly #announcedParts = new Map<string, Set<string>>()

  constructor(writeDiagnostic: WriteDiagnostic, webContentsID: number) {
    this.#write = (code, count) => writeDiagnostic({ event: "chat-stream", code, count, webContentsID })
  }

  write(event: ProjectRunEvent) {
    const code = deliveryCodes[event.type]
    if (code) this.#write(code)
    // Deltas have no entry in the table above and are handled below, once for each part.
    if (event.type !== "assistant-delta") return
    const parts = this.#announcedParts.get(event.sessionID) ?? new Set()
    // Missing IDs become empty text, so deltas of one session that lack both share a single key
    // and are written once.
    const key = `${event.messageID ?? ""}:${event.partID ?? ""}`
    // The count is the length of the first delta only, not of the whole part. If a part arrives as
    // "Hel" and "lo", one record with count 3 is written.
    if (!parts.has(key)) this.#write("stream-assistant-delta", event.delta.length)
    this.#announcedParts.set(event.sessionID, parts.add(key))
  }

  /**
   * Frees the session's keys. A delta of a known part that comes afterwards is written as a first
   * one again.
   */
  forgetSession(sessionID: string) {
    this.#announcedParts.delete(sessionID)
  }
}

const debugCodes: Codes = {
  "question-asked": "debug-event-question",
  "question-resolved": "debug-event-question",
  "permission-asked": "debug-event-permission",
  "permission-resolved": "debug-event-permission",
  error: "debug-event-error",
  "session-status": "debug-event-session-status",
}

/**
 * The `$` binds only to the session and removal names: any type beginning with "question."
 * matches, but "session.status.x" doesn't.
 */
const shouldDebugServerEvent = ({ type, properties }: Frame) =>
  /^(?:question\.|permission\.|session\.(?:error|status)$|message\.part\.removed$)/.test(type) ||
  (type === "message.updated" && Boolean(fieldsOf(properties.info).error)) ||
  (type === "message.part.updated" && fieldsOf(properties.part).type === "tool")

/**
 * A tool block is tested first, since its event type has no entry in the table. A frame counts as
 * dropped when it is of interest but its event is missing or has no debug code.
 */
function debugCode(frame: Frame, event: ProjectRunEvent | undefined): DiagnosticCode | undefined {
  if (event?.type === "message-part" && event.block.type === "tool") return "debug-event-tool"
  return (event && debugCodes[event.type]) ?? (shouldDebugServerEvent(frame) ? "debug-event-dropped" : undefined)
}

function debugCount(event: ProjectRunEvent | undefined) {
  if (event?.type === "question-asked") return event.request.questions.length
  return event?.type === "permission-asked" ? event.request.patterns.length : undefined
}

/**
 * With the switch off, `code` is false and the frame isn't inspected at all.
 */
export function writeDebugDiagnostic(write: WriteDiagnostic, frame: Frame, event: ProjectRunEvent | undefined) {
  const code = DEBUG_INTERACTION_EVENTS && debugCode(frame, event)
  if (code) write({ event: "chat-stream", code, count: debugCount(event) })
}
