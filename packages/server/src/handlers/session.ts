// Second-generation sessions: each route is one operation of the session service.
import * as Session from "@zodezidez/core/session"
import { SessionsCursor } from "@zodezidez/protocol/cursors"
import { AbsolutePath } from "@zodezidez/schema/base"
import { Durable } from "@zodezidez/schema/session-event"
import { Cause, DateTime, Effect, Schema, Stream } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { encode, headers } from "../event-stream.ts"
import { asData } from "../location.ts"
import { conflict, decoded, found, messageNotFound, unavailable, unexpected } from "../session-errors.ts"

const DefaultSessionsLimit = 50
const DefaultSessionHistoryLimit = 50

const notOffered = { ...found, "Session.OperationUnavailableError": unavailable }

const encodeEvent = Schema.encodeSync(Durable)

/** Read from the log as fast as the client takes it, so nothing piles up here. */
const eventStream = (events: ReturnType<Session.Interface["events"]>) =>
  events.pipe(
    Stream.mapArray((batch) => [Buffer.concat(batch.map((event) => encode(encodeEvent(event))))]),
    // The headers leave with the first write, and the next event may be long in coming.
    Stream.prepend([Buffer.alloc(0)]),
    Stream.catchCause((cause) =>
      Cause.hasInterruptsOnly(cause)
        ? Stream.empty
        : Stream.fromEffectDrain(Effect.logError("session event stream failed", cause)),
    ),
    (frames) => HttpServerResponse.stream(frames, { headers, contentType: "text/event-stream" }),
  )

export const SessionHandler = HttpApiBuilder.group(
  Api,
  "server.session",
  Effect.fnUntraced(function* (handlers) {
    const sessions = yield* Session.Service

    return handlers.handleAll({
      "session.list": Effect.fnUntraced(function* ({ query: { cursor, limit = DefaultSessionsLimit, ...query } }) {
        const chosen = cursor === undefined ? query : yield* SessionsCursor.decode(cursor)
        const data = yield* sessions.list({ ...chosen, workspaceID: chosen.workspace, limit })
        const from = (session: Session.Info | undefined, direction: "previous" | "next") =>
          session &&
          SessionsCursor.encode({
            ...chosen,
            anchor: { id: session.id, time: DateTime.toEpochMillis(session.time.created), direction },
          })
        return { data, cursor: { previous: from(data[0], "previous"), next: from(data.at(-1), "next") } }
      }),
      "session.create": ({ payload: { location = { directory: AbsolutePath.make(process.cwd()) }, ...rest } }) =>
        asData(sessions.create({ ...rest, location })),
      "session.active": () =>
        Effect.map(sessions.active, (ids) => ({
          data: Object.fromEntries(Array.from(ids, (id) => [id, { type: "running" } as const])),
        })),
      "session.get": ({ params }) => sessions.get(params.sessionID).pipe(Effect.catchTags(found), asData),
      "session.switchAgent": ({ params, payload }) =>
        sessions.switchAgent({ ...params, ...payload }).pipe(Effect.catchTags(found)),
      "session.switchModel": ({ params, payload }) =>
        sessions.switchModel({ ...params, ...payload }).pipe(Effect.catchTags(found)),
      "session.prompt": ({ params, payload }) =>
        sessions
          .prompt({ ...params, ...payload })
          .pipe(Effect.catchTags({ ...notOffered, "Session.PromptConflictError": conflict }), asData),
      "session.compact": ({ params }) => sessions.compact(params).pipe(Effect.catchTags(notOffered)),
      "session.wait": ({ params }) => sessions.wait(params.sessionID).pipe(Effect.catchTags(notOffered)),
      "session.revert.stage": ({ params, payload }) =>
        sessions.revert.stage({ ...params, ...payload }).pipe(
          Effect.catchTags({
            ...found,
            "Session.MessageNotFoundError": messageNotFound,
            "Snapshot.Error": (cause) => unexpected("failed to stage session revert", { cause }),
          }),
          asData,
        ),
      "session.revert.clear": ({ params }) =>
        sessions.revert.clear(params.sessionID).pipe(
          Effect.catchTags({
            ...found,
            "Snapshot.Error": (cause) => unexpected("failed to clear session revert", { cause }),
          }),
        ),
      "session.revert.commit": ({ params }) => sessions.revert.commit(params.sessionID).pipe(Effect.catchTags(found)),
      "session.context": ({ params }) => sessions.context(params.sessionID).pipe(Effect.catchTags(decoded), asData),
      "session.history": ({ params, query: { after, limit = DefaultSessionHistoryLimit } }) =>
        sessions.history({ ...params, after, limit }).pipe(
          Effect.catchTags(found),
          Effect.map(({ events, hasMore }) => ({ data: events, hasMore })),
        ),
      "session.events": ({ params, query }) => Effect.succeed(eventStream(sessions.events({ ...params, ...query }))),
      "session.interrupt": ({ params }) => sessions.interrupt(params.sessionID),
      "session.message": Effect.fnUntraced(function* ({ params }) {
        return { data: (yield* sessions.message(params)) ?? (yield* messageNotFound(params)) }
      }),
    })
  }),
)
