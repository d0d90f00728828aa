// Declares the routes for sessions: making, prompting, stopping and reverting them, and reading their history.
import * as Agent from "@zodezidez/schema/agent"
import { optional } from "@zodezidez/schema/base"
import * as Location from "@zodezidez/schema/location"
import * as Model from "@zodezidez/schema/model"
import { PromptInput } from "@zodezidez/schema/prompt-input"
import * as Revert from "@zodezidez/schema/revert"
import * as Session from "@zodezidez/schema/session"
import { SessionDelivery } from "@zodezidez/schema/session-delivery"
import { Admitted } from "@zodezidez/schema/session-input"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import type * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import { data, describe, type Gate, titled } from "../declaration.ts"
import {
  ConflictError,
  InvalidCursorError,
  InvalidRequestError,
  MessageNotFoundError,
  ServiceUnavailableError,
  SessionNotFoundError,
  UnknownError,
} from "../errors.ts"
import * as Records from "./session-records.ts"

/**
 * Describes the session endpoints in two stages, with no handling code. The first group holds the
 * routes that name a session in their path; the exported function puts the caller's gate on that
 * group and then adds the routes that name none, for listing, creating and finding active
 * sessions. A prompt answers with the admitted input, not with a finished reply, so progress is
 * followed through the wait, history or event routes. A revert also goes in steps: a boundary is
 * staged first, then cleared or committed.
 */
const { get, post } = HttpApiEndpoint
/**
 * The single-message route spreads this and adds messageID, so it takes both IDs from its path.
 */
const params = { sessionID: Session.ID }
/**
 * The base for routes whose one declared failure is an unknown session. Most spread it and add a
 * payload, query or success schema; interrupt and the commit of a revert pass it whole, so they
 * take no body and answer without content. A route with further failures must list
 * SessionNotFoundError again, because an `error` key replaces this one instead of adding to it.
 */
const one = { params, error: SessionNotFoundError }
/**
 * Compact and wait pass this whole, so neither takes a body and both answer without content when
 * they succeed. Besides an unknown session they can report that the service is unavailable. `as
 * const` keeps the error list a tuple of these two classes in the types.
 */
const notOffered = { params, error: [SessionNotFoundError, ServiceUnavailableError] } as const

/**
 * This group has no gate yet; the function below attaches one to all the routes gathered here at
 * once, so a new route that names a session belongs in this `add`. In a prompt the id, delivery
 * and resume fields may be missing, and by the route's description only a resume of false holds
 * back execution. History returns one finite page, whereas events is a server-sent stream of the
 * same durable event schema. Both continue after a number: a client that has events up to 12 sends
 * after=12 and receives later ones, not 12 again.
 */
