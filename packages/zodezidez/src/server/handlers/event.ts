// Answers the routes for the stream of an instance's events.
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as EventFeed from "../event-feed.ts"
import { EventApi } from "../groups/event.ts"

export const eventHandlers = HttpApiBuilder.group(
  EventApi,
  "event",
  Effect.fnUntraced(function* (handlers) {
    const feed = yield* EventFeed.Service
    return handlers.handleAll({ subscribe: Effect.fn("EventHttpApi.subscribe")(() => feed.instance) })
  }),
)
