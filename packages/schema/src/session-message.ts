// The history of a session as messages. Each is folded from the session's events and changes with them.
import { Schema } from "effect"
import { DateTimeUtcFromMillis, JsonMap, NonNegativeInt, optional, prefixed, RelativePath } from "./base.ts"
import * as Identifier from "./identifier.ts"
import { ProviderMetadata, ToolContent } from "./llm.ts"
import * as Model from "./model.ts"
import { FileAttachment, Prompt } from "./prompt.ts"
import { SessionID } from "./session-id.ts"

export const ID = Object.assign(prefixed("msg_").pipe(Schema.brand("Session.Message.ID")), {
  create: () => ID.make(`msg_${Identifier.ascending()}`),
})
export type ID = typeof ID.Type

export const UnknownError = Schema.Struct({
  type: Schema.Literal("unknown"),
  message: Schema.String,
}).annotate({ identifier: "Session.Error.Unknown" })
export type UnknownError = typeof UnknownError.Type

export const TokenUsage = Schema.Struct({
  input: Schema.Finite,
  output: Schema.Finite,
  reasoning: Schema.Finite,
  cache: Schema.Struct({ read: Schema.Finite, write: Schema.Finite }),
})
export type TokenUsage = typeof TokenUsage.Type

/** Why a compaction ran: by itself, or because the user asked for it. */
export const CompactionReason = Schema.Literals(["auto", "manual"])
export type CompactionReason = typeof CompactionReason.Type

const Base = {
  id: ID,
  /** Annotations of the event that made the message. */
  metadata: optional(JsonMap),
  time: Schema.Struct({ created: DateTimeUtcFromMillis }),
}

/** For what runs for a while: `completed` is absent until it ends. */
const Span = Schema.Struct({ created: DateTimeUtcFromMillis, completed: optional(DateTimeUtcFromMillis) })

export const AgentSwitched = Schema.Struct({
  ...Base,
  type: Schema.Literal("agent-switched"),
  agent: Schema.String,
}).annotate({ identifier: "Session.Message.AgentSwitched" })
export type AgentSwitched = typeof AgentSwitched.Type

export const ModelSwitched = Schema.Struct({
  ...Base,
  type: Schema.Literal("model-switched"),
  model: Model.Ref,
}).annotate({ identifier: "Session.Message.ModelSwitched" })
export type ModelSwitched = typeof ModelSwitched.Type

export const User = Schema.Struct({
  ...Base,
  type: Schema.Literal("user"),
  ...Prompt.fields,
}).annotate({ identifier: "Session.Message.User" })
export type User = typeof User.Type

/** Text that the system adds in the user's role. */
export const Synthetic = Schema.Struct({
  ...Base,
  type: Schema.Literal("synthetic"),
  sessionID: SessionID,
  text: Schema.String,
}).annotate({ identifier: "Session.Message.Synthetic" })
export type Synthetic = typeof Synthetic.Type

/** An update of the session's system context. */
export const System = Schema.Struct({
  ...Base,
  type: Schema.Literal("system"),
  text: Schema.String,
}).annotate({ identifier: "Session.Message.System" })
export type System = typeof System.Type

/** A command run for the user; its output is empty until it ends. */
export const Shell = Schema.Struct({
  ...Base,
  type: Schema.Literal("shell"),
  callID: Schema.String,
  command: Schema.String,
  output: Schema.String,
  time: Span,
}).annotate({ identifier: "Session.Message.Shell" })
export type Shell = typeof Shell.Type

export const AssistantText = Schema.Struct({
  type: Schema.Literal("text"),
  id: Schema.String,
  text: Schema.String,
}).annotate({ identifier: "Session.Message.Assistant.Text" })
export type AssistantText = typeof AssistantText.Type

export const AssistantReasoning = Schema.Struct({
  type: Schema.Literal("reasoning"),
  id: Schema.String,
  text: Schema.String,
  providerMetadata: optional(ProviderMetadata),
  time: optional(Span),
}).annotate({ identifier: "Session.Message.Assistant.Reasoning" })
export type AssistantReasoning = typeof AssistantReasoning.Type

export const ToolStatePending = Schema.Struct({
  status: Schema.Literal("pending"),
  /** The raw text received so far. */
  input: Schema.String,
}).annotate({ identifier: "Session.Message.ToolState.Pending" })
export type ToolStatePending = typeof ToolStatePending.Type

export const ToolStateRunning = Schema.Struct({
  status: Schema.Literal("running"),
  input: JsonMap,
  structured: JsonMap,
  content: Schema.Array(ToolContent),
}).annotate({ identifier: "Session.Message.ToolState.Running" })
export type ToolStateRunning = typeof ToolStateRunning.Type

