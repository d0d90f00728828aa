// The agent's questions that wait for the user's answers.
import { ID, Reply, Request } from "@zodezidez/schema/v1/question"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"
import { QuestionNotFoundError } from "../errors.ts"

/**
 * Declares the routes by which a client sees the agent's pending questions and closes one of them.
 * The list needs no ID and may be empty; reply and reject both name one question in the path and
 * answer with a boolean.
 */
const query = WorkspaceRoutingQuery
/**
 * Shared by reply and reject, so an unknown ID gives the same QuestionNotFoundError on both.
 */
const one = { params: { requestID: ID }, query, error: QuestionNotFoundError }

/**
 * Turning a question down has a path of its own and takes no body, so a client that has no answer
 * calls reject rather than making up a Reply.
 */
export const QuestionApi = instanceApi(
  HttpApiGroup.make("question")
    .annotateMerge(OpenApi.annotations({ title: "question", description: "Question routes." }))
    .add(
      HttpApiEndpoint.get("list", "/question", {
        query,
        success: Schema.Array(Request).annotate({ description: "List of pending questions" }),
      }).annotateMerge(
        describe("question.list", "List pending questions", "Get all pending question requests across all sessions."),
      ),
      HttpApiEndpoint.post("reply", "/question/:requestID/reply", {
        ...one,
        payload: Reply,
        success: Schema.Boolean.annotate({ description: "Question answered successfully" }),
      }).annotateMerge(
        describe(
          "question.reply",
          "Reply to question request",
          "Provide answers to a question request from the AI assistant.",
        ),
      ),
      HttpApiEndpoint.post("reject", "/question/:requestID/reject", {
        ...one,
        success: Schema.Boolean.annotate({ description: "Question rejected successfully" }),
      }).annotateMerge(
        describe("question.reject", "Reject question request", "Reject a question request from the AI assistant."),
      ),
    ),
)
