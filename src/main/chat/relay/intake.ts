// What happens to a frame as it arrives, before its run event waits for the next flush.
import type { ProjectRunEvent } from "../../../bridge/records/run-event.ts"
import { canonicalConfigFiles } from "../../config-files/config-file.ts"
import type { ServerHandle } from "../../server/handle.ts"
import { refuseInvalidRequest } from "../client/interactions.ts"
import { fieldsOf, stringOf, textOf } from "../model/loose.ts"
import { type Frame, parseServerEvent, toRunEvent } from "../model/run-event.ts"
import { RunEventBatch } from "./batch.ts"
import { createContextUsageFeed } from "./context-usage-feed.ts"
import { Delivery } from "./delivery.ts"
import { Runs } from "./runs.ts"
import { writeDebugDiagnostic } from "./stream-diagnostics.ts"
import type { Subscription } from "./subscription.ts"

const tellsOfSettingsFile = ({ type, properties }: Frame) =>
  type === "file.watcher.updated" && canonicalConfigFiles.some((name) => stringOf(properties.file)?.endsWith(name))

/** The context was full. Mostly a compaction follows, and the run goes on. */
const tellsOfFullContext = ({ type, properties }: Frame) =>
  type === "session.error" && fieldsOf(properties.error).name === "ContextOverflowError"

/** The next frame is handled only when this one is done. */
export type HandleFrame = (server: ServerHandle, data: string) => Promise<void>

export function createIntake(subscription: Subscription): HandleFrame {
  const runs: Runs = new Runs(subscription, (sessionID) => delivery.forgetSession(sessionID))
  const delivery = new Delivery(subscription, runs)
  const batch = new RunEventBatch(subscription.signal, (event, server) => delivery.deliver(server, event))
  const sendContextUsage = createContextUsageFeed(subscription)
  /** By session. Each is a failure only if the run ends with it. */
  const overflows = new Map<string, ProjectRunEvent>()

  /** A request that gave no event is one that can't be shown. */
  const refusal = (server: ServerHandle, { type, properties }: Frame) => {
    const kind = type === "question.asked" ? "question" : type === "permission.asked" && "permission"
    return kind ? refuseInvalidRequest(server, subscription, kind, properties) : undefined
  }

  const observe = (server: ServerHandle, event: ProjectRunEvent) => {
    if (event.type === "event-stream-connected") {
      runs.follow(server)
      void runs.reconcile(server)
    }
    if (event.type === "error" && event.sessionID) runs.noteFailure(event.sessionID)
    if (event.type === "session-status" && event.status !== "idle") {
      runs.noteActivity(event.sessionID)
      batch.dropIdleStatus(event.sessionID)
    }
  }

  const take = (server: ServerHandle, event: ProjectRunEvent) => {
    observe(server, event)
    batch.enqueue(event, server)
  }

  return async (server, data) => {
    const frame = parseServerEvent(data)
    if (!frame) return
    // An edit by hand can forbid something, which then counts for the work that is under way too.
    if (tellsOfSettingsFile(frame)) void subscription.approvalModes.get(server, subscription).catch(() => {})
    const sessionID = textOf(frame.properties.sessionID)
    if (frame.type === "message.updated" && sessionID) {
      void sendContextUsage(server, sessionID, fieldsOf(frame.properties.info))
    }

    const mapped = toRunEvent(frame, subscription.workspace)
    writeDebugDiagnostic(subscription.writeDiagnostic, frame, mapped)
    const event = mapped ?? refusal(server, frame)
    if (!event) return
    if (sessionID && tellsOfFullContext(frame)) return void overflows.set(sessionID, event)
    if (event.type === "session-status") {
      const overflow = overflows.get(event.sessionID)
      overflows.delete(event.sessionID)
      if (overflow && event.status === "idle") take(server, overflow)
    }
    take(server, event)
  }
}
