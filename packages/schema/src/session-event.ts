// Everything that happens in a session, as events: its messages and its tables are folded from the durable ones. The
// deltas are live only; the whole text follows in the event that ends their block.
import { Schema } from "effect"
import { DateTimeUtcFromMillis, JsonMap, optional, RelativePath } from "./base.ts"
import { define, inventory } from "./event.ts"
import { ProviderMetadata, ToolContent } from "./llm.ts"
import * as Location from "./location.ts"
import * as Model from "./model.ts"
import { FileAttachment, Prompt } from "./prompt.ts"
import * as Revert from "./revert.ts"
import { SessionDelivery } from "./session-delivery.ts"
import { SessionID } from "./session-id.ts"
import { CompactionReason, FileChange, ID as MessageID, TokenUsage, UnknownError } from "./session-message.ts"

/**
 * Lets importers of the events take these two schemas from here too.
 */
export { FileAttachment, UnknownError }

/**
 * Only `message` and `isRetryable` are required, so a failure that never got a response can be
 * told without a status, headers or body.
 */
export const RetryError = Schema.Struct({
  message: Schema.String,
  statusCode: optional(Schema.Finite),
  isRetryable: Schema.Boolean,
  responseHeaders: optional(Schema.Record(Schema.String, Schema.String)),
  responseBody: optional(Schema.String),
  metadata: optional(Schema.Record(Schema.String, Schema.String)),
}).annotate({ identifier: "session.next.retry_error" })
export type RetryError = typeof RetryError.Type

/**
 * Spread into every event by `live` and `durable`. It comes first there, so a field of the same
 * name in an event's own fields would replace it.
 */
const Base = { timestamp: DateTimeUtcFromMillis, sessionID: SessionID }

/**
 * Defines an event without a `durable` entry. The `const` type parameters keep the type string as
 * a literal, by which the unions below can be narrowed.
 */
const live = <const Type extends string, const Fields extends Schema.Struct.Fields>(type: Type, fields: Fields) =>
  define({ type, schema: { ...Base, ...fields } })

/**
 * Here `aggregate` is the name of a field, the `sessionID` from `Base`, and not an id. The version
 * becomes part of the event's key in the manifest: `session.next.step.ended` at version 2 is found
 * under `session.next.step.ended.2`.
 */
const durable = <const Type extends string, const Fields extends Schema.Struct.Fields>(
  type: Type,
  fields: Fields,
  version = 1,
) => define({ type, schema: { ...Base, ...fields }, durable: { aggregate: "sessionID", version } })

export const AgentSwitched = durable("session.next.agent.switched", { messageID: MessageID, agent: Schema.String })

export const ModelSwitched = durable("session.next.model.switched", { messageID: MessageID, model: Model.Ref })

/**
 * Has no `messageID`, unlike the two switches above: the history has no kind of message for a
 * move.
 */
export const Moved = durable("session.next.moved", {
  location: Location.Ref,
  /** The new directory relative to its project's root, with forward slashes. */
  subdirectory: optional(RelativePath),
})

/**
 * Both prompt events carry the whole prompt and its delivery, so neither needs the other to be
 * read. The shared `messageID` links them.
 */
const PromptFields = { messageID: MessageID, prompt: Prompt, delivery: SessionDelivery }

/** A prompt entered the history. */
export const Prompted = durable("session.next.prompted", PromptFields)

/** A prompt entered the inbox, under the id that it will carry in the history. */
export const PromptAdmitted = durable("session.next.prompt.admitted", PromptFields)

export const ContextUpdated = durable("session.next.context.updated", { messageID: MessageID, text: Schema.String })

export const Synthetic = durable("session.next.synthetic", { messageID: MessageID, text: Schema.String })

/**
 * `Ended` names no message, so `callID` is what ties it to its `Started`. A command that printed
 * nothing still needs `output`, as an empty string.
 */
export const Shell = {
  Started: durable("session.next.shell.started", {
    messageID: MessageID,
    callID: Schema.String,
    command: Schema.String,
  }),
  Ended: durable("session.next.shell.ended", { callID: Schema.String, output: Schema.String }),
}

