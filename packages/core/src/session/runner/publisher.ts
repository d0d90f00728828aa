// Turns the events of one provider call into the session events of one step. Its caller lets in one task at a time.
import type { LLMEvent, Usage } from "@zodezidez/llm/schema/events"
import type { ProviderMetadata } from "@zodezidez/schema/llm"
import { Reasoning, Step, Text } from "@zodezidez/schema/session-event"
import type { TokenUsage } from "@zodezidez/schema/session-message"
import { Effect } from "effect"
import type * as Event from "../../event.ts"
import { Fragments } from "./fragments.ts"
import * as StepEvents from "./step-events.ts"
import * as ToolCalls from "./tool-calls.ts"

/**
 * What the provider said at its finish. It is kept until the caller ends the step, because tools
 * may still be running then.
 */
export interface Settlement {
  readonly finish: string
  readonly tokens: TokenUsage
}

/**
 * Missing, negative, infinite and NaN counts become 0, so `count(-3)` is 0 and a total never
 * shrinks or turns into NaN.
 */
const count = (value = 0) => (Number.isFinite(value) && value > 0 ? value : 0)

const tokens = (usage: Usage | undefined): TokenUsage => ({
  input: count(usage?.nonCachedInputTokens),
  output: count(usage?.visibleOutputTokens),
  reasoning: count(usage?.reasoningTokens),
  cache: { read: count(usage?.cacheReadInputTokens), write: count(usage?.cacheWriteInputTokens) },
})

/**
 * The state here belongs to one step, so each provider call needs its own publisher. Callers must
 * not run two publications at once: the fragments and flags change along with the events.
 */
export const createLLMEventPublisher = (events: Pick<Event.Interface, "publish">, input: StepEvents.StepInput) => {
  const { start, emit, hasStarted } = StepEvents.make(events, input)
  const [texts, thoughts, tools] = [new Fragments("text"), new Fragments("reasoning"), ToolCalls.make(emit)]
  let hasFailed = false
  let hasProviderError = false
  let settlement: Settlement | undefined

  const endText = (textID: string) => emit(Text.Ended, { textID, text: texts.end(textID) })
  const endReasoning = (reasoningID: string, providerMetadata?: ProviderMetadata) =>
    emit(Reasoning.Ended, { reasoningID, text: thoughts.end(reasoningID), providerMetadata })

  // Ends whatever is still open, so that partial text is kept. `open` gives a copy of the ids, so
  // ending one does not disturb the loop. A second flush finds no text or reasoning left to end.
  const flush = Effect.fn("SessionRunner.flush")(function* () {
    for (const id of texts.open()) yield* endText(id)
    for (const id of thoughts.open()) yield* endReasoning(id)
    yield* tools.flush()
  })

  // Only the first failure is reported; a provider error followed by a failing stream gives one
  // `Step.Failed`. The flush comes first, so that the partial content precedes it. If nothing was
  // published before, `emit` starts the step here.
  const failAssistant = Effect.fnUntraced(function* (message: string) {
    if (hasFailed) return
    yield* flush()
    hasFailed = true
    yield* emit(Step.Failed, { error: ToolCalls.unknownError(message) })
  })

  // Records the finish but does not publish the step's end, which is left to `endAssistant`, after
  // the tools have settled.
  const finishStep = Effect.fnUntraced(function* (finish: string, usage: Usage | undefined) {
    yield* flush()
    if (settlement) throw new Error("Duplicate step finish")
    settlement = { finish, tokens: tokens(usage) }
  })

  // The fragments change as soon as this is called, before the returned effect runs, and throw on
  // an event out of order.
  const handle = (event: LLMEvent, outputPaths: ReadonlyArray<string>): Effect.Effect<void> => {
    switch (event.type) {
      case "text-start":
        texts.start(event.id)
        return emit(Text.Started, { textID: event.id })
      case "text-delta":
        texts.append(event.id, event.text)
        return emit(Text.Delta, { textID: event.id, delta: event.text })
      case "text-end":
        return endText(event.id)
      case "reasoning-start":
        thoughts.start(event.id)
        return emit(Reasoning.Started, { reasoningID: event.id, providerMetadata: event.providerMetadata })
      case "reasoning-delta":
        thoughts.append(event.id, event.text)
        return emit(Reasoning.Delta, { reasoningID: event.id, delta: event.text })
      case "reasoning-end":
        return endReasoning(event.id, event.providerMetadata)
      case "tool-input-start":
        return tools.inputStart(event)
      case "tool-input-delta":
        return tools.inputDelta(event)
      case "tool-input-end":
        return tools.inputEnd(event)
      case "tool-call":
        return tools.call(event)
      case "tool-result":
        return tools.result(event, outputPaths)
      case "tool-error":
        return tools.error(event)
      case "step-finish":
        return finishStep(event.reason, event.usage)
      case "provider-error":
        // Kept apart from `hasFailed`, which other failures set as well: the runner drops all
        // later events once this is set.
        hasProviderError = true
        return failAssistant(event.message)
      // Neither starts the step. The first event that is really published does that.
      case "step-start":
      case "finish":
        return Effect.void
    }
  }

  return {
    publish: (event: LLMEvent, outputPaths: ReadonlyArray<string> = []) => {
      // Suspended, so that nothing changes until the effect runs, and a throw in `handle` becomes
      // a defect of that effect.
      const task = Effect.suspend(() => handle(event, outputPaths))
      // A span for each delta would cost more than its publication.
      return event.type.endsWith("-delta") ? task : Effect.withSpan(task, "SessionRunner.publishLLMEvent")
    },
    emit,
    flush,
    failAssistant,
    failUnsettledTools: tools.failUnsettled,
    hasToolInput: tools.hasInput,
    /** Gives the step's id. */
    startAssistant: () => start,
    endAssistant: (data: Settlement & Pick<typeof Step.Ended.data.Type, "snapshot" | "files">) =>
      emit(Step.Ended, { ...data, cost: 0 }),
    // `start` gives the id that already exists, since a known call has been published before. An
    // unknown id is a defect.
    assistantMessageID: (callID: string) =>
      tools.has(callID) ? start : Effect.die(new Error(`Unknown tool call: ${callID}`)),
    hasAssistantStarted: hasStarted,
    // True from the first published event until the finish or a failure, so an interruption after
    // the finish does not mark the step as failed.
    hasActiveAssistant: () => hasStarted() && !settlement && !hasFailed,
    hasProviderError: () => hasProviderError,
    stepSettlement: () => settlement,
  }
}

export type Publisher = ReturnType<typeof createLLMEventPublisher>
