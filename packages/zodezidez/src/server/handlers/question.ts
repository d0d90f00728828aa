// Answers the routes for the agent's questions.
import { questionNotFound } from "@zodezidez/server/not-found"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Question from "../../question/index.ts"
import { QuestionApi } from "../groups/question.ts"

export const questionHandlers = HttpApiBuilder.group(QuestionApi, "question", (handlers) =>
  Effect.map(Question.Service, (questions) =>
    handlers.handleAll({
      list: Effect.fn("QuestionHttpApi.list")(() => questions.list()),
      reply: Effect.fn("QuestionHttpApi.reply")(function* ({ params, payload }) {
        yield* Effect.mapError(questions.reply({ ...params, ...payload }), questionNotFound)
        return true
      }),
      reject: Effect.fn("QuestionHttpApi.reject")(function* ({ params }) {
        yield* Effect.mapError(questions.reject(params.requestID), questionNotFound)
        return true
      }),
    }),
  ),
)
