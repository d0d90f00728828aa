// The server's one hub of events and the owner of its durable event log. A durable event is committed before anybody
// hears of it; every other is only handed on.
import * as Event from "@zodezidez/schema/event"
import type * as LocationSchema from "@zodezidez/schema/location"
import { eq } from "drizzle-orm"
import { Cause, Context, Effect, Layer, Queue, type Scope, Stream } from "effect"
import * as Database from "./database.ts"
import { makeGlobalNode } from "./effect/app-node.ts"
import * as Commit from "./event/commit.ts"
import { Delivery, type Listener } from "./event/delivery.ts"
import { DurableStreams } from "./event/durable-stream.ts"
import { refuse, SubscriberOverflow } from "./event/errors.ts"
import { deserialize, type SerializedEvent } from "./event/serialized.ts"
import { EventSequenceTable } from "./event/sql.ts"
import * as Location from "./location.ts"

export { define, ID, versionedType } from "@zodezidez/schema/event"
export type { Listener } from "./event/delivery.ts"
export { InvalidDurableEvent, SubscriberOverflow } from "./event/errors.ts"
export { latestSequence, readAggregate } from "./event/page.ts"
export type { SerializedEvent } from "./event/serialized.ts"

export interface PublishOptions {
  readonly id?: Event.ID | undefined
  /** Travels with the event; never stored. */
  readonly metadata?: Readonly<Record<string, unknown>> | undefined
  /** The current location service's, unless given. */
  readonly location?: LocationSchema.Ref | undefined
  /** Runs inside the commit of a durable event and is given its number; its failure undoes the commit. */
  readonly commit?: ((seq: number) => Commit.Work) | undefined
}

export interface ReplayOptions {
  /** Becomes the aggregate's owner when it has none. */
  readonly ownerID?: string | undefined
  /** Refuses an event of another owner, which is otherwise passed over. */
  readonly strictOwner?: boolean | undefined
  /** Hands the event on like a published one. */
  readonly publish?: boolean | undefined
}

type Data<D extends Event.AnyDefinition> = D["data"]["Type"]
type Committed<D extends Event.AnyDefinition> = D["Type"] & {
  readonly durable: NonNullable<Event.Envelope["durable"]>
}