const ofOneSession = HttpApiGroup.make("server.session")
  .annotateMerge(titled("sessions", "Experimental session routes."))
  .add(
    get("session.get", "/api/session/:sessionID", { ...one, success: data(Session.Info) }).annotateMerge(
      describe("v2.session.get", "Get session", "Retrieve a session by ID."),
    ),
    post("session.switchAgent", "/api/session/:sessionID/agent", {
      ...one,
      payload: Schema.Struct({ agent: Agent.ID }),
    }).annotateMerge(
      describe("v2.session.switchAgent", "Switch session agent", "Switch the agent used by subsequent provider turns."),
    ),
    post("session.switchModel", "/api/session/:sessionID/model", {
      ...one,
      payload: Schema.Struct({ model: Model.Ref }),
    }).annotateMerge(
      describe("v2.session.switchModel", "Switch session model", "Switch the model used by subsequent provider turns."),
    ),
    post("session.prompt", "/api/session/:sessionID/prompt", {
      params,
      payload: Schema.Struct({
        id: optional(SessionMessage.ID),
        prompt: PromptInput,
        delivery: optional(SessionDelivery),
        resume: optional(Schema.Boolean),
      }),
      success: data(Admitted),
      error: [ConflictError, ServiceUnavailableError, SessionNotFoundError],
    }).annotateMerge(
      describe(
        "v2.session.prompt",
        "Send message",
        "Durably admit one session input and schedule agent-loop execution unless resume is false.",
      ),
    ),
    post("session.compact", "/api/session/:sessionID/compact", notOffered).annotateMerge(
      describe("v2.session.compact", "Compact session", "Compact a session conversation."),
    ),
    post("session.wait", "/api/session/:sessionID/wait", notOffered).annotateMerge(
      describe("v2.session.wait", "Wait for session", "Wait for a session agent loop to become idle."),
    ),
    post("session.revert.stage", "/api/session/:sessionID/revert/stage", {
      params,
      payload: Schema.Struct({ messageID: SessionMessage.ID, files: optional(Schema.Boolean) }),
      success: data(Revert.State),
      error: [MessageNotFoundError, SessionNotFoundError, UnknownError],
    }).annotateMerge(
      describe(
        "v2.session.revert.stage",
        "Stage session revert",
        "Stage or move a reversible session boundary and optionally apply its file changes.",
      ),
    ),
    post("session.revert.clear", "/api/session/:sessionID/revert/clear", {
      params,
      error: [SessionNotFoundError, UnknownError],
    }).annotateMerge(describe("v2.session.revert.clear", "Clear staged revert")),
    post("session.revert.commit", "/api/session/:sessionID/revert/commit", one).annotateMerge(
      describe("v2.session.revert.commit", "Commit staged revert"),
    ),
    get("session.context", "/api/session/:sessionID/context", {
      params,
      success: data(Schema.Array(SessionMessage.Message)),
      error: [SessionNotFoundError, UnknownError],
    }).annotateMerge(
      describe(
        "v2.session.context",
        "Get session context",
        "Retrieve the active context messages for a session (all messages after the last compaction).",
      ),
    ),
    get("session.history", "/api/session/:sessionID/history", {
      ...one,
      query: Records.HistoryQuery,
      success: Records.SessionHistory,
    }).annotateMerge(
      describe(
        "v2.session.history",
        "Get session history",
        "Read one finite page of public durable Session events after an exclusive aggregate sequence. Newly committed events may appear on later pages.",
      ),
    ),
    get("session.events", "/api/session/:sessionID/event", {
      ...one,
      query: Records.EventQuery,
      success: HttpApiSchema.StreamSse({ data: Session.Event.Durable }),
    }).annotateMerge(
      describe(
        "v2.session.events",
        "Subscribe to session events",
        "Replay durable events after an aggregate sequence, then continue with new durable events.",
      ),
    ),
    post("session.interrupt", "/api/session/:sessionID/interrupt", one).annotateMerge(
      describe(
        "v2.session.interrupt",
        "Interrupt session execution",
        "Interrupt active execution owned by this ZodezIdez process. Idle interruption is a no-op.",
      ),
    ),
    get("session.message", "/api/session/:sessionID/message/:messageID", {
      params: { ...params, messageID: SessionMessage.ID },
      success: data(SessionMessage.Message),
      error: [SessionNotFoundError, MessageNotFoundError],
    }).annotateMerge(
      describe("v2.session.message", "Get session message", "Retrieve one projected message owned by the Session."),
    ),
  )

/** A group's middleware covers the routes that it has by then. */
export const makeSessionGroup = <I extends HttpApiMiddleware.AnyId, S>(sessionLocation: Gate<I, S>) =>
  ofOneSession.middleware(sessionLocation).add(
    get("session.list", "/api/session", {
      query: Records.SessionsQuery,
      success: Records.SessionsResponse,
      error: [InvalidCursorError, InvalidRequestError],
    }).annotateMerge(
      describe(
        "v2.session.list",
        "List sessions",
        "Retrieve sessions in the requested order. Items keep that order across pages; use cursor.next or cursor.previous to move through the ordered list.",
      ),
    ),
    post("session.create", "/api/session", {
      payload: Schema.Struct({
        id: optional(Session.ID),
        agent: optional(Agent.ID),
        model: optional(Model.Ref),
        location: optional(Location.Ref),
      }),
      success: data(Session.Info),
    }).annotateMerge(describe("v2.session.create", "Create session", "Create a session at the requested location.")),
    get("session.active", "/api/session/active", {
      success: data(Schema.Record(Schema.String, Records.SessionActive)),
    }).annotateMerge(
      describe(
        "v2.session.active",
        "List active sessions",
        "Retrieve foreground Session drains currently owned by this ZodezIdez process. Sessions absent from the result are inactive.",
      ),
    ),
  )
