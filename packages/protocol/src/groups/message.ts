// Declares the routes for the messages of a session, page by page.
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { SessionID } from "@zodezidez/schema/session-id"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import { Order } from "../cursors.ts"
import { describe, titled } from "../declaration.ts"
import { InvalidCursorError, SessionNotFoundError, UnknownError } from "../errors.ts"

/**
 * Declares one route that returns a session's messages in pages. The first request may choose a
 * limit and an order; later ones hand back a cursor from the previous answer. A limit runs from 1
 * to 200, so 201 already fails when the query is decoded. The cursor is only checked to be a
 * string here: a malformed one surfaces when `MessagesCursor` decodes it, as `InvalidCursorError`.
 * That cursor carries an order of its own.
 */
export const SessionMessagesQuery = Schema.Struct({
  limit: Schema.optionalKey(
    PositiveInt.check(Schema.isLessThanOrEqualTo(200)).annotate({
      description: "Maximum number of messages to return. When omitted, the endpoint returns its default page size.",
    }),
  ),
  order: Schema.optionalKey(
    Order.annotate({
      description: "Message order for the first page. Use desc for newest first or asc for oldest first.",
    }),
  ),
  cursor: Schema.optionalKey(
    Schema.String.annotate({
      description:
        "Opaque pagination cursor returned as cursor.previous or cursor.next in the previous response. Do not combine with order.",
    }),
  ),
}).annotate({ identifier: "SessionMessagesQuery" })

/**
 * The cursors sit beside `data`, so the `data` helper does not fit here. Either cursor may be
 * absent.
 */
export const SessionMessagesResponse = Schema.Struct({
  data: Schema.Array(SessionMessage.Message),
  cursor: Schema.Struct({ previous: optional(Schema.String), next: optional(Schema.String) }),
}).annotate({ identifier: "SessionMessagesResponse" })

/**
 * The path names the session, so there is no location query to document; the session gate is added
 * in `makeApiFromGroup`.
 */
export const MessageGroup = HttpApiGroup.make("server.message")
  .annotateMerge(titled("messages", "Experimental message routes."))
  .add(
    HttpApiEndpoint.get("session.messages", "/api/session/:sessionID/message", {
      params: { sessionID: SessionID },
      query: SessionMessagesQuery,
      success: SessionMessagesResponse,
      error: [InvalidCursorError, SessionNotFoundError, UnknownError],
    }).annotateMerge(
      describe(
        "v2.session.messages",
        "Get session messages",
        "Retrieve projected messages for a session. Items keep the requested order across pages; use cursor.next or cursor.previous to move through the ordered timeline.",
      ),
    ),
  )
