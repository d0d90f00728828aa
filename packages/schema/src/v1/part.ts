// What messages are made of: texts, files, tool calls and the marks that the engine leaves between them. A prompt is
// posted as part inputs, which are parts that belong to no message yet.
import { Schema } from "effect"
import { JsonMap, NonNegativeInt, optional, prefixed } from "../base.ts"
import * as Identifier from "../identifier.ts"
import * as Model from "../model.ts"
import * as Provider from "../provider.ts"
import { SessionID } from "../session-id.ts"
import { OpenChange, TokenUsage } from "../session-message.ts"
import { APIError } from "./message-error.ts"

export const MessageID = Object.assign(prefixed("msg").pipe(Schema.brand("MessageID")), {
  ascending: (id?: string) => MessageID.make(id || `msg_${Identifier.ascending()}`),
})
export type MessageID = typeof MessageID.Type

export const PartID = Object.assign(prefixed("prt").pipe(Schema.brand("PartID")), {
  ascending: (id?: string) => PartID.make(id || `prt_${Identifier.ascending()}`),
})
export type PartID = typeof PartID.Type

const stored = { id: PartID, sessionID: SessionID, messageID: MessageID }
const posted = { id: optional(PartID) }

/** Still running while `end` is absent. */
const Span = Schema.Struct({ start: NonNegativeInt, end: optional(NonNegativeInt) })

const text = {
  type: Schema.Literal("text"),
  text: Schema.String,
  /** Added by the system, not typed by the user. */
  synthetic: optional(Schema.Boolean),
  /** Kept, but left out of what the model gets. */
  ignored: optional(Schema.Boolean),
  time: optional(Span),
  /** The provider's own data; handed back to the same model. */
  metadata: optional(JsonMap),
}
export const TextPart = Schema.Struct({ ...stored, ...text }).annotate({ identifier: "TextPart" })
export type TextPart = typeof TextPart.Type
export const TextPartInput = Schema.Struct({ ...posted, ...text }).annotate({ identifier: "TextPartInput" })
export type TextPartInput = typeof TextPartInput.Type

export const ReasoningPart = Schema.Struct({
  ...stored,
  type: Schema.Literal("reasoning"),
  text: Schema.String,
  metadata: optional(JsonMap),
  time: Span,
}).annotate({ identifier: "ReasoningPart" })
export type ReasoningPart = typeof ReasoningPart.Type

const Position = Schema.Struct({ line: NonNegativeInt, character: NonNegativeInt })
export const Range = Schema.Struct({ start: Position, end: Position }).annotate({ identifier: "Range" })
export type Range = typeof Range.Type

/** The piece of the prompt that named the attachment. */
const sourceText = {
  text: Schema.Struct({ value: Schema.String, start: Schema.Finite, end: Schema.Finite }).annotate({
    identifier: "FilePartSourceText",
  }),
}
export const FileSource = Schema.Struct({
  ...sourceText,
  type: Schema.Literal("file"),
  path: Schema.String,
}).annotate({ identifier: "FileSource" })
export type FileSource = typeof FileSource.Type
export const SymbolSource = Schema.Struct({
  ...sourceText,
  type: Schema.Literal("symbol"),
  path: Schema.String,
  range: Range,
  name: Schema.String,
  /** The symbol kind of the Language Server Protocol. */
  kind: NonNegativeInt,
}).annotate({ identifier: "SymbolSource" })
export type SymbolSource = typeof SymbolSource.Type
export const ResourceSource = Schema.Struct({
  ...sourceText,
  type: Schema.Literal("resource"),
  /** The MCP server that offers the resource. */
  clientName: Schema.String,
  uri: Schema.String,
}).annotate({ identifier: "ResourceSource" })
export type ResourceSource = typeof ResourceSource.Type
export const FilePartSource = Schema.Union([FileSource, SymbolSource, ResourceSource]).annotate({
  identifier: "FilePartSource",
})
export type FilePartSource = typeof FilePartSource.Type

const file = {
  type: Schema.Literal("file"),
  mime: Schema.String,
  filename: optional(Schema.String),
  /** Holds the content (`data:`) or tells where it is; a `file:` address may give a line range as `start` and `end`. */
  url: Schema.String,
  source: optional(FilePartSource),
}
export const FilePart = Schema.Struct({ ...stored, ...file }).annotate({ identifier: "FilePart" })
export type FilePart = typeof FilePart.Type
export const FilePartInput = Schema.Struct({ ...posted, ...file }).annotate({ identifier: "FilePartInput" })
export type FilePartInput = typeof FilePartInput.Type

const agent = {
  type: Schema.Literal("agent"),
  name: Schema.String,
  source: optional(Schema.Struct({ value: Schema.String, start: NonNegativeInt, end: NonNegativeInt })),
}
export const AgentPart = Schema.Struct({ ...stored, ...agent }).annotate({ identifier: "AgentPart" })
export type AgentPart = typeof AgentPart.Type
export const AgentPartInput = Schema.Struct({ ...posted, ...agent }).annotate({ identifier: "AgentPartInput" })
export type AgentPartInput = typeof AgentPartInput.Type

const subtask = {
  type: Schema.Literal("subtask"),
  prompt: Schema.String,
  description: Schema.String,
  agent: Schema.String,
  model: optional(Schema.Struct({ providerID: Provider.ID, modelID: Model.ID })),
  /** The slash command that the task came from. */
  command: optional(Schema.String),
}
export const SubtaskPart = Schema.Struct({ ...stored, ...subtask }).annotate({ identifier: "SubtaskPart" })
export type SubtaskPart = typeof SubtaskPart.Type
export const SubtaskPartInput = Schema.Struct({ ...posted, ...subtask }).annotate({ identifier: "SubtaskPartInput" })
export type SubtaskPartInput = typeof SubtaskPartInput.Type

