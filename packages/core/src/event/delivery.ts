// Hands events to whoever listens in this process: first to the listeners, within the publisher's task, then to the
// streams of their subscribers.
import type * as Event from "@zodezidez/schema/event"
import { Cause, Effect, PubSub, Stream } from "effect"
import type { SerializedEvent } from "./serialized.ts"

/** A durable event comes with the form in which other servers can replay it. */
export type Listener = (event: Event.Envelope, serialized?: SerializedEvent) => Effect.Effect<void>

export class Delivery {
  /** Replaced at every change, so that an event reaches those who listened when its delivery began. */
  private listeners: ReadonlyArray<{ readonly call: Listener }> = []
  private readonly all = Effect.runSync(PubSub.unbounded<Event.Envelope>())
  private readonly types = new Map<string, PubSub.PubSub<Event.Envelope>>()

  /** Gives the operation that removes the listener again. */
  listen(call: Listener): Effect.Effect<Effect.Effect<void>> {
    return Effect.sync(() => {
      const listener = { call }
      this.listeners = [...this.listeners, listener]
      return Effect.sync(() => {
        this.listeners = this.listeners.filter((each) => each !== listener)
      })
    })
  }

  everything(): Stream.Stream<Event.Envelope> {
    return Stream.fromPubSub(this.all)
  }

  ofType(type: string): Stream.Stream<Event.Envelope> {
    return Stream.suspend(() => {
      if (PubSub.isShutdownUnsafe(this.all)) return Stream.empty
      let channel = this.types.get(type)
      if (channel === undefined) {
        channel = Effect.runSync(PubSub.unbounded<Event.Envelope>())
        this.types.set(type, channel)
      }
      return Stream.fromPubSub(channel)
    })
  }

  /** A failing listener fails the publisher. */
  readonly deliver = Effect.fnUntraced({ self: this }, function* (event: Event.Envelope) {
    for (const { call } of this.listeners) yield* call(event)
    this.offer(event)
  })

  /** The event stands already, so a failing listener is only reported. */
  readonly deliverCommitted = Effect.fnUntraced(
    { self: this },
    function* (event: Event.Envelope, serialized: SerializedEvent) {
      for (const { call } of this.listeners) {
        yield* Effect.catchCause(
          Effect.suspend(() => call(event, serialized)),
          (cause) =>
            Cause.hasInterruptsOnly(cause)
              ? Effect.void
              : Effect.logError("Event listener failed", { eventID: event.id, eventType: event.type }, cause),
        )
      }
      this.offer(event)
    },
  )

  private offer(event: Event.Envelope) {
    const channel = this.types.get(event.type)
    if (channel) PubSub.publishUnsafe(channel, event)
    PubSub.publishUnsafe(this.all, event)
  }

  /** Ends every subscriber's stream. */
  readonly close = Effect.suspend(() =>
    Effect.forEach([this.all, ...this.types.values()], PubSub.shutdown, { discard: true }),
  )
}
