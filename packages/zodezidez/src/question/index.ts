// Puts the agent's multiple-choice questions to the user, and lets the tool call wait for the answers.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as QuestionV1 from "@zodezidez/schema/v1/question"
import { Context, Effect, Exit, Layer, Schema } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
import * as PendingRequests from "../effect/pending-requests.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"

export * from "@zodezidez/schema/v1/question"

/** The user dismissed the question, and the agent stops. */
export class RejectedError extends Schema.TaggedError<RejectedError>()("QuestionRejectedError", {}) {
  override get message() {
    return "The user dismissed this question"
  }
}

/** The question was never asked, or is settled already. */
export class NotFoundError extends Schema.TaggedError<NotFoundError>()("Question.NotFoundError", {
  requestID: QuestionV1.ID,
}) {}

type Answers = ReadonlyArray<QuestionV1.Answer>

export interface Interface {
  /**
   * Gives one answer for each question in their order, just as the user's client sent them: there may be fewer, and an
   * answer may be empty. The request is withdrawn, and the caller interrupted, when the signal is aborted.
   */
  readonly ask: (input: Omit<QuestionV1.Request, "id">, abort?: AbortSignal) => Effect.Effect<Answers, RejectedError>
  readonly reply: (input: {
    readonly requestID: QuestionV1.ID
    readonly answers: Answers
  }) => Effect.Effect<void, NotFoundError>
  readonly reject: (requestID: QuestionV1.ID) => Effect.Effect<void, NotFoundError>
  /** What waits for an answer in all sessions of the instance, in the order in which it was asked. */
  readonly list: () => Effect.Effect<ReadonlyArray<QuestionV1.Request>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Question") {}

const make = Effect.gen(function* () {
  const events = yield* EventV2Bridge.Service
  const state = yield* InstanceState.make(() =>
    PendingRequests.make<QuestionV1.Request, Answers, RejectedError>(() => Exit.fail(new RejectedError())),
  )

  /** Takes a request out for its answer to `reply` or `reject`. */
  const take = Effect.fnUntraced(function* (answer: string, requestID: QuestionV1.ID) {
    const asked = (yield* InstanceState.get(state)).take(requestID)
    if (asked) return asked
    yield* Effect.logWarning(`${answer} for unknown request`, { requestID })
    return yield* new NotFoundError({ requestID })
  })

  return Service.of({
    ask: Effect.fn("Question.ask")(function* (input, abort) {
      const pending = yield* InstanceState.get(state)
      const request = { id: QuestionV1.ID.ascending(), ...input }
      yield* Effect.logInfo("asking", { id: request.id, questions: request.questions.length })
      return yield* pending.ask(request, events.publish(QuestionV1.Event.Asked, request), abort)
    }),

    reply: Effect.fn("Question.reply")(function* ({ requestID, answers }) {
      const { request, answer } = yield* take("reply", requestID)
      yield* Effect.logInfo("replied", { requestID, answers })
      yield* Effect.ensuring(
        events.publish(QuestionV1.Event.Replied, { sessionID: request.sessionID, requestID, answers }),
        Effect.sync(() => answer(Exit.succeed(answers))),
      )
    }, Effect.uninterruptible),

    reject: Effect.fn("Question.reject")(function* (requestID) {
      const { request, answer } = yield* take("reject", requestID)
      yield* Effect.logInfo("rejected", { requestID })
      yield* Effect.ensuring(
        events.publish(QuestionV1.Event.Rejected, { sessionID: request.sessionID, requestID }),
        Effect.sync(() => answer(Exit.fail(new RejectedError()))),
      )
    }, Effect.uninterruptible),

    list: Effect.fn("Question.list")(() => InstanceState.use(state, (pending) => pending.list())),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [EventV2Bridge.node] })
export const use = serviceUse(Service)
