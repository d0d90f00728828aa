import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { SessionID } from "@zodezidez/schema/session-id"
import { Effect, Exit, Fiber } from "effect"
import { expect } from "vitest"
import { disposeInstance } from "../effect/instance-registry.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { inInstance, recordEvents } from "../testing/instance.ts"
import * as Question from "./index.ts"

const questions = ["Which?", "Why?"].map((question) => ({
  question,
  header: "h",
  options: [{ label: "A", description: "a" }],
}))

type Published = ReturnType<typeof recordEvents>["published"]

const run = <A, E>(test: (question: Question.Interface, published: Published) => Effect.Effect<A, E>) => {
  const { published, layer } = recordEvents()
  return Effect.flatMap(Question.Service, (question) => test(question, published)).pipe(
    Effect.provide(LayerNode.compile(Question.node, [[EventV2Bridge.node, layer]])),
    inInstance("/project"),
  )
}

/** Starts asking for a session, and gives the task and the request once the user can see it. */
const start = Effect.fnUntraced(function* (question: Question.Interface, session: string, abort?: AbortSignal) {
  const before = (yield* question.list()).length
  const input = { sessionID: SessionID.make(session), questions, tool: { messageID: "msg_1", callID: "c" } }
  const task = yield* Effect.forkChild(question.ask(input, abort), { startImmediately: true })
  while ((yield* question.list()).length === before) yield* Effect.yieldNow
  return { task, request: (yield* question.list()).at(-1)! }
})

it.effect("the answers reach the tool as they were sent, and only the first ones", () =>
  run((question, published) =>
    Effect.gen(function* () {
      const { task, request } = yield* start(question, "ses_1")
      const { id: requestID, sessionID } = request
      yield* question.reply({ requestID, answers: [[]] })
      expect(yield* Fiber.join(task)).toEqual([[]])
      expect(published).toEqual([
        ["question.asked", request],
        ["question.replied", { sessionID, requestID, answers: [[]] }],
      ])
      for (const again of [question.reply({ requestID, answers: [["A"]] }), question.reject(requestID)]) {
        expect(yield* Effect.flip(again)).toMatchObject({ _tag: "Question.NotFoundError", requestID })
      }
    }),
  ),
)

it.effect("a dismissed question ends its own call only", () =>
  run((question, published) =>
    Effect.gen(function* () {
      const dismissed = yield* start(question, "ses_1")
      const sibling = yield* start(question, "ses_1")
      const elsewhere = yield* start(question, "ses_2")
      published.length = 0
      yield* question.reject(dismissed.request.id)
      expect((yield* Effect.flip(Fiber.join(dismissed.task))).message).toBe("The user dismissed this question")
      expect(published).toEqual([["question.rejected", { sessionID: "ses_1", requestID: dismissed.request.id }]])
      expect(yield* question.list()).toEqual([sibling.request, elsewhere.request])
      yield* Effect.promise(() => disposeInstance("/project"))
      expect((yield* Effect.flip(Fiber.join(sibling.task)))._tag).toBe("QuestionRejectedError")
      expect(published).toHaveLength(1)
    }),
  ),
)

it.effect("an aborted call withdraws its question", () =>
  run((question) =>
    Effect.gen(function* () {
      const controller = new AbortController()
      const { task } = yield* start(question, "ses_1", controller.signal)
      controller.abort()
      expect(Exit.hasInterrupts(yield* Fiber.await(task))).toBe(true)
      expect(yield* question.list()).toEqual([])
    }),
  ),
)