/**
 * One step makes one assistant message. The text, reasoning and tool events all build on this, so
 * each can be placed without looking at the events before it.
 */
const StepBase = { assistantMessageID: MessageID }

/**
 * A step starts and then either ends or fails. The snapshots of `Started` and `Ended` are the
 * project's files before and after it. `Failed` brings just the error, without cost or tokens. The
 * two closing events are at version 2 while `Started` is at 1.
 */
export const Step = {
  Started: durable("session.next.step.started", {
    ...StepBase,
    agent: Schema.String,
    model: Model.Ref,
    snapshot: optional(Schema.String),
  }),
  Ended: durable(
    "session.next.step.ended",
    {
      ...StepBase,
      finish: Schema.String,
      cost: Schema.Finite,
      tokens: TokenUsage,
      snapshot: optional(Schema.String),
      files: optional(Schema.Array(RelativePath)),
    },
    2,
  ),
  Failed: durable("session.next.step.failed", { ...StepBase, error: UnknownError }, 2),
}

/**
 * `textID` tells apart the text blocks of one message.
 */
const TextBase = { ...StepBase, textID: Schema.String }

/**
 * `Ended` must repeat the whole text because the deltas aren't stored: after "H" and "i" it
 * carries "Hi", and a reader of the stored events has nothing else to go by.
 */
export const Text = {
  Started: durable("session.next.text.started", TextBase),
  Delta: live("session.next.text.delta", { ...TextBase, delta: Schema.String }),
  Ended: durable("session.next.text.ended", { ...TextBase, text: Schema.String }),
}

const ReasoningBase = { ...StepBase, reasoningID: Schema.String }

export const Reasoning = {
  Started: durable("session.next.reasoning.started", {
    ...ReasoningBase,
    providerMetadata: optional(ProviderMetadata),
  }),
  Delta: live("session.next.reasoning.delta", { ...ReasoningBase, delta: Schema.String }),
  Ended: durable("session.next.reasoning.ended", {
    ...ReasoningBase,
    text: Schema.String,
    providerMetadata: optional(ProviderMetadata),
  }),
}

const ToolBase = { ...StepBase, callID: Schema.String }
/**
 * Both fields are required wherever this is spread, so a tool with nothing to report sends an
 * empty map and an empty list.
 */
const ToolOutput = { structured: JsonMap, content: Schema.Array(ToolContent) }
/** `executed` when the provider runs the tool itself. */
const ToolProvider = Schema.Struct({ executed: Schema.Boolean, metadata: optional(ProviderMetadata) })

/**
 * A call runs from `Input.Started` through `Input.Ended` and `Called` to `Success` or `Failed`,
 * tied together by `callID`. Until `Called` the input is raw text that may be cut anywhere, such
 * as `{"`; from there on it is a decoded map. `Progress` is durable, unlike the deltas, since each
 * one has the full output so far. `Failed` has no output fields, so what a failed call had
 * produced is found in its last `Progress`.
 */
export const Tool = {
  Input: {
    Started: durable("session.next.tool.input.started", { ...ToolBase, name: Schema.String }),
    Delta: live("session.next.tool.input.delta", { ...ToolBase, delta: Schema.String }),
    Ended: durable("session.next.tool.input.ended", { ...ToolBase, text: Schema.String }),
  },
  Called: durable("session.next.tool.called", {
    ...ToolBase,
    tool: Schema.String,
    input: JsonMap,
    provider: ToolProvider,
  }),
  /** The output so far, in place of what was reported before. */
  Progress: durable("session.next.tool.progress", {
    ...ToolBase,
    ...ToolOutput,
    /** Told before the step's tools change files, and again under the same index when that is over. */
    change: optional(FileChange),
  }),
  Success: durable("session.next.tool.success", {
    ...ToolBase,
    ...ToolOutput,
    /** Files that hold the full output when it was cut. */
    outputPaths: optional(Schema.Array(Schema.String)),
    /** The provider's own result, when it ran the tool. */
    result: optional(Schema.Any),
    provider: ToolProvider,
  }),
  Failed: durable("session.next.tool.failed", {
    ...ToolBase,
    error: UnknownError,
    result: optional(Schema.Any),
    provider: ToolProvider,
  }),
}

