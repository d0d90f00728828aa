// Sessions as the second-generation engine hands them out. Everything that happens in one is in `Event`.
import { Schema } from "effect"
import * as Agent from "./agent.ts"
import { DateTimeUtcFromMillis, optional, RelativePath } from "./base.ts"
import * as Location from "./location.ts"
import * as Model from "./model.ts"
import { ProjectID } from "./project-id.ts"
import * as Revert from "./revert.ts"
import { SessionID } from "./session-id.ts"
import { TokenUsage } from "./session-message.ts"

export * as Event from "./session-event.ts"
export { SessionID as ID } from "./session-id.ts"

export const Info = Schema.Struct({
  id: SessionID,
  /** The session that started this one for a task of its own. */
  parentID: optional(SessionID),
  projectID: ProjectID,
  agent: optional(Agent.ID),
  model: optional(Model.Ref),
  cost: Schema.Finite,
  tokens: TokenUsage,
  time: Schema.Struct({
    created: DateTimeUtcFromMillis,
    updated: DateTimeUtcFromMillis,
    archived: optional(DateTimeUtcFromMillis),
  }),
  title: Schema.String,
  location: Location.Ref,
  /** The location's directory relative to its project's root. */
  subpath: optional(RelativePath),
  /** A revert that can still be undone. */
  revert: optional(Revert.State),
}).annotate({ identifier: "SessionV2.Info" })
export type Info = typeof Info.Type

/** Where a page of a session list begins: the session next to it and the way to go from there. */
export const ListAnchor = Schema.Struct({
  id: SessionID,
  /** When that session was created, in epoch milliseconds. */
  time: Schema.Finite,
  direction: Schema.Literals(["previous", "next"]),
}).annotate({ identifier: "Session.ListAnchor" })
export type ListAnchor = typeof ListAnchor.Type
