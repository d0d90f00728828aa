// The entry to second-generation sessions. It writes no state of a session itself: every change is an event whose
// projection writes the rows. `session/README.md` follows a prompt through the engine.
import { SessionDurable } from "@zodezidez/schema/durable-event-manifest"
import type { Envelope } from "@zodezidez/schema/event"
import type * as Model from "@zodezidez/schema/model"
import * as SessionEvent from "@zodezidez/schema/session-event"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { Context, DateTime, Effect, Layer, Stream } from "effect"
import * as Database from "./database.ts"
import { makeGlobalNode } from "./effect/app-node.ts"
import * as Event from "./event.ts"
import * as LocationServiceMap from "./location-service-map.ts"
import * as Project from "./project.ts"
import { resolvePrompt } from "./session/attachment.ts"
import type { Interface } from "./session/contract.ts"
import * as Create from "./session/create.ts"
import { NotFoundError, OperationUnavailableError, PromptConflictError } from "./session/errors.ts"
import * as SessionExecution from "./session/execution.ts"
import * as SessionInput from "./session/input.ts"
import * as Pages from "./session/pages.ts"
import * as SessionProjector from "./session/projector.ts"
import * as SessionRevert from "./session/revert.ts"
import type { ID, Info } from "./session/schema.ts"
import * as SessionStore from "./session/store.ts"
import type * as Snapshot from "./snapshot.ts"
import * as KeyedMutex from "./util/keyed-mutex.ts"

export { State as RevertState } from "@zodezidez/schema/revert"
export { ID, Info, ListAnchor } from "@zodezidez/schema/session"
export type * from "./session/contract.ts"
export * from "./session/errors.ts"
export type { ListInput } from "./session/pages.ts"

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Session") {}

/**
 * When a client's request began to arrive, in the time of `performance.now`. A prompt with pictures is not stored until
 * much later, and an interrupt that comes meanwhile is meant for it too.
 */
export const AskedAt = Context.Reference<number | undefined>("@zodezidez/SessionAskedAt", {
  defaultValue: () => undefined,
})
const askedAt = Effect.map(AskedAt, (time) => time ?? performance.now())

const ownTypes = new Set<string>(SessionEvent.DurableDefinitions.map(({ type }) => type))
/** The first generation's events of a session stand in the same log. */
const isOwn = (event: Envelope): event is SessionEvent.Durable => ownTypes.has(event.type)

const isSameModel = (a: Model.Ref, b: Model.Ref) =>
  a.providerID === b.providerID && a.id === b.id && (a.variant ?? "default") === (b.variant ?? "default")

const unavailable = (operation: OperationUnavailableError["operation"]) =>
  Effect.fail(new OperationUnavailableError({ operation }))

