// Lets a running tool put questions to the user and wait for the answers.
import { type Answer, Event as Events, ID, type Request } from "@zodezidez/schema/question"
import { Context, Effect, Layer, Schema } from "effect"
import { makeLocationNode } from "./effect/app-node.ts"
import * as Event from "./event.ts"
import * as Location from "./location.ts"
import * as Pending from "./util/pending.ts"

export * from "@zodezidez/schema/question"

export class RejectedError extends Schema.TaggedError<RejectedError>()("QuestionV2.RejectedError", {}) {
  override get message() {
    return "The user dismissed this question"
  }
}

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("QuestionV2.NotFoundError", { requestID: ID }) {}

type Answers = ReadonlyArray<Answer>

export interface Interface {
  /** The answers as the user gave them, whatever their number. */
  readonly ask: (input: Omit<Request, "id">) => Effect.Effect<Answers, RejectedError>
  readonly reply: (input: { readonly requestID: ID; readonly answers: Answers }) => Effect.Effect<void, NotFoundError>
  readonly reject: (requestID: ID) => Effect.Effect<void, NotFoundError>
  /** The oldest first. */
  readonly list: () => Effect.Effect<ReadonlyArray<Request>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Question") {}

const make = Effect.gen(function* () {
  const events = yield* Event.Service
  const location = Location.toRef(yield* Location.Service)
  const pending = yield* Pending.make<Request, Answers, RejectedError>("question", () => new RejectedError())

  const claim = Effect.fnUntraced(function* (requestID: ID) {
    const item = pending.get(requestID)
    return item && pending.claim(item) ? item : yield* new NotFoundError({ requestID })
  })

  return Service.of({
    ask: Effect.fn("QuestionV2.ask")(function* (input) {
      const request = { id: ID.create(), ...input }
      return yield* pending.ask(request.id, request, events.publish(Events.Asked, request, { location }))
    }),
    reply: Effect.fn("QuestionV2.reply")(function* ({ requestID, answers }) {
      const item = yield* claim(requestID)
      const data = { sessionID: item.value.sessionID, requestID, answers: answers.map((answer) => [...answer]) }
      yield* Pending.settle(item, events.publish(Events.Replied, data, { location }), Effect.succeed(answers))
    }, Effect.uninterruptible),
    reject: Effect.fn("QuestionV2.reject")(function* (requestID) {
      const item = yield* claim(requestID)
      const announce = events.publish(Events.Rejected, { sessionID: item.value.sessionID, requestID }, { location })
      yield* Pending.settle(item, announce, Effect.fail(new RejectedError()))
    }, Effect.uninterruptible),
    list: Effect.fn("QuestionV2.list")(() => Effect.sync(() => pending.list().map(({ value }) => value))),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [Event.node, Location.node] })
