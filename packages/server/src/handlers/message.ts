// Answers the routes for the messages of a session, page by page.
import * as Session from "@zodezidez/core/session"
import { MessagesCursor } from "@zodezidez/protocol/cursors"
import { InvalidCursorError } from "@zodezidez/protocol/errors"
import type { Message } from "@zodezidez/schema/session-message"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { decoded } from "../session-errors.ts"

const DefaultMessagesLimit = 50

export const MessageHandler = HttpApiBuilder.group(
  Api,
  "server.message",
  Effect.fnUntraced(function* (handlers) {
    const sessions = yield* Session.Service

    return handlers.handle(
      "session.messages",
      Effect.fnUntraced(function* ({ params, query }) {
        if (query.cursor && query.order) {
          return yield* new InvalidCursorError({ message: "Cursor cannot be combined with order" })
        }
        const cursor = query.cursor ? yield* MessagesCursor.decode(query.cursor) : undefined
        const { order = cursor?.order ?? "desc", limit = DefaultMessagesLimit } = query
        const data = yield* Effect.catchTags(sessions.messages({ ...params, limit, order, cursor }), decoded)
        const from = (message: Message | undefined, direction: "previous" | "next") =>
          message && MessagesCursor.encode({ id: message.id, order, direction })
        return { data, cursor: { previous: from(data[0], "previous"), next: from(data.at(-1), "next") } }
      }),
    )
  }),
)