/**
 * Names no step or message, so it can be placed only by its session and its position among the
 * events.
 */
export const Retried = durable("session.next.retried", { attempt: Schema.Finite, error: RetryError })

/**
 * `Delta` calls its piece `text`, where the other deltas have `delta`. `Ended` repeats the reason
 * and holds the whole summary, so a compaction message can be made from it alone, with `text` as
 * its `summary`.
 */
export const Compaction = {
  /** `messageID` is the message that the compaction will make. */
  Started: durable("session.next.compaction.started", { messageID: MessageID, reason: CompactionReason }),
  Delta: live("session.next.compaction.delta", { messageID: MessageID, text: Schema.String }),
  Ended: durable("session.next.compaction.ended", {
    messageID: MessageID,
    reason: CompactionReason,
    text: Schema.String,
    recent: Schema.String,
  }),
}

/**
 * `Staged` carries the full state of the revert. `Cleared` adds nothing to the base fields, as it
 * concerns whatever is staged in that session. The name `Revert` is already taken by the import.
 */
export const RevertEvent = {
  Staged: durable("session.next.revert.staged", { revert: Revert.State }),
  Cleared: durable("session.next.revert.cleared", {}),
  /** The history after the message is gone for good. */
  Committed: durable("session.next.revert.committed", { messageID: MessageID }),
}

/**
 * Kept by hand: an event that is defined above but not listed here is unknown to `All`.
 */
export const Definitions = inventory(
  AgentSwitched,
  ModelSwitched,
  Moved,
  Prompted,
  PromptAdmitted,
  ContextUpdated,
  Synthetic,
  Shell.Started,
  Shell.Ended,
  Step.Started,
  Step.Ended,
  Step.Failed,
  Text.Started,
  Text.Delta,
  Text.Ended,
  Reasoning.Started,
  Reasoning.Delta,
  Reasoning.Ended,
  Tool.Input.Started,
  Tool.Input.Delta,
  Tool.Input.Ended,
  Tool.Called,
  Tool.Progress,
  Tool.Success,
  Tool.Failed,
  Retried,
  Compaction.Started,
  Compaction.Delta,
  Compaction.Ended,
  RevertEvent.Staged,
  RevertEvent.Cleared,
  RevertEvent.Committed,
)

/**
 * The same events without the four deltas. A new durable event has to be added to both lists, or
 * it passes `All` and is refused by `Durable`.
 */
export const DurableDefinitions = inventory(
  AgentSwitched,
  ModelSwitched,
  Moved,
  Prompted,
  PromptAdmitted,
  ContextUpdated,
  Synthetic,
  Shell.Started,
  Shell.Ended,
  Step.Started,
  Step.Ended,
  Step.Failed,
  Text.Started,
  Text.Ended,
  Tool.Input.Started,
  Tool.Input.Ended,
  Tool.Called,
  Tool.Progress,
  Tool.Success,
  Tool.Failed,
  Reasoning.Started,
  Reasoning.Ended,
  Retried,
  Compaction.Started,
  Compaction.Ended,
  RevertEvent.Staged,
  RevertEvent.Cleared,
  RevertEvent.Committed,
)

/**
 * With `oneOf` a value must match exactly one member. The distinct `type` literals see to that, so
 * no two events may share a type.
 */
export const All = Schema.Union(Definitions, { mode: "oneOf" })
export type All = typeof All.Type

/**
 * Refuses deltas, so it fits what is read from storage but not a live stream.
 */
export const Durable = Schema.Union(DurableDefinitions, { mode: "oneOf" }).annotate({
  identifier: "SessionDurableEvent",
})
export type Durable = typeof Durable.Type
