// How a control plane and the server of a workspace keep one history of their sessions.
import { JsonMap } from "@zodezidez/schema/base"
import * as Event from "@zodezidez/schema/event"
import { SessionID } from "@zodezidez/schema/session-id"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"

const query = WorkspaceRoutingQuery
/**
 * A position in an aggregate's history: 0 passes, while -1 and 1.5 are refused when the body is
 * decoded. The same check guards the events themselves and the positions that a caller reports in
 * HistoryPayload. A reported 0 means that event 0 is already held, so a caller that holds nothing
 * of an aggregate has to leave its key out.
 */
const seq = Schema.Int.check(Schema.isGreaterThanOrEqualTo(0))
/**
 * Plain fields and not a Struct, so that both event shapes below can spread them. A change here
 * alters the body of replay and the answer of history together.
 */
const event = { seq, type: Schema.String, data: JsonMap }

/**
 * Names the aggregate `aggregateID`, where HistoryEvent has `aggregate_id`. Rows read from history
 * need that key renamed before they can be sent to replay.
 */
const ReplayEvent = Schema.Struct({ id: Event.ID, aggregateID: Schema.String, ...event })
/**
 * An empty list fails to decode, so a handler can count on a first event. Whether the events share
 * an aggregate or follow each other without gaps is not checked by this schema.
 */
const ReplayPayload = Schema.Struct({ directory: Schema.String, events: Schema.NonEmptyArray(ReplayEvent) })
const ReplayResponse = Schema.Struct({ sessionID: Schema.String })
const SessionPayload = Schema.Struct({ sessionID: SessionID })
/** For each aggregate, the last event that the caller holds. */
const HistoryPayload = Schema.Record(Schema.String, seq)
const HistoryEvent = Schema.Struct({ id: Event.ID, aggregate_id: Schema.String, ...event })

/**
 * The answer of history is one flat list over all aggregates, and each row names its own. With
 * events 0 to 6 in `a` and 0 to 2 in `b`, the body { a: 4 } asks for 5 and 6 of `a` and all three
 * of `b`.
 */
export const SyncApi = instanceApi(
  HttpApiGroup.make("sync")
    .annotateMerge(OpenApi.annotations({ title: "sync", description: "Experimental HttpApi sync routes." }))
    .add(
      HttpApiEndpoint.post("start", "/sync/start", {
        query,
        success: Schema.Boolean.annotate({ description: "Workspace sync started" }),
      }).annotateMerge(
        describe(
          "sync.start",
          "Start workspace sync",
          "Start sync loops for workspaces in the current project that have active sessions.",
        ),
      ),
      HttpApiEndpoint.post("replay", "/sync/replay", {
        query,
        payload: ReplayPayload,
        success: ReplayResponse.annotate({ description: "Replayed sync events" }),
      }).annotateMerge(
        describe("sync.replay", "Replay sync events", "Validate and replay a complete sync event history."),
      ),
      HttpApiEndpoint.post("steal", "/sync/steal", {
        query,
        payload: SessionPayload,
        success: SessionPayload.annotate({ description: "Session stolen into workspace" }),
      }).annotateMerge(
        describe(
          "sync.steal",
          "Steal session into workspace",
          "Update a session to belong to the current workspace through the sync event system.",
        ),
      ),
      HttpApiEndpoint.post("history", "/sync/history", {
        query,
        payload: HistoryPayload,
        success: Schema.Array(HistoryEvent).annotate({ description: "Sync events" }),
      }).annotateMerge(
        describe(
          "sync.history.list",
          "List sync events",
          "List sync events for all aggregates. Keys are aggregate IDs the client already knows about, values are the last known sequence ID. Events with seq > value are returned for those aggregates. Aggregates not listed in the input get their full history.",
        ),
      ),
    ),
)