/** Every refusal of an event, and every failure of the database, is a defect. */
export interface Interface {
  readonly publish: <D extends Event.AnyDefinition>(
    definition: D,
    data: Data<D>,
    options?: PublishOptions,
  ) => Effect.Effect<D["Type"]>
  /** The events of one type, from when the stream starts. */
  readonly subscribe: <D extends Event.AnyDefinition>(definition: D) => Stream.Stream<D["Type"]>
  readonly all: () => Stream.Stream<Event.Envelope>
  /** An aggregate's events after the given number, each once and in order: the stored ones, then every new one. */
  readonly durable: (from: {
    readonly aggregateID: string
    readonly after?: number | undefined
  }) => Stream.Stream<Event.Envelope>
  /** Calls the listener within each `publish`; gives the operation that removes it. */
  readonly listen: (listener: Listener) => Effect.Effect<Effect.Effect<void>>
  /** Lets the projector write inside the commit of every event of the type, whatever its version. */
  readonly project: <D extends Event.AnyDefinition>(
    definition: D,
    projector: (event: Committed<D>) => Commit.Work,
  ) => Effect.Effect<void>
  /** Commits an event that was made on another server. */
  readonly replay: (event: SerializedEvent, options?: ReplayOptions) => Effect.Effect<void>
  /** Replays consecutive events of one aggregate and gives its id. */
  readonly replayAll: (
    events: ReadonlyArray<SerializedEvent>,
    options?: ReplayOptions,
  ) => Effect.Effect<string | undefined>
  /** Deletes an aggregate's events; its next one is again its first. */
  readonly remove: (aggregateID: string) => Effect.Effect<void>
  readonly claim: (aggregateID: string, ownerID: string) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Event") {}

const make = Effect.fnUntraced(function* (beforeRead?: Effect.Effect<void>) {
  const { db } = yield* Database.Service
  const commit = Commit.make(db)
  const delivery = new Delivery()
  const streams = new DurableStreams(db, beforeRead)
  const projectors = new Map<string, ReadonlyArray<(event: any) => Commit.Work>>()
  yield* Effect.addFinalizer(() => Effect.andThen(streams.close, delivery.close))

  const store = (request: Omit<Commit.Commit, "projectors" | "committed">, deliver = true) =>
    commit({
      ...request,
      projectors: projectors.get(request.event.type) ?? [],
      committed: (event, serialized) => {
        streams.wake(serialized.aggregateID)
        return deliver ? delivery.deliverCommitted(event, serialized) : Effect.void
      },
    })

  const publish: Interface["publish"] = (definition, data, options = {}) =>
    Effect.withFiber((fiber) => {
      const { id = Event.ID.create(), metadata, commit: hook } = options
      const location = options.location ?? currentLocation(fiber.context)
      const event: Event.Envelope = {
        id,
        ...(metadata && { metadata }),
        type: definition.type,
        ...(location && { location }),
        data,
      }
      if (definition.durable) return store({ definition, event, hook })
      if (hook) return refuse(definition.type, "Local commit hooks require a durable event")
      return Effect.as(delivery.deliver(event), event)
    })

  const replay: Interface["replay"] = Effect.fnUntraced(function* (serialized, { publish, ...owner } = {}) {
    const { definition, event } = deserialize(serialized)
    yield* store({ definition, event, replay: { ...serialized, ...owner } }, publish === true)
  })

  return Service.of({
    publish,
    subscribe: (definition) => delivery.ofType(definition.type),
    all: () => delivery.everything(),
    durable: ({ aggregateID, after }) => streams.stream(aggregateID, after),
    listen: (listener) => delivery.listen(listener),
    project: ({ type }, projector) =>
      Effect.sync(() => {
        projectors.set(type, [...(projectors.get(type) ?? []), projector])
      }),
    replay,
    replayAll: Effect.fnUntraced(function* (events, options) {
      const [first] = events
      if (!first?.aggregateID) return undefined
      const { aggregateID, seq: start = 0 } = first
      if (events.some((event) => event.aggregateID !== aggregateID)) {
        return yield* refuse(first.type ?? "unknown", "Replay events must belong to the same aggregate")
      }
      for (const [index, { seq, type }] of events.entries()) {
        if (seq === start + index) continue
        return yield* refuse(type, `Replay sequence mismatch at index ${index}: expected ${start + index}, got ${seq}`)
      }
      for (const event of events) yield* replay(event, options)
      return aggregateID
    }),
    // The events go with their sequence row.
    remove: (aggregateID) =>
      Effect.orDie(db.delete(EventSequenceTable).where(eq(EventSequenceTable.aggregate_id, aggregateID)).run()).pipe(
        Effect.asVoid,
      ),
    claim: (aggregateID, ownerID) =>
      db
        .update(EventSequenceTable)
        .set({ owner_id: ownerID })
        .where(eq(EventSequenceTable.aggregate_id, aggregateID))
        .run()
        .pipe(Effect.orDie, Effect.asVoid),
  })
})

const currentLocation = (context: Context.Context<never>): LocationSchema.Ref | undefined => {
  const location = Context.getOrUndefined(context, Location.Service)
  return location && Location.toRef(location)
}

/** `beforeRead` runs before every read of a durable stream. */
export const layerWith = (options: { readonly beforeRead?: Effect.Effect<void> } = {}) =>
  Layer.effect(Service, make(options.beforeRead))
export const layer = layerWith()
export const node = makeGlobalNode({ service: Service, layer, deps: [Database.node] })

/** Every event published while the scope is open. A reader that falls `capacity` events behind loses the stream. */
export const allBounded = (
  events: Pick<Interface, "listen">,
  capacity: number,
): Effect.Effect<Stream.Stream<Event.Envelope, SubscriberOverflow>, never, Scope.Scope> =>
  Effect.gen(function* () {
    const queue = yield* Effect.acquireRelease(
      Queue.dropping<Event.Envelope, SubscriberOverflow>(capacity),
      Queue.shutdown,
    )
    yield* Effect.acquireRelease(
      events.listen((event) =>
        Effect.sync(() => {
          if (!Queue.offerUnsafe(queue, event))
            Queue.failCauseUnsafe(queue, Cause.fail(new SubscriberOverflow({ capacity })))
        }),
      ),
      (remove) => remove,
    )
    return Stream.fromQueue(queue)
  })