const make = Effect.gen(function* () {
  const database = yield* Database.Service
  const events = yield* Event.Service
  const execution = yield* SessionExecution.Service
  const store = yield* SessionStore.Service
  const locations = yield* LocationServiceMap.Service
  const reverts = yield* KeyedMutex.make
  /** When the latest interrupt of each session was asked for. */
  const interrupts = new Map<ID, number>()
  const { db } = database

  const get = Effect.fn("V2Session.get")(function* (sessionID: ID) {
    return (yield* store.get(sessionID)) ?? (yield* new NotFoundError({ sessionID }))
  })

  const newMessage = (sessionID: ID) =>
    Effect.map(DateTime.now, (timestamp) => ({ sessionID, messageID: SessionMessage.ID.create(), timestamp }))

  /** One at a time: a second staging would take the half-reverted files for those to come back to. */
  const reverting = <A, E>(
    sessionID: ID,
    operation: (session: Info) => Effect.Effect<A, E, Database.Service | Event.Service | Snapshot.Service>,
  ) =>
    Effect.gen(function* () {
      const session = yield* get(sessionID)
      const place =
        (yield* store.place(session)) ??
        (yield* Effect.die(new Error("The workspace of the session is not served by this API")))
      return yield* Effect.provide(operation(session), Layer.orDie(locations.get(place)))
    }).pipe(
      Effect.provideService(Database.Service, database),
      Effect.provideService(Event.Service, events),
      reverts.withLock(sessionID),
    )

  return Service.of({
    create: yield* Create.make,
    get,
    list: Effect.fn("V2Session.list")((input = {}) => Pages.sessions(db, input)),
    messages: Effect.fn("V2Session.messages")((input) =>
      Effect.andThen(get(input.sessionID), Pages.messages(db, input)),
    ),
    message: Effect.fn("V2Session.message")(function* ({ sessionID, messageID }) {
      const found = yield* store.message(messageID)
      return found?.sessionID === sessionID ? found.message : undefined
    }),
    context: Effect.fn("V2Session.context")((sessionID) => Effect.andThen(get(sessionID), store.context(sessionID))),
    events: ({ sessionID, after }) =>
      Stream.unwrap(Effect.as(get(sessionID), Stream.filter(events.durable({ aggregateID: sessionID, after }), isOwn))),
    history: Effect.fn("V2Session.history")(function* ({ sessionID, after, limit }) {
      yield* get(sessionID)
      return yield* Event.readAggregate(db, { aggregateID: sessionID, after, limit, manifest: SessionDurable })
    }),

    prompt: Effect.fn("V2Session.prompt")(function* (input) {
      const { sessionID, id = SessionMessage.ID.create(), delivery = "steer" } = input
      const asked = yield* askedAt
      if (!(yield* store.place(yield* get(sessionID)))) return yield* unavailable("prompt")
      const request = { id, sessionID, prompt: resolvePrompt(input.prompt), delivery }
      const admit = Effect.gen(function* () {
        const { revert } = yield* get(sessionID)
        // New work makes a staged revert final, or else clearing that would overwrite the work. A prompt that comes again, or
        // will be refused for its id, is none.
        const isKnown = (yield* SessionInput.find(db, id)) ?? (yield* store.message(id))
        if (!isKnown) yield* SessionRevert.commit({ id: sessionID, revert })
        return yield* SessionInput.admit(db, events, request)
      })
      const admitted = yield* admit.pipe(
        Effect.provideService(Event.Service, events),
        Effect.catchDefect((defect) =>
          defect instanceof SessionInput.LifecycleConflict ? Effect.undefined : Effect.die(defect),
        ),
        reverts.withLock(sessionID),
      )
      if (!admitted || !SessionInput.equivalent(admitted, request)) {
        return yield* new PromptConflictError({ sessionID, messageID: id })
      }
      const isInterrupted = asked < (interrupts.get(sessionID) ?? 0)
      if (input.resume !== false && !isInterrupted) yield* execution.wake(sessionID)
      return admitted
    }, Effect.uninterruptible),
    switchAgent: Effect.fn("V2Session.switchAgent")(function* ({ sessionID, agent }) {
      yield* get(sessionID)
      yield* events.publish(SessionEvent.AgentSwitched, { ...(yield* newMessage(sessionID)), agent })
    }),
    switchModel: Effect.fn("V2Session.switchModel")(function* ({ sessionID, model }) {
      const { model: current } = yield* get(sessionID)
      if (current && isSameModel(current, model)) return
      yield* events.publish(SessionEvent.ModelSwitched, { ...(yield* newMessage(sessionID)), model })
    }),
    active: execution.active,
    resume: Effect.fn("V2Session.resume")((sessionID) => Effect.andThen(get(sessionID), execution.resume(sessionID))),
    interrupt: Effect.fn("V2Session.interrupt")(function* (sessionID) {
      interrupts.set(sessionID, yield* askedAt)
      yield* execution.interrupt(sessionID)
    }, Effect.uninterruptible),
    revert: {
      stage: Effect.fn("V2Session.revert.stage")(({ sessionID, ...input }) =>
        reverting(sessionID, (session) =>
          // A turn that went on would write over the reverted files, and clearing the revert over its work. An unknown message
          // stops nothing.
          SessionRevert.plan({ sessionID, messageID: input.messageID }).pipe(
            Effect.andThen(execution.interrupt(sessionID)),
            Effect.andThen(SessionRevert.stage({ session, ...input })),
          ),
        ),
      ),
      clear: Effect.fn("V2Session.revert.clear")((sessionID) => reverting(sessionID, SessionRevert.clear)),
      commit: Effect.fn("V2Session.revert.commit")((sessionID) => reverting(sessionID, SessionRevert.commit)),
    },

    shell: Effect.fn("V2Session.shell")(() => unavailable("shell")),
    skill: Effect.fn("V2Session.skill")(() => unavailable("skill")),
    compact: Effect.fn("V2Session.compact")(({ sessionID }) => Effect.andThen(get(sessionID), unavailable("compact"))),
    wait: Effect.fn("V2Session.wait")((sessionID) => Effect.andThen(get(sessionID), unavailable("wait"))),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [
    ...([Database.node, Event.node, Project.node, SessionExecution.node] as const),
    ...([SessionStore.node, LocationServiceMap.node, SessionProjector.node] as const),
  ],
})
