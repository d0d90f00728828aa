// Answers the routes for the stream of an instance's events.
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as InstanceLocation from "../../effect/instance-location.ts"
import * as EventFeed from "../event-feed.ts"
import { EventApi } from "../groups/event.ts"

export const eventHandlers = HttpApiBuilder.group(
  EventApi,
  "event",
  Effect.fnUntraced(function* (handlers) {
    const feed = yield* EventFeed.Service
    const location = yield* InstanceLocation.Service
    /** A project's files are watched by the services of its location. */
    const watch = Effect.catchCause(location.hold, (cause) => Effect.logWarning("nobody watches the files", cause))
    return handlers.handleAll({
      subscribe: Effect.fn("EventHttpApi.subscribe")(function* () {
        // The request's scope stays open for as long as the stream does.
        yield* Effect.forkScoped(watch)
        return yield* feed.instance
      }),
    })
  }),
)
