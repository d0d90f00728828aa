// The queries and answers of the session routes.
import { AbsolutePath, NonNegativeInt, optional, PositiveInt, RelativePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import * as Session from "@zodezidez/schema/session"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Schema } from "effect"
import { Order } from "../cursors.ts"

/**
 * Holds the schemas of what the session routes accept in their queries and send back. The list of
 * sessions is paged by opaque cursors in both directions, while history is paged by event number,
 * with a flag that tells whether more follows. History and the live event stream share the same
 * starting field, so a client can move from one to the other with the number it already has.
 */
const Cursor = Schema.String.annotate({ identifier: "SessionsCursor" })

/**
 * With optionalKey a field may be left out, but a present one must be valid. The schema fills in
 * no defaults: an absent limit or order reaches the handler as absent. The limit must be at least
 * 1 and has no upper bound here, unlike that of the history.
 */
export const SessionsQuery = Schema.Struct({
  workspace: Schema.optionalKey(WorkspaceID),
  limit: Schema.optionalKey(
    PositiveInt.annotate({ description: "Maximum number of sessions to return. Defaults to the newest 50 sessions." }),
  ),
  order: Schema.optionalKey(
    Order.annotate({
      description: "Session order for the first page. Use desc for newest first or asc for oldest first.",
    }),
  ),
  search: Schema.optionalKey(Schema.String),
  directory: Schema.optionalKey(AbsolutePath),
  project: Schema.optionalKey(ProjectID),
  subpath: Schema.optionalKey(RelativePath),
  cursor: Schema.optionalKey(
    Schema.String.annotate({
      description: "Opaque pagination cursor returned as cursor.previous or cursor.next in the previous response.",
    }),
  ),
}).annotate({ identifier: "SessionsQuery" })

export const SessionsResponse = Schema.Struct({
  data: Schema.Array(Session.Info),
  cursor: Schema.Struct({ previous: optional(Cursor), next: optional(Cursor) }),
}).annotate({ identifier: "SessionsResponse" })

export const SessionActive = Schema.Struct({ type: Schema.Literal("running") }).annotate({
  identifier: "SessionActive",
})

/** `after` is the number of the last event that the client has. */
export const EventQuery = Schema.Struct({ after: Schema.optionalKey(NonNegativeInt) })

/**
 * Accepts 1 to 100. PositiveInt refuses 0, and the added check refuses 101 rather than lowering it
 * to 100.
 */
export const SessionHistoryLimit = PositiveInt.check(Schema.isLessThanOrEqualTo(100))
/**
 * Spreading the fields keeps `after` under the same rule as in the event stream: it may be absent,
 * and 0 is valid.
 */
export const HistoryQuery = Schema.Struct({ limit: Schema.optionalKey(SessionHistoryLimit), ...EventQuery.fields })

export const SessionHistory = Schema.Struct({
  data: Schema.Array(Session.Event.Durable),
  hasMore: Schema.Boolean,
}).annotate({ identifier: "SessionHistory" })
