// What a model call streams back: one ordered list of events that is the same for every provider.
import { optional } from "@zodezidez/schema/base"
import { ProviderMetadata } from "@zodezidez/schema/llm"
import { Schema } from "effect"
import { ProviderFailureClassification } from "./errors.ts"
import { ContentBlockID, FinishReason, ToolCallID } from "./ids.ts"
import { ToolOutput, ToolResultValue } from "./tool-result.ts"

/** Tokens, as the provider counted them for one step or one call. */
export class Usage extends Schema.Class<Usage>("LLM.Usage")({
  /** With what was read from or written to the cache. */
  inputTokens: optional(Schema.Number),
  /** With what was spent on reasoning. */
  outputTokens: optional(Schema.Number),
  nonCachedInputTokens: optional(Schema.Number),
  cacheReadInputTokens: optional(Schema.Number),
  cacheWriteInputTokens: optional(Schema.Number),
  reasoningTokens: optional(Schema.Number),
  totalTokens: optional(Schema.Number),
  /** The provider's own record. */
  providerMetadata: optional(ProviderMetadata),
}) {
  /**
   * Takes reasoning out of the output count: 120 output tokens with 50 of reasoning give 70. A
   * missing count is read as 0, so a result of 0 can also mean that nothing was reported. The
   * floor matters when a provider reports reasoning alone: 0 - 30 becomes 0, not -30.
   */
  get visibleOutputTokens() {
    return Math.max(0, (this.outputTokens ?? 0) - (this.reasoningTokens ?? 0))
  }

  /**
   * Turns plain counts into an instance, which is what carries the `visibleOutputTokens` getter.
   */
  static from(fields: UsageFields): Usage {
    return Usage.make(fields)
  }
}
/**
 * The getter is left out because it is derived; a caller passes the counts and nothing computed.
 */
export type UsageFields = Omit<Usage, "visibleOutputTokens">

const metadata = { providerMetadata: optional(ProviderMetadata) }

/**
 * The `const` type parameters keep `type` a literal such as "text-start", which the union below
 * needs to tell its members apart. `Schema.tag` fills the tag in on construction, so callers of
 * the constructors leave it out. As `fields` is spread last, a field called `type` would replace
 * the tag.
 */
const event = <const Type extends string, const Fields extends Schema.Struct.Fields>(
  type: Type,
  identifier: string,
  fields: Fields,
) => Schema.Struct({ type: Schema.tag(type), ...fields }).annotate({ identifier: `LLM.Event.${identifier}` })

/**
 * The start and end of a block share its id with the deltas between them, which is how a reader
 * joins the pieces.
 */
const block = { id: ContentBlockID, ...metadata }
const delta = { id: ContentBlockID, text: Schema.String, ...metadata }
/**
 * Repeated on tool events from first input to result, so that a reader knows the tool without
 * remembering an earlier event.
 */
const call = { id: ToolCallID, name: Schema.String }

/**
 * `toTaggedUnion` indexes the members by their `type` string. A new event needs its entry here
 * and, by hand, a constructor and a guard in `LLMEvent` below, where the keys are camel case.
 * `tool-input-delta` is the one tool event without provider metadata.
 */
const events = Schema.Union([
  event("step-start", "StepStart", { index: Schema.Number }),
  event("text-start", "TextStart", block),
  event("text-delta", "TextDelta", delta),
  event("text-end", "TextEnd", block),
  event("reasoning-start", "ReasoningStart", block),
  event("reasoning-delta", "ReasoningDelta", delta),
  event("reasoning-end", "ReasoningEnd", block),
  event("tool-input-start", "ToolInputStart", { ...call, ...metadata }),
  event("tool-input-delta", "ToolInputDelta", { ...call, text: Schema.String }),
  event("tool-input-end", "ToolInputEnd", { ...call, ...metadata }),
  event("tool-call", "ToolCall", {
    ...call,
    input: Schema.Unknown,
    providerExecuted: optional(Schema.Boolean),
    ...metadata,
  }),
  event("tool-result", "ToolResult", {
    ...call,
    result: ToolResultValue,
    output: optional(ToolOutput),
    providerExecuted: optional(Schema.Boolean),
    ...metadata,
  }),
  event("tool-error", "ToolError", {
    ...call,
    message: Schema.String,
    error: optional(Schema.Defect()),
    ...metadata,
  }),
  event("step-finish", "StepFinish", {
    index: Schema.Number,
    reason: FinishReason,
    usage: optional(Usage),
    ...metadata,
  }),
  event("finish", "Finish", { reason: FinishReason, usage: optional(Usage), ...metadata }),
  event("provider-error", "ProviderError", {
    message: Schema.String,
    classification: optional(ProviderFailureClassification),
    /** The provider called the failure transient. */
    retryable: optional(Schema.Boolean),
    ...metadata,
  }),
]).pipe(Schema.toTaggedUnion("type"))
export type LLMEvent = typeof events.Type

