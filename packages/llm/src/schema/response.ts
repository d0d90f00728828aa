// Folds the events of one call, in the order of their arrival, into the message that they add up to.
import { optional } from "@zodezidez/schema/base"
import type { ProviderMetadata } from "@zodezidez/schema/llm"
import { Chunk, Schema } from "effect"
import { LLMEvent, Usage } from "./events.ts"
import { type ContentBlockID, FinishReason, type ToolCallID } from "./ids.ts"
import {
  type ContentPart,
  Message,
  type ReasoningPart,
  type TextPart,
  ToolCallPart,
  ToolResultPart,
} from "./messages.ts"

/**
 * Given a union of type names, as `BlockEvent` does, this picks several members of the event union
 * at once.
 */
type EventOf<Type extends LLMEvent["type"]> = Extract<LLMEvent, { readonly type: Type }>

export const responseText = (events: ReadonlyArray<LLMEvent>) =>
  events.map((event) => (event.type === "text-delta" ? event.text : "")).join("")

export const responseReasoning = (events: ReadonlyArray<LLMEvent>) =>
  events.map((event) => (event.type === "reasoning-delta" ? event.text : "")).join("")

/**
 * A later usage replaces an earlier one and nothing is added up, so counts of 10 and then 25 give
 * 25.
 */
export const responseUsage = (events: ReadonlyArray<LLMEvent>): Usage | undefined =>
  events.reduce<Usage | undefined>((usage, event) => usageOf(event) ?? usage, undefined)

/**
 * Only some events declare `usage`, and it may be undefined even there, so callers fall back with
 * `??`.
 */
const usageOf = (event: LLMEvent) => ("usage" in event ? event.usage : undefined)

/** Where a block's part stands in the message, by the block's id. */
type Blocks = ReadonlyMap<ContentBlockID, number>

/** A call as far as its events have come. Events are kept in a chunk because there may be one for every token. */
export interface ResponseState {
  readonly events: Chunk.Chunk<LLMEvent>
  readonly message: { readonly role: "assistant"; readonly content: ReadonlyArray<ContentPart> }
  /**
   * Indexes into `message.content`. They stay valid because parts are only appended or replaced in
   * place; removing or reordering parts would break both maps.
   */
  readonly textParts: Blocks
  readonly reasoningParts: Blocks
  /** The calls whose arguments are still coming in. */
  readonly toolInputs: ReadonlyMap<ToolCallID, PendingInput>
  readonly usage: Usage | undefined
  readonly finishReason: FinishReason | undefined
}

interface PendingInput {
  readonly name: string
  /**
   * The raw JSON as it came, possibly cut off in the middle. It is never parsed here: the decoded
   * input arrives with the `tool-call` event.
   */
  readonly text: string
  readonly providerMetadata?: ProviderMetadata | undefined
}

export class LLMResponse extends Schema.Class<LLMResponse>("LLM.Response")({
  message: Message,
  events: Schema.Array(LLMEvent),
  usage: optional(Usage),
  finishReason: FinishReason,
}) {
  /**
   * Read from the events rather than the message, so the text of interleaved blocks comes out in
   * order of arrival, not block by block.
   */
  get text() {
    return responseText(this.events)
  }
  get reasoning() {
    return responseReasoning(this.events)
  }
  get toolCalls(): ReadonlyArray<EventOf<"tool-call">> {
    return this.events.filter((event) => event.type === "tool-call")
  }

  static empty(): ResponseState {
    return {
      events: Chunk.empty(),
      message: { role: "assistant", content: [] },
      textParts: new Map(),
      reasoningParts: new Map(),
      toolInputs: new Map(),
      usage: undefined,
      finishReason: undefined,
    }
  }

  /**
   * `record` runs first, so `apply` works on a state that already holds the event. The given state
   * is left unchanged, and `this` isn't used, which lets the method be passed straight to
   * `Array.reduce`.
   */
  static reduce(state: ResponseState, event: LLMEvent): ResponseState {
    return apply({ ...state, ...record(state, event) }, event)
  }

  /** Nothing, until an event has said why the call ended. */
  static complete({ message, events, usage, finishReason }: ResponseState): LLMResponse | undefined {
    if (!finishReason) return undefined
    return new LLMResponse({ message: Message.make(message), events: Chunk.toArray(events), usage, finishReason })
  }

  static fromEvents(events: ReadonlyArray<LLMEvent>) {
    return LLMResponse.complete(events.reduce(LLMResponse.reduce, LLMResponse.empty()))
  }

  static text(response: LLMResponse) {
    return response.text
  }
  static reasoning(response: LLMResponse) {
    return response.reasoning
  }
  static toolCalls(response: LLMResponse) {
    return response.toolCalls
  }
  /**
   * The fallback matters for a response constructed with events but no `usage`; one that was
   * folded has already taken its usage from the same events.
   */
  static usage(response: LLMResponse) {
    return response.usage ?? responseUsage(response.events)
  }
}

