// Keeps the agent's todo list of each session.
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as TodoRows from "@zodezidez/core/session/todo-rows"
import type { SessionID } from "@zodezidez/schema/session-id"
import { Event, type Todo } from "@zodezidez/schema/session-todo"
import { Context, Effect, Layer } from "effect"
import * as EventV2Bridge from "../event-v2-bridge.ts"

export { Todo } from "@zodezidez/schema/session-todo"

/**
 * Neither method has a typed error: failures become defects through `Effect.orDie`, so a caller
 * can't handle them as ordinary errors.
 */
export interface Interface {
  /** Replaces the whole list. */
  readonly update: (input: {
    readonly sessionID: SessionID
    readonly todos: ReadonlyArray<Todo>
  }) => Effect.Effect<void>
  readonly get: (sessionID: SessionID) => Effect.Effect<ReadonlyArray<Todo>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/SessionTodo") {}

const make = Effect.gen(function* () {
  // Taken once when the service is built, so the methods ask their callers for no database.
  const { db } = yield* Database.Service
  const events = yield* EventV2Bridge.Service

  return Service.of({
    update: Effect.fn("Todo.update")(function* ({ sessionID, todos }) {
      // Stored before it is announced: if the write fails, no event goes out, and whoever reads
      // the list on hearing the event finds the new one.
      yield* TodoRows.replace(db, sessionID, todos)
      // Carries the whole list, also when it is empty, so listeners need no earlier state.
      yield* events.publish(Event.Updated, { sessionID, todos })
    }, Effect.orDie),

    get: Effect.fn("Todo.get")((sessionID) => TodoRows.read(db, sessionID), Effect.orDie),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [Database.node, EventV2Bridge.node] })
export const use = serviceUse(Service)
