// Keeps the agent's todo list of each session, and tells the location's clients when it changes.
import type { SessionID } from "@zodezidez/schema/session-id"
import { Event as Events, type Todo } from "@zodezidez/schema/session-todo"
import { Context, Effect, Layer } from "effect"
import * as Database from "../database.ts"
import { makeLocationNode } from "../effect/app-node.ts"
import * as Event from "../event.ts"
import * as Location from "../location.ts"
import * as TodoRows from "./todo-rows.ts"

export { Todo } from "@zodezidez/schema/session-todo"

/**
 * Neither method has an error in its type: a failing database ends in a defect.
 */
export interface Interface {
  /** Replaces the whole list. */
  readonly update: (input: {
    readonly sessionID: SessionID
    readonly todos: ReadonlyArray<Todo>
  }) => Effect.Effect<void>
  readonly get: (sessionID: SessionID) => Effect.Effect<ReadonlyArray<Todo>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/SessionTodo") {}

const make = Effect.gen(function* () {
  const { db } = yield* Database.Service
  const events = yield* Event.Service
  // Read once, as the service is built, and attached to each event it publishes.
  const location = Location.toRef(yield* Location.Service)

  return Service.of({
    update: Effect.fn("SessionTodo.update")(function* ({ sessionID, todos }) {
      // Storing comes first: if it fails, nothing is published, and a client that reads the list
      // on hearing the event finds the new one.
      yield* TodoRows.replace(db, sessionID, todos)
      // Carries the whole list, so a listener needs no second read.
      yield* events.publish(Events.Updated, { sessionID, todos }, { location })
    }, Effect.orDie),
    get: Effect.fn("SessionTodo.get")((sessionID) => TodoRows.read(db, sessionID), Effect.orDie),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [Event.node, Database.node, Location.node] })
