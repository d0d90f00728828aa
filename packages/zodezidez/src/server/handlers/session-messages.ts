// Reads a session's messages for clients: all of them, or page by page with the way to the next page in the headers.
import type { SessionID } from "@zodezidez/schema/session-id"
import { Effect, Option } from "effect"
import { type HttpServerRequest, toURL } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as MessageV2 from "../../session/message-v2.ts"
import * as Session from "../../session/session.ts"
import { badRequest } from "../errors.ts"
import type { MessagesQuery } from "../groups/session-input.ts"
import { view } from "./session-view.ts"

/** Clients read a page as a whole, and a few messages may hold many attachments. */
const MAX_PAGE_BYTES = 15_000_000

type Range = Pick<typeof MessagesQuery.Type, "limit" | "before">

const checkRange = ({ limit, before }: Range) => {
  if (before === undefined) return Effect.void
  if (limit === undefined) return Effect.fail(badRequest('"before" needs a "limit"'))
  return Effect.try({ try: () => MessageV2.cursor.decode(before), catch: () => badRequest('"before" is no cursor') })
}

const nextPage = (request: HttpServerRequest, limit: number, cursor: string) => {
  const url = Option.getOrElse(toURL(request), () => new URL(request.url, "http://localhost"))
  url.searchParams.set("limit", String(limit))
  url.searchParams.set("before", cursor)
  return {
    "access-control-expose-headers": "Link, X-Next-Cursor",
    link: `<${url}>; rel="next"`,
    "x-next-cursor": cursor,
  }
}

export const answerMessages = Effect.fnUntraced(function* (
  request: HttpServerRequest,
  sessionID: SessionID,
  range: Range,
) {
  yield* checkRange(range)
  const { limit, before } = range
  const sessions = yield* Session.Service
  const all = Effect.map(sessions.messages({ sessionID }), (items): MessageV2.Page => ({ items, more: false }))
  const page = (limit: number) => MessageV2.page({ sessionID, limit, before, maximumBytes: MAX_PAGE_BYTES })
  const { items, cursor } = yield* view(sessionID, limit ? page(limit) : all)
  // They go out as they are stored: one old record that no longer fits its schema would hide the whole chat.
  return HttpServerResponse.jsonUnsafe(items, { headers: limit && cursor ? nextPage(request, limit, cursor) : {} })
})