/**
 * The parameter type is what `make` accepts, so fields with a default, here the tag, may be
 * omitted. `make` checks the fields and throws when they don't fit the schema.
 */
const constructor =
  <S extends Schema.Top>(schema: S) =>
  (fields: S["~type.make.in"]): S["Type"] =>
    schema.make(fields)

/**
 * Lets callers give usage as plain counts, which the wrappers below turn into a `Usage`.
 */
type WithUsage<Fields> = Omit<Fields, "usage"> & { readonly usage?: UsageFields | undefined }

const { cases, guards } = events
/**
 * These three get names of their own because `LLMEvent` wraps them and derives its parameter types
 * from theirs.
 */
const toolResult = constructor(cases["tool-result"])
const stepFinish = constructor(cases["step-finish"])
const finish = constructor(cases.finish)

/** The schema of an event, a constructor for each type and, under `is`, a guard for each. */
export const LLMEvent = Object.assign(events, {
  stepStart: constructor(cases["step-start"]),
  textStart: constructor(cases["text-start"]),
  textDelta: constructor(cases["text-delta"]),
  textEnd: constructor(cases["text-end"]),
  reasoningStart: constructor(cases["reasoning-start"]),
  reasoningDelta: constructor(cases["reasoning-delta"]),
  reasoningEnd: constructor(cases["reasoning-end"]),
  toolInputStart: constructor(cases["tool-input-start"]),
  toolInputDelta: constructor(cases["tool-input-delta"]),
  toolInputEnd: constructor(cases["tool-input-end"]),
  toolCall: constructor(cases["tool-call"]),
  // Accepts an output with one half missing and leaves it to `ToolOutput.make` to build the whole
  // from both values. Without an output the key is left off the event.
  toolResult: ({
    output,
    ...fields
  }: Omit<Parameters<typeof toolResult>[0], "output"> & {
    readonly output?: Partial<ToolOutput> | undefined
  }) => toolResult(output ? { ...fields, output: ToolOutput.make(output.structured, output.content) } : fields),
  toolError: constructor(cases["tool-error"]),
  // Missing usage stays undefined, while an empty object is truthy and becomes a `Usage` without
  // counts.
  stepFinish: ({ usage, ...fields }: WithUsage<Parameters<typeof stepFinish>[0]>) =>
    stepFinish({ ...fields, usage: usage && Usage.from(usage) }),
  finish: ({ usage, ...fields }: WithUsage<Parameters<typeof finish>[0]>) =>
    finish({ ...fields, usage: usage && Usage.from(usage) }),
  providerError: constructor(cases["provider-error"]),

  is: {
    stepStart: guards["step-start"],
    textStart: guards["text-start"],
    textDelta: guards["text-delta"],
    textEnd: guards["text-end"],
    reasoningStart: guards["reasoning-start"],
    reasoningDelta: guards["reasoning-delta"],
    reasoningEnd: guards["reasoning-end"],
    toolInputStart: guards["tool-input-start"],
    toolInputDelta: guards["tool-input-delta"],
    toolInputEnd: guards["tool-input-end"],
    toolCall: guards["tool-call"],
    toolResult: guards["tool-result"],
    toolError: guards["tool-error"],
    stepFinish: guards["step-finish"],
    finish: guards.finish,
    providerError: guards["provider-error"],
  },
})
