// Declares the routes for the agent's questions and the user's replies.
import { response } from "@zodezidez/schema/location"
import * as Question from "@zodezidez/schema/question"
import { SessionID } from "@zodezidez/schema/session-id"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import type * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { data, describe, type Gate, LocationQuery, locationQueryOpenApi, titled } from "../declaration.ts"
import { QuestionNotFoundError, SessionNotFoundError } from "../errors.ts"

/**
 * Builds a group of four endpoints around pending questions: two list them, by location or by
 * session, and two settle one of them, by a reply or a rejection. The caller supplies two gates,
 * which are attached as middleware: the first guards the listing by location, the second the
 * routes that name a session. The type parameters carry each gate's identity into the type of the
 * finished group.
 */
const { get, post } = HttpApiEndpoint
/**
 * Reply spreads this and adds a payload, while reject passes it whole and so takes no body. `as
 * const` keeps the error list a tuple of exactly these two classes in the types.
 */
const request = {
  params: { sessionID: SessionID, requestID: Question.ID },
  error: [SessionNotFoundError, QuestionNotFoundError],
} as const
const Requests = Schema.Array(Question.Request)

/**
 * Gates are attached to each endpoint rather than to the group because the group mixes two kinds
 * of route. A new endpoint therefore gets no gate unless its own chain adds one. For the same
 * reason the location's OpenAPI details are merged into the one endpoint that takes LocationQuery.
 * The two lists carry the same Requests schema but pass it through different helpers, `response`
 * and `data`, so the choice must follow the kind of route.
 */
export const makeQuestionGroup = <I extends HttpApiMiddleware.AnyId, S, J extends HttpApiMiddleware.AnyId, T>(
  location: Gate<I, S>,
  sessionLocation: Gate<J, T>,
) =>
  HttpApiGroup.make("server.question")
    .annotateMerge(titled("session questions", "Experimental session question routes."))
    .add(
      get("question.request.list", "/api/question/request", { query: LocationQuery, success: response(Requests) })
        .middleware(location)
        .annotateMerge(locationQueryOpenApi)
        .annotateMerge(
          describe(
            "v2.question.request.list",
            "List pending question requests",
            "Retrieve pending question requests for a location.",
          ),
        ),
      get("session.question.list", "/api/session/:sessionID/question", {
        params: { sessionID: SessionID },
        success: data(Requests),
        error: SessionNotFoundError,
      })
        .middleware(sessionLocation)
        .annotateMerge(
          describe(
            "v2.session.question.list",
            "List session question requests",
            "Retrieve pending question requests owned by a session.",
          ),
        ),
      post("session.question.reply", "/api/session/:sessionID/question/:requestID/reply", {
        ...request,
        payload: Question.Reply,
      })
        .middleware(sessionLocation)
        .annotateMerge(
          describe(
            "v2.session.question.reply",
            "Reply to pending question request",
            "Answer a pending question request owned by a session.",
          ),
        ),
      post("session.question.reject", "/api/session/:sessionID/question/:requestID/reject", request)
        .middleware(sessionLocation)
        .annotateMerge(
          describe(
            "v2.session.question.reject",
            "Reject pending question request",
            "Reject a pending question request owned by a session.",
          ),
        ),
    )
