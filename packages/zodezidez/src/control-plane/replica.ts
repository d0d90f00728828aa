// Keeps this server's copy of what happens on the server of a remote workspace: its durable events go into the log, and
// everything that it announces goes on to the bus.
import type { SerializedEvent } from "@zodezidez/core/event"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { isPlainObject } from "@zodezidez/core/util/merge"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Cause, Clock, Effect, Exit } from "effect"
import { type Frame, GlobalBus } from "../bus/global.ts"
import { WorkspaceRef } from "../effect/instance-ref.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import type { Departures } from "./departures.ts"
import { SyncHttpError } from "./errors.ts"
import type { EventLog, SequenceState } from "./event-log.ts"
import { parseSSE, quickRequest, type RemoteTarget, transportError } from "./workspace-server.ts"

type HistoryRow = Omit<SerializedEvent, "aggregateID"> & { readonly aggregate_id: string }
type Payload = { readonly type?: unknown; readonly syncEvent?: SerializedEvent }

/** For so many milliseconds the events of a session that could not be caught up on fetch no history. */
const REST = 30_000

const parseHistory = (text: string): ReadonlyArray<HistoryRow> => {
  const rows: unknown = JSON.parse(text)
  if (!Array.isArray(rows)) throw new Error("The history is no list")
  return rows
}

const parseFrame = (data: string) => {
  try {
    const frame: unknown = JSON.parse(data)
    return isPlainObject(frame) && isPlainObject(frame.payload) ? (frame as unknown as Frame) : undefined
  } catch {
    // Whatever else a stream carries is no event of a server.
    return undefined
  }
}

export const make = Effect.fnUntraced(function* (log: EventLog, departures: Departures) {
  const events = yield* EventV2Bridge.Service

  const replay = (workspaceID: WorkspaceID, event: SerializedEvent) =>
    Effect.exit(events.replay(event, { publish: true, ownerID: workspaceID }))

  /** `arriving` names a session that this server does not count to the workspace yet. */
  const syncHistory = Effect.fn("Workspace.syncHistory")(
    function* (workspaceID: WorkspaceID, target: RemoteTarget, arriving: SequenceState = {}) {
      // Nothing is wanted of the sessions that have left, unless they are back.
      const left = Object.fromEntries((yield* departures.list(workspaceID)).map((id) => [id, Number.MAX_SAFE_INTEGER]))
      const state = { ...left, ...(yield* log.ofWorkspace(workspaceID)), ...arriving }
      const { ok, status, body } = yield* quickRequest(target, "/sync/history", state)
      if (!ok) {
        return yield* new SyncHttpError({ message: `Workspace history HTTP failure: ${status} ${body}`, status, body })
      }
      const passedOver = new Set<string>()
      for (const row of yield* Effect.try({ try: () => parseHistory(body), catch: transportError })) {
        const { id, aggregate_id: aggregateID, seq, type, data } = row
        if (passedOver.has(aggregateID)) continue
        const outcome = yield* replay(workspaceID, { id, aggregateID, seq, type, data })
        if (Exit.isSuccess(outcome)) continue
        passedOver.add(aggregateID)
        const error = errorMessage(Cause.squash(outcome.cause))
        yield* Effect.logWarning("failed to replay history event", { workspaceID, sessionID: aggregateID, seq, error })
      }
    },
    (sync, workspaceID) => Effect.provideService(sync, WorkspaceRef, workspaceID),
  )

  /** Reads an open stream to its end. It fails when a gap can't be filled: the next connection begins with the history. */
  const follow = (workspaceID: WorkspaceID, target: RemoteTarget, stream: Response) => {
    const restingUntil = new Map<string, number>()

    /** Answers whether the log has the event now. */
    const fillGap = Effect.fnUntraced(function* ({ aggregateID, seq }: SerializedEvent) {
      const isGap = Effect.map(log.last(String(aggregateID)), (last) => seq > last + 1)
      const now = yield* Clock.currentTimeMillis
      if (!(yield* isGap) || now < (restingUntil.get(aggregateID) ?? 0)) return false
      yield* syncHistory(workspaceID, target)
      if ((yield* log.last(String(aggregateID))) >= seq) return true
      restingUntil.set(aggregateID, now + REST)
      return false
    })

    const handle = Effect.fnUntraced(function* (data: string) {
      const frame = parseFrame(data)
      if (!frame) return
      const { type, syncEvent } = frame.payload as Payload
      if (type === "server.heartbeat") return
      if (type === "sync" && syncEvent) {
        const outcome = yield* replay(workspaceID, syncEvent)
        if (Exit.isFailure(outcome) && !(yield* fillGap(syncEvent))) {
          const warning = Effect.logWarning("failed to replay global event", outcome.cause)
          return yield* Effect.annotateLogs(warning, { workspaceID })
        }
      }
      try {
        const { directory, project, payload } = frame
        GlobalBus.emit("event", { directory, project, workspace: workspaceID, payload })
      } catch (error) {
        yield* Effect.logWarning("failed to emit global event", { workspaceID, error: errorMessage(error) })
      }
    })

    return Effect.provideService(parseSSE(stream, handle), WorkspaceRef, workspaceID)
  }

  return { syncHistory, follow }
})

export type Replica = Effect.Success<ReturnType<typeof make>>
