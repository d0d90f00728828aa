// The questions that wait for the user in a location.
import * as Question from "@zodezidez/core/question"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { asData, response } from "../location.ts"
import { questionNotFound } from "../not-found.ts"

const pending = Question.Service.use(({ list }) => list())
const pendingIn = (sessionID: string) => Effect.map(pending, (all) => all.filter((it) => it.sessionID === sessionID))

/** Only by way of the session that asked. */
const answer = Effect.fnUntraced(function* (
  { sessionID, requestID }: { readonly sessionID: string; readonly requestID: Question.ID },
  operation: (questions: Question.Interface) => Effect.Effect<void, Question.NotFoundError>,
) {
  if (!(yield* pendingIn(sessionID)).some(({ id }) => id === requestID)) return yield* questionNotFound({ requestID })
  yield* Effect.mapError(Question.Service.use(operation), questionNotFound)
})

export const QuestionHandler = HttpApiBuilder.group(Api, "server.question", (handlers) =>
  handlers.handleAll({
    "question.request.list": () => response(pending),
    "session.question.list": ({ params }) => asData(pendingIn(params.sessionID)),
    "session.question.reply": ({ params, payload: { answers } }) =>
      answer(params, ({ reply }) => reply({ requestID: params.requestID, answers })),
    "session.question.reject": ({ params }) => answer(params, ({ reject }) => reject(params.requestID)),
  }),
)