/**
 * Takes what doesn't concern the content. A finish always sets its reason, while a provider error
 * only fills an empty one: an error followed by "stop" ends as "stop", and "length" followed by an
 * error stays "length".
 */
const record = (state: ResponseState, event: LLMEvent) => ({
  events: Chunk.append(state.events, event),
  usage: usageOf(event) ?? state.usage,
  finishReason:
    event.type === "finish"
      ? event.reason
      : event.type === "provider-error"
        ? (state.finishReason ?? "error")
        : state.finishReason,
})

const apply = (state: ResponseState, event: LLMEvent): ResponseState => {
  switch (event.type) {
    case "text-start":
    case "reasoning-start":
      // A repeated start must not reach `extend`, which would replace the block's metadata with
      // that of the new event.
      return isKnown(state, event) ? state : extend(state, event)
    case "text-delta":
    case "reasoning-delta":
      // No start is needed: the first delta of an unknown id opens the block.
      return extend(state, event, event.text)
    case "text-end":
    case "reasoning-end":
      // Without this check, an end for an unknown id would append an empty part.
      return isKnown(state, event) ? extend(state, event) : state
    case "tool-input-start":
    case "tool-input-delta":
    case "tool-input-end":
      return { ...state, toolInputs: new Map(state.toolInputs).set(event.id, pendingInput(state, event)) }
    case "tool-call": {
      const toolInputs = new Map(state.toolInputs)
      // The decoded input takes the place of the pending text. Deleting an id that isn't there
      // does nothing, so a call may also come without any input events.
      toolInputs.delete(event.id)
      const { id, name, input } = event
      return { ...append(state, ToolCallPart.make({ id, name, input, ...carried(event) })), toolInputs }
    }
    case "tool-result": {
      const { id, name, result } = event
      return append(state, ToolResultPart.make({ id, name, result, ...carried(event) }))
    }
    // The remaining events add no content; `record` has already kept them and any usage or reason
    // they carry.
    default:
      return state
  }
}

type BlockEvent = EventOf<`${"text" | "reasoning"}-${"start" | "delta" | "end"}`>

const blocksOf = (event: BlockEvent) => (event.type.startsWith("text-") ? "textParts" : "reasoningParts")

const isKnown = (state: ResponseState, event: BlockEvent) => state[blocksOf(event)].has(event.id)

/** Adds text and the event's metadata to its block, which begins here when it is new. */
const extend = (state: ResponseState, event: BlockEvent, text = ""): ResponseState => {
  const blocks = blocksOf(event)
  const { content } = state.message
  // A new block gets the index that `append` is about to give it: with two parts present that is
  // 2, where `content[2]` is still undefined, and this is how `before` tells a new block from a
  // known one.
  const index = state[blocks].get(event.id) ?? content.length
  const before = content[index] as TextPart | ReasoningPart | undefined
  // Metadata is replaced as a whole, not merged, and an event without any keeps the earlier one.
  const providerMetadata = event.providerMetadata ?? before?.providerMetadata
  const part = {
    type: blocks === "textParts" ? ("text" as const) : ("reasoning" as const),
    text: (before?.text ?? "") + text,
    ...(providerMetadata && { providerMetadata }),
  }
  if (!before) return { ...append(state, part), [blocks]: new Map(state[blocks]).set(event.id, index) }
  // `with` copies the array, so states that were handed out before keep their own content.
  return { ...state, message: { ...state.message, content: content.with(index, part) } }
}

const pendingInput = (
  state: ResponseState,
  event: EventOf<`tool-input-${"start" | "delta" | "end"}`>,
): PendingInput => {
  const { name } = event
  // A start always begins with empty text, dropping whatever had gathered under the same id.
  if (event.type === "tool-input-start") return { name, text: "", providerMetadata: event.providerMetadata }
  const before = state.toolInputs.get(event.id) ?? { name, text: "" }
  // Only the text is taken from a delta; the name and metadata known so far stay.
  if (event.type === "tool-input-delta") return { ...before, text: before.text + event.text }
  return { ...before, name, providerMetadata: event.providerMetadata ?? before.providerMetadata }
}

const append = (state: ResponseState, part: ContentPart): ResponseState => ({
  ...state,
  message: { ...state.message, content: [...state.message.content, part] },
})

/**
 * Absent fields are left out instead of being set to undefined. `providerExecuted` is compared
 * with undefined so that an explicit false is still carried.
 */
const carried = ({ providerExecuted, providerMetadata }: EventOf<"tool-call" | "tool-result">) => ({
  ...(providerExecuted !== undefined && { providerExecuted }),
  ...(providerMetadata && { providerMetadata }),
})
