// Sessions and everything that goes with them. `session`, `message` and `part` hold the chats of the first-generation
// engine; the second generation shares `session` and keeps its history, inbox and context in tables of its own.
import type { ProjectID } from "@zodezidez/schema/project-id"
import type { Prompt } from "@zodezidez/schema/prompt"
import type * as Revert from "@zodezidez/schema/revert"
import type { SessionDelivery } from "@zodezidez/schema/session-delivery"
import type { SessionID } from "@zodezidez/schema/session-id"
import type * as SessionMessage from "@zodezidez/schema/session-message"
import type * as Permission from "@zodezidez/schema/v1/permission"
import type * as V1 from "@zodezidez/schema/v1/session"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { index, integer, primaryKey, real, sqliteTable, text, uniqueIndex } from "drizzle-orm/sqlite-core"
import { json, timeOfInsert, timestamps } from "../database/columns.ts"
import { directoryColumn, pathColumn } from "../database/path.ts"
import { ProjectTable } from "../project/sql.ts"

/** A record without the fields that have columns of their own; readers put them back. */
type Rest<Record, Columns extends PropertyKey> = Record extends unknown ? Omit<Record, Columns> : never

type Field<Name extends keyof V1.SessionInfo> = NonNullable<V1.SessionInfo[Name]>

const sum = () => integer().notNull().default(0)

export const SessionTable = sqliteTable(
  "session",
  {
    id: text().$type<SessionID>().primaryKey(),
    project_id: text()
      .$type<ProjectID>()
      .notNull()
      .references(() => ProjectTable.id, { onDelete: "cascade" }),
    /** Outlives its workspace. */
    workspace_id: text().$type<WorkspaceID>(),
    parent_id: text().$type<SessionID>(),
    slug: text().notNull(),
    directory: directoryColumn().notNull(),
    path: pathColumn(),
    title: text().notNull(),
    /** The version of the server that created the session. */
    version: text().notNull(),
    /** Unused. */
    share_url: text(),
    summary_additions: integer(),
    summary_deletions: integer(),
    summary_files: integer(),
    summary_diffs: json<NonNullable<Field<"summary">["diffs"]>>(),
    metadata: json<Field<"metadata">>(),
    cost: real().notNull().default(0),
    tokens_input: sum(),
    tokens_output: sum(),
    tokens_reasoning: sum(),
    tokens_cache_read: sum(),
    tokens_cache_write: sum(),
    revert: json<Field<"revert"> | Revert.State>(),
    permission: json<Permission.Ruleset>(),
    agent: text(),
    model: json<Field<"model">>(),
    ...timestamps(),
    time_compacting: integer(),
    time_archived: integer(),
  },
  (table) => [
    index("session_project_idx").on(table.project_id),
    index("session_workspace_idx").on(table.workspace_id),
    index("session_parent_idx").on(table.parent_id),
  ],
)

const sessionID = () =>
  text()
    .$type<SessionID>()
    .notNull()
    .references(() => SessionTable.id, { onDelete: "cascade" })

export const MessageTable = sqliteTable(
  "message",
  {
    id: text().$type<V1.MessageID>().primaryKey(),
    session_id: sessionID(),
    ...timestamps(),
    data: json<Rest<V1.Info, "id" | "sessionID">>().notNull(),
  },
  (table) => [index("message_session_time_created_id_idx").on(table.session_id, table.time_created, table.id)],
)

export const PartTable = sqliteTable(
  "part",
  {
    id: text().$type<V1.PartID>().primaryKey(),
    message_id: text()
      .$type<V1.MessageID>()
      .notNull()
      .references(() => MessageTable.id, { onDelete: "cascade" }),
    session_id: text().$type<SessionID>().notNull(),
    ...timestamps(),
    data: json<Rest<V1.Part, "id" | "messageID" | "sessionID">>().notNull(),
  },
  (table) => [
    index("part_message_id_id_idx").on(table.message_id, table.id),
    index("part_session_idx").on(table.session_id),
  ],
)

export const TodoTable = sqliteTable(
  "todo",
  {
    session_id: sessionID(),
    content: text().notNull(),
    status: text().notNull(),
    priority: text().notNull(),
    /** The item's place in the list, from 0. */
    position: integer().notNull(),
    ...timestamps(),
  },
  (table) => [
    primaryKey({ name: "todo_pk", columns: [table.session_id, table.position] }),
    index("todo_session_idx").on(table.session_id),
  ],
)

export const SessionMessageTable = sqliteTable(
  "session_message",
  {
    id: text().$type<SessionMessage.ID>().primaryKey(),
    session_id: sessionID(),
    type: text().$type<SessionMessage.Message["type"]>().notNull(),
    /** The number of the event that created the message. A session's messages stand in this order. */
    seq: integer().notNull(),
    ...timestamps(),
    data: json<Rest<typeof SessionMessage.Message.Encoded, "id" | "type">>().notNull(),
  },
  (table) => [
    uniqueIndex("session_message_session_seq_idx").on(table.session_id, table.seq),
    index("session_message_session_type_seq_idx").on(table.session_id, table.type, table.seq),
    index("session_message_session_time_created_id_idx").on(table.session_id, table.time_created, table.id),
    index("session_message_time_created_idx").on(table.time_created),
  ],
)

/** Prompts on their way into the conversation. */
export const SessionInputTable = sqliteTable(
  "session_input",
  {
    /** The id of the user message that the prompt becomes. */
    id: text().$type<SessionMessage.ID>().primaryKey(),
    session_id: sessionID(),
    prompt: json<typeof Prompt.Encoded>().notNull(),
    delivery: text().$type<SessionDelivery>().notNull(),
    /** The numbers of the events that admitted the prompt and, unless it still waits, promoted it. */
    admitted_seq: integer().notNull(),
    promoted_seq: integer(),
    time_created: timeOfInsert(),
  },
  (table) => [
    index("session_input_session_pending_delivery_seq_idx").on(
      table.session_id,
      table.promoted_seq,
      table.delivery,
      table.admitted_seq,
    ),
    uniqueIndex("session_input_session_admitted_seq_idx").on(table.session_id, table.admitted_seq),
    uniqueIndex("session_input_session_promoted_seq_idx").on(table.session_id, table.promoted_seq),
  ],
)

/** The system context as the model was last told it in full. */
export const SessionContextEpochTable = sqliteTable("session_context_epoch", {
  session_id: text()
    .$type<SessionID>()
    .primaryKey()
    .references(() => SessionTable.id, { onDelete: "cascade" }),
  baseline: text().notNull(),
  snapshot: json<unknown>().notNull(),
  /** The number of the session's last event at that time. */
  baseline_seq: integer().notNull(),
})

/** Part of the file format; nothing uses it. */
export const SessionShareTable = sqliteTable("session_share", {
  session_id: text()
    .$type<SessionID>()
    .primaryKey()
    .references(() => SessionTable.id, { onDelete: "cascade" }),
  id: text().notNull(),
  secret: text().notNull(),
  url: text().notNull(),
  ...timestamps(),
})
