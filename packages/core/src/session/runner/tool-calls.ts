// Follows the tool calls of one step from their input to their result, and publishes each stage. An event out of order is
// a defect.
import type { LLMEvent } from "@zodezidez/llm/schema/events"
import { ToolOutput, toolResultText } from "@zodezidez/llm/schema/tool-result"
import { isRecord } from "@zodezidez/llm/utils/record"
import type { ProviderMetadata } from "@zodezidez/schema/llm"
import { Tool } from "@zodezidez/schema/session-event"
import { Effect } from "effect"
import { Fragments } from "./fragments.ts"
import type { Emit } from "./step-events.ts"

/**
 * Picks the one event shape that carries the given type, so each handler sees just the fields of
 * its own event.
 */
type Of<Type extends LLMEvent["type"]> = Extract<LLMEvent, { readonly type: Type }>
type Named = Pick<Of<"tool-call">, "id" | "name">

/**
 * The optional fields double as the stage of the call: no input means that it is still streaming,
 * no provider that the call itself has not come, no settled that it has no outcome yet.
 */
interface Call {
  readonly name: string
  /** Set when all of it has come. */
  input?: string
  /** Set by the call itself. */
  provider?: { readonly executed: boolean; readonly metadata: ProviderMetadata | undefined }
  /**
   * Set before the outcome is published, by a result, an error or failUnsettled, so that a call
   * gets one outcome at most.
   */
  settled?: true
}

/**
 * Published inputs and structured outputs have to be records: the text "done" becomes { value:
 * "done" }.
 */
const toRecord = (value: unknown) => (isRecord(value) ? value : { value })
export const unknownError = (message: string) => ({ type: "unknown", message }) as const

/**
 * Holds the state of one step, so each step needs its own. The usual order is inputStart,
 * inputDelta, inputEnd, call, then result or error. Most checks throw as soon as the method is
 * called, before there is an effect to run.
 */
export const make = (emit: Emit) => {
  const calls = new Map<string, Call>()
  const inputs = new Fragments("tool input")

  const checkName = (what: string, call: Call, { id, name }: Named) => {
    if (call.name !== name) throw new Error(`Tool ${what} name changed for ${id}: ${call.name} -> ${name}`)
    return call
  }
  const started = (what: "delta" | "end", event: Named) => {
    const call = calls.get(event.id)
    if (!call) throw new Error(`Tool input ${what} before start: ${event.id}`)
    return checkName("input", call, event)
  }
  // Looks for the provider and not just for the entry: a call whose input has streamed in, but
  // which was never made, can't have an outcome.
  const called = (what: "result" | "error", event: Named) => {
    const call = calls.get(event.id)
    if (!call?.provider) throw new Error(`Tool ${what} before call: ${event.id}`)
    return checkName(what, call, event)
  }

  const inputStart = ({ id, name }: Named) => {
    if (calls.has(id)) throw new Error(`Duplicate tool input start: ${id}`)
    calls.set(id, { name })
    inputs.start(id)
    return emit(Tool.Input.Started, { callID: id, name })
  }

  // Shared by inputEnd and flush. The entry is there in both cases, because inputStart adds it
  // together with the fragment.
  const endInput = (id: string) => {
    const text = inputs.end(id)
    calls.get(id)!.input = text
    return emit(Tool.Input.Ended, { callID: id, text })
  }

  const inputEnd = (event: Named) => {
    // Compared with undefined, since the input of a tool without arguments may be an empty text,
    // which has ended all the same.
    if (started("end", event).input !== undefined) throw new Error(`Duplicate tool input end: ${event.id}`)
    return endInput(event.id)
  }

  return {
    has: (id: string) => calls.has(id),
    /** Whether a text is the input of a call. */
    hasInput: (text: string) => [...calls.values()].some(({ input }) => input === text),
    inputStart,
    inputEnd,
    inputDelta: (event: Of<"tool-input-delta">) => {
      if (started("delta", event).input !== undefined) throw new Error(`Tool input delta after end: ${event.id}`)
      inputs.append(event.id, event.text)
      return emit(Tool.Input.Delta, { callID: event.id, delta: event.text })
    },
    // Closes the inputs that were cut off midway. Their calls stay unsettled, and failUnsettled
    // can still fail them.
    flush: () => Effect.forEach(inputs.open(), endInput, { discard: true }),

    call: Effect.fnUntraced(function* (event: Of<"tool-call">) {
      // A call may come whole, without a streamed input. Its start and end are then made up here,
      // so that listeners see the same stages for each call.
      if (!calls.has(event.id)) yield* inputStart(event)
      const call = calls.get(event.id)!
      if (call.input === undefined) yield* inputEnd(event)
      // The provider is set a few lines below, so finding one here means that the call came
      // before. The name is checked first.
      if (checkName("call", call, event).provider) throw new Error(`Duplicate tool call: ${event.id}`)
      const provider = { executed: event.providerExecuted === true, metadata: event.providerMetadata }
      call.provider = provider
      yield* emit(Tool.Called, { callID: event.id, tool: event.name, input: toRecord(event.input), provider })
    }),

    result: (event: Of<"tool-result">, outputPaths: ReadonlyArray<string>) => {
      const { id: callID, result } = event
      const call = called("result", event)
      // The call was given up, and now fails for that very reason.
      if (call.settled && result.type === "error") return Effect.void
      // What is left here is a second outcome that is not an error, even if the first came from
      // failUnsettled.
      if (call.settled) throw new Error(`Duplicate tool result: ${callID}`)
      call.settled = true
      // Either event may say that the provider ran the tool; the result alone need not repeat it.
      const executed = event.providerExecuted === true || call.provider?.executed === true
      const provider = { executed, metadata: event.providerMetadata }
      if (result.type === "error") {
        return emit(Tool.Failed, { callID, error: unknownError(toolResultText(result.value)), result, provider })
      }
      // The output that came with the event wins. Otherwise it is derived from the result, which
      // is no error at this point.
      const { structured, content } = event.output ?? ToolOutput.fromResultValue(result)!
      // The raw result is kept for provider-run tools only; it is what the history later sends
      // back for them.
      const output = { structured: toRecord(structured), content, outputPaths, result: executed ? result : undefined }
      return emit(Tool.Success, { callID, ...output, provider })
    },

    error: (event: Of<"tool-error">) => {
      const call = called("error", event)
      if (call.settled) throw new Error(`Duplicate tool error: ${event.id}`)
      call.settled = true
      const provider = { executed: call.provider?.executed === true, metadata: event.providerMetadata }
      return emit(Tool.Failed, { callID: event.id, error: unknownError(event.message), provider })
    },

    failUnsettled: Effect.fn("SessionRunner.failUnsettledTools")(function* (message: string, hostedOnly = false) {
      // With hostedOnly, calls that the provider does not run are left open, and so are those that
      // never got beyond their input, as they have no provider yet.
      for (const [callID, call] of calls) {
        const { provider = { executed: false } } = call
        if (call.settled || (hostedOnly && !provider.executed)) continue
        call.settled = true
        yield* emit(Tool.Failed, { callID, error: unknownError(message), provider })
      }
    }),
  }
}
