// The chat of the first-generation engine: the session record and the events that announce every change to sessions,
// messages and parts. Callers find the records of messages and parts here too.
import { Schema } from "effect"
import { JsonMap, NonNegativeInt, optional } from "../base.ts"
import { define, inventory } from "../event.ts"
import * as FileDiff from "../file-diff.ts"
import * as Model from "../model.ts"
import { ProjectID } from "../project-id.ts"
import * as Provider from "../provider.ts"
import { SessionID } from "../session-id.ts"
import { TokenUsage } from "../session-message.ts"
import { WorkspaceID } from "../workspace-id.ts"
import { Info } from "./message.ts"
import { AssistantError } from "./message-error.ts"
import { MessageID, Part, PartID } from "./part.ts"
import * as Permission from "./permission.ts"

export * from "./message.ts"
export * from "./message-error.ts"
export * from "./part.ts"

export const SessionInfo = Schema.Struct({
  id: SessionID,
  /** A short readable name. */
  slug: Schema.String,
  projectID: ProjectID,
  workspaceID: optional(WorkspaceID),
  directory: Schema.String,
  /** The directory as seen from the project's worktree, with forward slashes. */
  path: optional(Schema.String),
  /** The session that started this one for a task of its own. */
  parentID: optional(SessionID),
  summary: optional(
    Schema.Struct({
      additions: Schema.Finite,
      deletions: Schema.Finite,
      files: Schema.Finite,
      diffs: optional(Schema.Array(FileDiff.Info)),
    }),
  ),
  cost: optional(Schema.Finite),
  tokens: optional(TokenUsage),
  share: optional(Schema.Struct({ url: Schema.String })),
  title: Schema.String,
  agent: optional(Schema.String),
  model: optional(Schema.Struct({ id: Model.ID, providerID: Provider.ID, variant: optional(Schema.String) })),
  /** The version of the server that created the session. */
  version: Schema.String,
  metadata: optional(JsonMap),
  time: Schema.Struct({
    created: NonNegativeInt,
    updated: NonNegativeInt,
    compacting: optional(NonNegativeInt),
    archived: optional(Schema.Finite),
  }),
  /** The session's own rules; they come after the agent's. */
  permission: optional(Permission.Ruleset),
  /** A revert that can still be undone. */
  revert: optional(
    Schema.Struct({
      /** The first message that is undone. */
      messageID: MessageID,
      /** From this part on, where the message is undone only in part. */
      partID: optional(PartID),
      /** The files as they were before the revert. */
      snapshot: optional(Schema.String),
      diff: optional(Schema.String),
      /**
       * What the latest revert has not brought back: files that no snapshot has, or that may hold later work of the user. The
       * session's directory stands for whatever commands have changed while no snapshot could be taken.
       */
      unrestored: optional(Schema.Array(Schema.String)),
      /** The files that are taken back, each with the snapshot that has the state before. */
      patches: optional(Schema.Array(Schema.Struct({ hash: Schema.String, files: Schema.Array(Schema.String) }))),
      /** Where the revert stood before, and the files as they were then. */
      previous: optional(
        Schema.Struct({ messageID: MessageID, partID: optional(PartID), snapshot: optional(Schema.String) }),
      ),
    }),
  ),
}).annotate({ identifier: "Session" })
export type SessionInfo = typeof SessionInfo.Type

const durable = { aggregate: "sessionID", version: 1 }
const session = { sessionID: SessionID, info: SessionInfo }

const Created = define({ type: "session.created", durable, schema: session })
const Updated = define({ type: "session.updated", durable, schema: session })
const Deleted = define({ type: "session.deleted", durable, schema: session })
const MessageUpdated = define({
  type: "message.updated",
  durable,
  schema: { sessionID: SessionID, info: Info },
})
const MessageRemoved = define({
  type: "message.removed",
  durable,
  schema: { sessionID: SessionID, messageID: MessageID },
})
const PartUpdated = define({
  type: "message.part.updated",
  durable,
  schema: { sessionID: SessionID, part: Part, time: Schema.Finite },
})
const PartRemoved = define({
  type: "message.part.removed",
  durable,
  schema: { sessionID: SessionID, messageID: MessageID, partID: PartID },
})

/** Text to append to one field of a part that is still being written; the whole part follows later. */
export const PartDelta = define({
  type: "message.part.delta",
  schema: {
    sessionID: SessionID,
    messageID: MessageID,
    partID: PartID,
    field: Schema.String,
    delta: Schema.String,
  },
})
export const Diff = define({
  type: "session.diff",
  schema: { sessionID: SessionID, diff: Schema.Array(FileDiff.Info) },
})
export const Error = define({
  type: "session.error",
  schema: { sessionID: optional(SessionID), error: optional(AssistantError) },
})

export const Event = {
  Created,
  Updated,
  Deleted,
  MessageUpdated,
  MessageRemoved,
  PartUpdated,
  PartRemoved,
  PartDelta,
  Diff,
  Error,
  Definitions: inventory(
    Created,
    Updated,
    Deleted,
    MessageUpdated,
    MessageRemoved,
    PartUpdated,
    PartRemoved,
    PartDelta,
    Diff,
    Error,
  ),
}
