// Answers the routes for keeping one history of sessions with a control plane.
import { Effect, Stream } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as EventLog from "../../control-plane/event-log.ts"
import * as Workspace from "../../control-plane/workspace.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import * as EventV2Bridge from "../../event-v2-bridge.ts"
import * as Session from "../../session/session.ts"
import { badRequest } from "../errors.ts"
import { SyncApi } from "../groups/sync.ts"

export const syncHandlers = HttpApiBuilder.group(
  SyncApi,
  "sync",
  Effect.fnUntraced(function* (handlers) {
    const bridge = yield* EventV2Bridge.Service
    const sessions = yield* Session.Service
    const workspaces = yield* Workspace.Service
    // Built once for the group, so all calls of `history` share one log.
    const log = yield* EventLog.make

    return handlers.handleAll({
      start: Effect.fn("SyncHttpApi.start")(function* () {
        // The project is taken from the instance that the request belongs to; the client can't
        // name another one.
        yield* workspaces.startWorkspaceSyncing((yield* InstanceState.context).project.id)
        return true
      }),
      replay: Effect.fn("SyncHttpApi.replay")(function* ({ payload: { directory, events } }) {
        // The destructuring and the `!` below rely on the payload holding at least one event.
        // Events with `seq` 4, 5 and 6 are logged as 3 events, first 4, last 6, under the session
        // of the first one.
        const [{ aggregateID: sessionID, seq: first }] = events
        const fields = { sessionID, events: events.length, first, last: events.at(-1)!.seq }
        yield* Effect.logInfo("sync replay requested", { ...fields, directory })
        // The owner is the workspace of this request. If the replay fails, the second log line is
        // never reached, so a "requested" without a "complete" marks a replay that did not finish.
        yield* bridge.replayAll(events, { ownerID: yield* InstanceState.workspaceID, strictOwner: true })
        yield* Effect.logInfo("sync replay complete", fields)
        return { sessionID }
      }),
      steal: Effect.fn("SyncHttpApi.steal")(function* ({ payload: { sessionID } }) {
        const workspaceID = yield* InstanceState.workspaceID
        // Checked before the write, since without a workspace there is nobody to hand the session
        // to.
        if (!workspaceID) return yield* Effect.fail(badRequest("The request belongs to no workspace"))
        yield* sessions.setWorkspace({ sessionID, workspaceID })
        yield* Effect.logInfo("sync session stolen", { sessionID, workspaceID })
        return { sessionID }
      }),
      history: Effect.fn("SyncHttpApi.history")(function* ({ payload }) {
        // The log gives its history as pieces of text that already form JSON, so they are only
        // encoded and never gathered in memory here.
        const body = Stream.encodeText(yield* log.history(payload))
        return HttpServerResponse.stream(body, { contentType: "application/json" })
      }),
    })
  }),
)