/** Asks for a compaction of the conversation; stands on the user message that starts it. */
export const CompactionPart = Schema.Struct({
  ...stored,
  type: Schema.Literal("compaction"),
  auto: Schema.Boolean,
  /** A request was larger than the provider allows. */
  overflow: optional(Schema.Boolean),
  /** The first of the recent messages that are kept as they are. */
  tail_start_id: optional(MessageID),
}).annotate({ identifier: "CompactionPart" })
export type CompactionPart = typeof CompactionPart.Type

export const StepStartPart = Schema.Struct({
  ...stored,
  type: Schema.Literal("step-start"),
  snapshot: optional(Schema.String),
  /** What the step's tools have changed so far, and may change: kept here until the patch parts have it. */
  changes: optional(
    Schema.Array(
      Schema.Struct({
        snapshot: Schema.String,
        until: optional(Schema.String),
        /** Absolute. */
        files: Schema.Array(Schema.String),
        open: optional(OpenChange),
      }),
    ),
  ),
}).annotate({ identifier: "StepStartPart" })
export type StepStartPart = typeof StepStartPart.Type

/** `input` leaves out cached tokens and `output` leaves out reasoning; `total` is the provider's own sum. */
export const Tokens = Schema.Struct({ total: optional(Schema.Finite), ...TokenUsage.fields })
export type Tokens = typeof Tokens.Type

export const StepFinishPart = Schema.Struct({
  ...stored,
  type: Schema.Literal("step-finish"),
  reason: Schema.String,
  snapshot: optional(Schema.String),
  cost: Schema.Finite,
  tokens: Tokens,
}).annotate({ identifier: "StepFinishPart" })
export type StepFinishPart = typeof StepFinishPart.Type

export const SnapshotPart = Schema.Struct({
  ...stored,
  type: Schema.Literal("snapshot"),
  snapshot: Schema.String,
}).annotate({ identifier: "SnapshotPart" })
export type SnapshotPart = typeof SnapshotPart.Type

/** The files that tools of a step changed. */
export const PatchPart = Schema.Struct({
  ...stored,
  type: Schema.Literal("patch"),
  /** The snapshot that has them as the tools found them. */
  hash: Schema.String,
  /** The snapshot that has them as the tools left them. */
  until: optional(Schema.String),
  /** Absolute, with forward slashes. */
  files: Schema.Array(Schema.String),
  /** What else had changed after the server was killed. The user has saved it since. */
  kept: optional(Schema.Array(Schema.String)),
}).annotate({ identifier: "PatchPart" })
export type PatchPart = typeof PatchPart.Type

export const RetryPart = Schema.Struct({
  ...stored,
  type: Schema.Literal("retry"),
  attempt: NonNegativeInt,
  error: APIError.Schema,
  time: Schema.Struct({ created: NonNegativeInt }),
}).annotate({ identifier: "RetryPart" })
export type RetryPart = typeof RetryPart.Type

export const ToolStatePending = Schema.Struct({
  status: Schema.Literal("pending"),
  input: JsonMap,
  /** The text of the input as far as it has arrived. */
  raw: Schema.String,
}).annotate({ identifier: "ToolStatePending" })
export type ToolStatePending = typeof ToolStatePending.Type

export const ToolStateRunning = Schema.Struct({
  status: Schema.Literal("running"),
  input: JsonMap,
  title: optional(Schema.String),
  metadata: optional(JsonMap),
  time: Schema.Struct({ start: NonNegativeInt }),
}).annotate({ identifier: "ToolStateRunning" })
export type ToolStateRunning = typeof ToolStateRunning.Type

export const ToolStateCompleted = Schema.Struct({
  status: Schema.Literal("completed"),
  input: JsonMap,
  /** What the model sees. */
  output: Schema.String,
  title: Schema.String,
  metadata: JsonMap,
  time: Schema.Struct({
    start: NonNegativeInt,
    end: NonNegativeInt,
    /** Set once the output is left out of what the model gets. */
    compacted: optional(NonNegativeInt),
  }),
  attachments: optional(Schema.Array(FilePart)),
}).annotate({ identifier: "ToolStateCompleted" })
export type ToolStateCompleted = typeof ToolStateCompleted.Type

export const ToolStateError = Schema.Struct({
  status: Schema.Literal("error"),
  input: JsonMap,
  error: Schema.String,
  metadata: optional(JsonMap),
  time: Schema.Struct({ start: NonNegativeInt, end: NonNegativeInt }),
}).annotate({ identifier: "ToolStateError" })
export type ToolStateError = typeof ToolStateError.Type

export const ToolState = Schema.Union([
  ToolStatePending,
  ToolStateRunning,
  ToolStateCompleted,
  ToolStateError,
]).annotate({ identifier: "ToolState" })
export type ToolState = typeof ToolState.Type

export const ToolPart = Schema.Struct({
  ...stored,
  type: Schema.Literal("tool"),
  /** The model's name for this call. */
  callID: Schema.String,
  tool: Schema.String,
  state: ToolState,
  /** The provider's own data; `providerExecuted` marks a call that the provider ran itself. */
  metadata: optional(JsonMap),
}).annotate({ identifier: "ToolPart" })
export type ToolPart = typeof ToolPart.Type

export const Part = Schema.Union([
  TextPart,
  SubtaskPart,
  ReasoningPart,
  FilePart,
  ToolPart,
  StepStartPart,
  StepFinishPart,
  SnapshotPart,
  PatchPart,
  AgentPart,
  RetryPart,
  CompactionPart,
]).annotate({ identifier: "Part" })
export type Part = typeof Part.Type
