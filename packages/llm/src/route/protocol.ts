// A wire protocol: how a request becomes the provider's body, and how the provider's events become ours.
import { type Effect, Schema } from "effect"
import type { LLMError } from "../schema/errors.ts"
import type { LLMEvent } from "../schema/events.ts"
import type { ProtocolID } from "../schema/ids.ts"
import type { LLMRequest } from "../schema/request.ts"

export interface ProtocolBody<Body> {
  /** Only checks: what passes is sent as its plain JSON text. */
  readonly schema: Schema.Codec<Body, unknown>
  readonly from: (request: LLMRequest) => Effect.Effect<Body, LLMError>
}

export interface ProtocolStream<Event, State> {
  /** Decodes one frame. */
  readonly event: Schema.Codec<Event, unknown>
  /** The state belongs to one answer, and `step` changes it in place. */
  readonly initial: (request: LLMRequest) => State
  /** Appends the events to emit, or throws an `LLMError`. */
  readonly step: (state: State, event: Event, events: Array<LLMEvent>) => void
  /** True for the last event to read. */
  readonly terminal?: (event: Event) => boolean
  /** Appends the events to emit when the input has ended without a failure. */
  readonly onHalt?: (state: State, events: Array<LLMEvent>) => void
}

export interface Protocol<Body, Event, State> {
  readonly id: ProtocolID
  readonly body: ProtocolBody<Body>
  readonly stream: ProtocolStream<Event, State>
}

export const make = <Body, Event, State>(protocol: Protocol<Body, Event, State>) => protocol

export const jsonEvent = <Event>(schema: Schema.Codec<Event, unknown>) => Schema.fromJsonString(schema)