export const ToolStateCompleted = Schema.Struct({
  status: Schema.Literal("completed"),
  input: JsonMap,
  attachments: optional(Schema.Array(FileAttachment)),
  content: Schema.Array(ToolContent),
  /** Files that hold the full output when it was cut. */
  outputPaths: optional(Schema.Array(Schema.String)),
  structured: JsonMap,
  /** The provider's own result, when it ran the tool. */
  result: optional(Schema.Any),
}).annotate({ identifier: "Session.Message.ToolState.Completed" })
export type ToolStateCompleted = typeof ToolStateCompleted.Type

export const ToolStateError = Schema.Struct({
  status: Schema.Literal("error"),
  input: JsonMap,
  content: Schema.Array(ToolContent),
  structured: JsonMap,
  error: UnknownError,
  result: optional(Schema.Any),
}).annotate({ identifier: "Session.Message.ToolState.Error" })
export type ToolStateError = typeof ToolStateError.Type

export const ToolState = Schema.Union([ToolStatePending, ToolStateRunning, ToolStateCompleted, ToolStateError])
export type ToolState = typeof ToolState.Type

export const AssistantTool = Schema.Struct({
  type: Schema.Literal("tool"),
  /** The model's id of the call. */
  id: Schema.String,
  name: Schema.String,
  provider: optional(
    Schema.Struct({
      /** Whether the provider ran the tool itself. */
      executed: Schema.Boolean,
      metadata: optional(ProviderMetadata),
      resultMetadata: optional(ProviderMetadata),
    }),
  ),
  state: ToolState,
  time: Schema.Struct({
    created: DateTimeUtcFromMillis,
    /** When the call was made with its whole input. */
    ran: optional(DateTimeUtcFromMillis),
    completed: optional(DateTimeUtcFromMillis),
    pruned: optional(DateTimeUtcFromMillis),
  }),
}).annotate({ identifier: "Session.Message.Assistant.Tool" })
export type AssistantTool = typeof AssistantTool.Type

export const AssistantContent = Schema.Union([AssistantText, AssistantReasoning, AssistantTool])
export type AssistantContent = typeof AssistantContent.Type

/** Stored before tools act, and gone when they are done: they may change the named files or, if `any`, others too. */
export const OpenChange = Schema.Struct({
  any: Schema.Boolean,
  /** The server at work. */
  server: Schema.String,
}).annotate({ identifier: "OpenChange" })

/** What tools have changed since a snapshot, which has the files as the tools found them. */
export const FileChange = Schema.Struct({
  /** Counts the changes of a step. */
  index: NonNegativeInt,
  callID: Schema.String,
  /** The top of the checkout in which the files lie. */
  root: Schema.String,
  snapshot: Schema.String,
  /** Has the files as the tools left them. */
  until: optional(Schema.String),
  files: Schema.Array(RelativePath),
  open: optional(OpenChange),
  /** What else had changed after the server was killed. The user has saved it since. */
  kept: optional(Schema.Array(RelativePath)),
}).annotate({ identifier: "FileChange" })
export type FileChange = typeof FileChange.Type

/** One step of the model. */
export const Assistant = Schema.Struct({
  ...Base,
  type: Schema.Literal("assistant"),
  agent: Schema.String,
  model: Model.Ref,
  content: Schema.Array(AssistantContent),
  /** The project's files before and after the step, and those that it has changed. */
  snapshot: optional(
    Schema.Struct({
      start: optional(Schema.String),
      end: optional(Schema.String),
      files: optional(Schema.Array(RelativePath)),
      changes: optional(Schema.Array(FileChange)),
    }),
  ),
  /** "error" when the step failed. */
  finish: optional(Schema.String),
  cost: optional(Schema.Finite),
  tokens: optional(TokenUsage),
  error: optional(UnknownError),
  time: Span,
}).annotate({ identifier: "Session.Message.Assistant" })
export type Assistant = typeof Assistant.Type

/** Stands for the older history: a summary of most of it, and its recent part kept as text. */
export const Compaction = Schema.Struct({
  type: Schema.Literal("compaction"),
  reason: CompactionReason,
  summary: Schema.String,
  recent: Schema.String,
  ...Base,
}).annotate({ identifier: "Session.Message.Compaction" })
export type Compaction = typeof Compaction.Type

export const Message = Schema.Union([
  AgentSwitched,
  ModelSwitched,
  User,
  Synthetic,
  System,
  Shell,
  Assistant,
  Compaction,
]).annotate({ identifier: "Session.Message" })
export type Message = typeof Message.Type
