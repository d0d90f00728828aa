// Moves a session into a workspace, or back to its project. Only one server may write a session's history at a time, so
// the order matters: the source stops, its last events arrive, the destination accepts, and only then the owner changes.
import { errorMessage } from "@zodezidez/core/util/error-format"
import type { SessionID } from "@zodezidez/schema/session-id"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Cause, Effect } from "effect"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Session from "../session/session.ts"
import type { WorkspaceAdapterRuntime } from "./adapter-runtime.ts"
import type { Departures } from "./departures.ts"
import { SessionEventsNotFoundError, TransportError, WorkspaceNotFoundError } from "./errors.ts"
import type { EventLog } from "./event-log.ts"
import type { Replica } from "./replica.ts"
import * as RunningTurns from "./running-turns.ts"
import * as WarpChanges from "./warp-changes.ts"
import { refused } from "./warp-changes.ts"
import type { Info, SessionWarpInput } from "./workspace-record.ts"
import { quickRequest, type RemoteTarget, request } from "./workspace-server.ts"

/** How many events one request carries. */
const BATCH = 10

/** Each generation has its own. */
const stopRoutes = (sessionID: SessionID) => {
  const id = encodeURIComponent(sessionID)
  return [`/session/${id}/abort`, `/api/session/${id}/interrupt`]
}

interface Parts {
  readonly get: (id: WorkspaceID) => Effect.Effect<Info | undefined>
  readonly adapters: WorkspaceAdapterRuntime
  readonly log: EventLog
  readonly replica: Replica
  readonly departures: Departures
}

export const make = Effect.fnUntraced(function* ({ get, adapters, log, replica, departures }: Parts) {
  const events = yield* EventV2Bridge.Service
  const sessions = yield* Session.Service
  const turns = yield* RunningTurns.make
  const carryChanges = yield* WarpChanges.make

  const locate = (workspace: Info) => Effect.map(adapters.target(workspace), (target) => ({ ...workspace, target }))

  const findDestination = Effect.fnUntraced(function* (workspaceID: WorkspaceID) {
    const workspace = yield* get(workspaceID)
    if (workspace) return yield* locate(workspace)
    return yield* new WorkspaceNotFoundError({ message: `Workspace not found: ${workspaceID}`, workspaceID })
  })

  /** A source that is gone must not hold its sessions for ever, so its failures are only logged. */
  const leave = (source: Info, sessionID: SessionID, ids: ReadonlyArray<SessionID>) =>
    Effect.gen(function* () {
      const { id, target } = yield* locate(source)
      if (target.type === "local") return yield* turns.stopIn(target.directory, ids)
      const answers = yield* Effect.forEach(ids.flatMap(stopRoutes), (path) => quickRequest(target, path, {}))
      yield* replica.syncHistory(id, target)
      const refusal = answers.find(({ ok }) => !ok)
      if (refusal) return yield* refused(`stop session ${sessionID} in`, sessionID, id, refusal)
    }).pipe(
      Effect.catchCause((cause) => {
        const error = errorMessage(Cause.squash(cause))
        return Effect.logWarning("session warp final source sync failed", { workspaceID: source.id, sessionID, error })
      }),
    )

  const handOver = Effect.fnUntraced(function* (sessionID: SessionID, workspace: Info, target: RemoteTarget) {
    const { id } = workspace
    // Read batch by batch, so that a title or a summary that is written meanwhile goes along.
    let sent = -1
    for (;;) {
      const batch = yield* log.after(sessionID, sent, BATCH)
      if (batch.length === 0) break
      const answer = yield* request(target, "/sync/replay", { directory: workspace.directory ?? "", events: batch })
      if (!answer.ok) return yield* refused(`warp session ${sessionID} into`, sessionID, id, answer)
      sent = batch.at(-1)!.seq
    }
    const answer = yield* request(target, "/sync/steal", { sessionID })
    if (!answer.ok) return yield* refused(`steal session ${sessionID} into`, sessionID, id, answer)

    // The other server has written the session's next event, which names the workspace. One from here would part the logs.
    yield* events.claim(sessionID, id)
    yield* replica.syncHistory(id, target, { [sessionID]: sent })
    if ((yield* sessions.get(sessionID)).workspaceID === id) return
    return yield* new TransportError({ message: `The history of session ${sessionID} differs in workspace ${id}` })
  })

  return Effect.fn("Workspace.sessionWarp")(function* ({ workspaceID, sessionID, copyChanges }: SessionWarpInput) {
    const destination = workspaceID === null ? undefined : yield* findDestination(workspaceID)
    if (destination?.target.type === "remote" && (yield* log.last(sessionID)) < 0) {
      return yield* new SessionEventsNotFoundError({ message: `No events found for session: ${sessionID}`, sessionID })
    }
    const session = yield* sessions.get(sessionID)
    const source = session.workspaceID && (yield* get(session.workspaceID))

    const running = yield* turns.stop(session)
    if (source) yield* leave(source, sessionID, running)
    if (source && copyChanges) yield* carryChanges(sessionID, yield* locate(source), destination)

    // Read again, since the source's last events may have begun a subagent. The session itself moves last, so a warp
    // that fails on the way can be repeated.
    const moving = yield* turns.family(session)
    if (source) yield* departures.add(source.id, moving)
    for (const id of moving) {
      if (destination?.target.type === "remote") yield* handOver(id, destination, destination.target)
      else {
        yield* events.claim(id, destination?.id ?? session.projectID)
        yield* sessions.setWorkspace({ sessionID: id, workspaceID: destination?.id })
      }
    }
  })
})
