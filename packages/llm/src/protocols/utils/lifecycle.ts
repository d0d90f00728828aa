// The open step and blocks of one answer. It adds the start and end events that a provider leaves implicit, so that
// readers see one order whoever serves the model.
import type { ProviderMetadata } from "@zodezidez/schema/llm"
import { LLMEvent, type UsageFields } from "../../schema/events.ts"
import type { FinishReason } from "../../schema/ids.ts"
import { defined } from "../shared.ts"

/** The events of the provider's event in hand; operations append to it. */
export type Events = Array<LLMEvent>

interface Finish {
  readonly reason: FinishReason
  readonly usage?: UsageFields | undefined
  readonly providerMetadata?: ProviderMetadata | undefined
}

export class Lifecycle {
  #stepStarted = false
  readonly #text = new Set<string>()
  readonly #reasoning = new Set<string>()

  stepStart(events: Events) {
    if (!this.#stepStarted) events.push({ type: "step-start", index: 0 })
    this.#stepStarted = true
  }

  /** For the events that a protocol builds itself. */
  emit(events: Events, own: ReadonlyArray<LLMEvent>) {
    if (own.length > 0) this.stepStart(events)
    events.push(...own)
  }

  textDelta(events: Events, id: string, text: string) {
    if (!this.#text.has(id)) this.emit(events, [{ type: "text-start", id }])
    this.#text.add(id)
    events.push({ type: "text-delta", id, text })
  }

  textEnd(events: Events, id: string, providerMetadata?: ProviderMetadata) {
    if (this.#text.delete(id)) events.push(defined({ type: "text-end", id, providerMetadata }))
  }

  reasoningStart(events: Events, id: string, providerMetadata?: ProviderMetadata) {
    if (!this.#reasoning.has(id)) this.emit(events, [defined({ type: "reasoning-start", id, providerMetadata })])
    this.#reasoning.add(id)
  }

  /** The metadata reaches only the start event, when this delta opens the block. */
  reasoningDelta(events: Events, id: string, text: string, providerMetadata?: ProviderMetadata) {
    this.reasoningStart(events, id, providerMetadata)
    events.push({ type: "reasoning-delta", id, text })
  }

  reasoningEnd(events: Events, id: string, providerMetadata?: ProviderMetadata) {
    if (this.#reasoning.delete(id)) events.push(defined({ type: "reasoning-end", id, providerMetadata }))
  }

  finish(events: Events, finish: Finish) {
    this.stepStart(events)
    for (const id of this.#reasoning) this.reasoningEnd(events, id)
    for (const id of this.#text) this.textEnd(events, id)
    events.push(LLMEvent.stepFinish({ index: 0, ...defined(finish) }), LLMEvent.finish(defined(finish)))
    this.#stepStarted = false
  }
}
