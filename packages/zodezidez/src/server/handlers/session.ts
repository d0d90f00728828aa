// Answers the routes for the chats of a project.
import * as Database from "@zodezidez/core/database"
import { Flag } from "@zodezidez/core/flag/flag"
import * as SessionV2 from "@zodezidez/core/session"
import { errorMessage } from "@zodezidez/core/util/error-format"
import type { SessionID } from "@zodezidez/schema/session-id"
import { permissionNotFound } from "@zodezidez/server/not-found"
import { Context, Effect, Stream } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Command from "../../command/index.ts"
import * as Workspace from "../../control-plane/workspace.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import * as Permission from "../../permission/index.ts"
import * as InstanceStore from "../../project/instance-store.ts"
import * as MessageV2 from "../../session/message-v2.ts"
import * as SessionPrompt from "../../session/prompt.ts"
import * as SessionRevert from "../../session/revert.ts"
import * as SessionRunState from "../../session/run-state.ts"
import type { SessionBusyError } from "../../session/schema.ts"
import * as Session from "../../session/session.ts"
import { whileIdle } from "../../session/session-lock.ts"
import * as SessionStatus from "../../session/status.ts"
import * as SessionSummary from "../../session/summary.ts"
import * as Todo from "../../session/todo.ts"
import type { RevertError } from "../../snapshot/index.ts"
import type { NotFoundError } from "../../storage/not-found.ts"
import * as Errors from "../errors.ts"
import { SessionApi } from "../groups/session.ts"
import { CreateInput, ForkPayload } from "../groups/session-input.ts"
import { unknownWorkspace } from "../middleware/workspace-routing.ts"
import { optionalBody } from "./optional-body.ts"
import { answerMessages } from "./session-messages.ts"
import { view } from "./session-view.ts"
import { makeBackground, makePromptAsync, makeSummarize } from "./session-work.ts"

/**
 * The handlers of this one group, which types the argument of `make`.
 */
type Group = (typeof SessionApi)["groups"]["session"]

/**
 * `Effect.catchTag` expects a handler that gives an effect, so this returns a failing one and not
 * the bare error. The message of the stored record's error goes out unchanged.
 */
const notFound = ({ message }: NotFoundError) => Effect.fail(Errors.notFound(message))
/**
 * Answers that the session is at work. The id comes from the error itself, so one handler serves
 * every route that can meet a busy session.
 */
const busy = ({ sessionID, message }: SessionBusyError) =>
  Effect.fail(new Errors.SessionBusyError({ sessionID, message }))

/** How a revert fails, or its undoing. */
const revertFailures = (sessionID: string) => ({
  SessionBusyError: busy,
  // Only the message and the files are read from this error, so the session id comes from the
  // argument of `revertFailures`. `busy` above needs no such help.
  SnapshotRevertError: ({ message, files }: RevertError) =>
    Effect.fail(new Errors.SessionRevertError({ sessionID, message, files })),
})

/**
 * Both readers are built once, and run against the raw request in `create` and `fork`. The result
 * of this one may be undefined, which is why `create` reads `input?.workspaceID`.
 */
const createInput = optionalBody(CreateInput)
const forkPayload = optionalBody(ForkPayload)

/** The answer does not say what went wrong; the log does. */
const orBadRequest = <A, E, R>(work: Effect.Effect<A, E, R>) =>
  work.pipe(
    Effect.tapError((error) => Effect.logWarning("session request failed", { error: errorMessage(error) })),
    Effect.mapError(() => Errors.badRequest("The session could not process the request")),
  )

/**
 * Runs once, when the group is built: the services are looked up here, and the handlers close over
 * them. A request therefore needs nothing from its environment but what belongs to its own
 * instance.
 */
const make = Effect.fnUntraced(function* (handlers: HttpApiBuilder.Handlers.FromGroup<Group>) {
  const drains = yield* SessionV2.Service
  const permissions = yield* Permission.Service
  const prompts = yield* SessionPrompt.Service
  const reverts = yield* SessionRevert.Service
  const runs = yield* SessionRunState.Service
  const sessions = yield* Session.Service
  const statuses = yield* SessionStatus.Service
  const summaries = yield* SessionSummary.Service
  const todos = yield* Todo.Service
  const workspaces = yield* Workspace.Service
  // These three yields give functions, not results. Each is called later with the data of one
  // request.
  const inBackground = yield* makeBackground
  const promptAsync = yield* makePromptAsync
  const summarize = yield* makeSummarize
  // `answerMessages` and `view` take their services from the environment and not as arguments. The
  // two message routes provide this context to them. It holds the same `sessions`, `runs` and
  // `workspaces` that the other handlers use, so all of them see one state.
  const store = Context.make(Database.Service, yield* Database.Service).pipe(
    Context.add(InstanceStore.Service, yield* InstanceStore.Service),
    Context.add(Session.Service, sessions),
    Context.add(SessionRunState.Service, runs),
    Context.add(Workspace.Service, workspaces),
  )

  // Gives the session or ends the request with "not found". Most handlers yield it first, before
  // they change or start anything, and many use it only for that check and drop its result.
  const requireSession = Effect.fn("SessionHttpApi.requireSession")((id: SessionID) =>
    Effect.catchTag(sessions.get(id), "NotFoundError", notFound),
  )

  // `handleAll` gets requests whose parameters, query and payload are already decoded. `create`
  // and `fork` stand apart as raw handlers because their body may be absent, so they read it
  // themselves.
  return handlers
    .handleAll({
      list: Effect.fn("SessionHttpApi.list")(function* ({ query }) {
        const { scope, path, roots, start, search, limit } = query
        // The directory in the query only switches the filter on; the value used is the one of the
        // current instance. With `{ directory: "/a" }` the list is limited to the instance's
        // directory, with `{ directory: "/a", scope: "project" }` it isn't limited by directory.
        const directory = query.directory && scope !== "project" ? yield* InstanceState.directory : undefined
        return yield* sessions.list({ directory, scope, path, roots, start, search, limit })
      }),
      status: Effect.fn("SessionHttpApi.status")(function* () {
        // The listing is a sequence of pairs, and the client gets them as one plain object with
        // the first of each pair as its key.
        return Object.fromEntries(yield* statuses.list())
      }),
      get: Effect.fn("SessionHttpApi.get")(({ params }) => requireSession(params.sessionID)),
      children: Effect.fn("SessionHttpApi.children")(function* ({ params: { sessionID } }) {
        // Without this check an unknown session would get whatever `children` gives for it,
        // instead of a clear "not found".
        yield* requireSession(sessionID)
        return yield* sessions.children(sessionID)
      }),
      todo: Effect.fn("SessionHttpApi.todo")(function* ({ params: { sessionID } }) {
        yield* requireSession(sessionID)
        return yield* todos.get(sessionID)
      }),
      diff: Effect.fn("SessionHttpApi.diff")(({ params: { sessionID }, query: { messageID } }) =>
        summaries.diff({ sessionID, messageID }),
      ),
      messages: Effect.fn("SessionHttpApi.messages")(
        ({ request, params, query }) => answerMessages(request, params.sessionID, query),
        Effect.catchTag("NotFoundError", notFound),
        Effect.provideContext(store),
      ),
      message: Effect.fn("SessionHttpApi.message")(
        function* ({ params }) {
          // This only describes the read; `view` decides when it runs. The single message is
          // wrapped as a list of one, because `view` works on `items`.
          const read = Effect.map(MessageV2.get(params), (message) => ({ items: [message] }))
          const { items } = yield* view(params.sessionID, read)
          // The assertion holds as long as `view` gives back the one item that `read` put in. A
          // `view` that drops items would make this undefined.
          return items[0]!
        },
        Effect.catchTag("NotFoundError", notFound),
        Effect.provideContext(store),
      ),

      remove: Effect.fn("SessionHttpApi.remove")(function* ({ params }) {
        // A drain would run on, and what it asks could no longer be answered.
        yield* drains.interrupt(params.sessionID)
        // A missing session is noticed only here, after the interrupt. The whole handler is
        // uninterruptible, so a client that leaves can't stop it between the interrupt and the
        // removal.
        yield* Effect.catchTag(sessions.remove(params.sessionID), "NotFoundError", notFound)
        return true
      }, Effect.uninterruptible),
      update: Effect.fn("SessionHttpApi.update")(function* ({ params: { sessionID }, payload }) {
        yield* requireSession(sessionID)
        const { title, metadata, permission, time } = payload
        // The tests are against undefined and not for truth, so an empty title or an archive time
        // of 0 counts as given. A field that is absent leaves the stored value alone.
        if (title !== undefined) yield* sessions.setTitle({ sessionID, title })
        if (metadata !== undefined) yield* sessions.setMetadata({ sessionID, metadata })
        if (permission !== undefined) yield* sessions.addPermission({ sessionID, permission })
        if (time?.archived !== undefined) yield* sessions.setArchived({ sessionID, time: time.archived })
        // Read again, since the session from the first check predates the writes and would answer
        // with the old title.
        return yield* requireSession(sessionID)
      }),

      abort: Effect.fn("SessionHttpApi.abort")(function* ({ params, query }) {
        // Unlike its neighbours this looks up no session first. What `cancel` gives is dropped:
        // the client hears true once it has returned.
        yield* prompts.cancel(params.sessionID, query.run)
        return true
      }),
      init: Effect.fn("SessionHttpApi.init")(function* ({ params: { sessionID }, payload }) {
        yield* requireSession(sessionID)
        const { messageID, providerID, modelID } = payload
        // `command` takes the model as one string: provider "p" and model "m" become "p/m".
        const model = `${providerID}/${modelID}`
        // The request waits until the command has run to its end, but the client learns only that
        // it did. A failure is logged in full and answered with a general text.
        yield* orBadRequest(
          prompts.command({ sessionID, messageID, model, command: Command.Default.INIT, arguments: "" }),
        )
        return true
      }),
      summarize: Effect.fn("SessionHttpApi.summarize")(
        function* ({ params: { sessionID }, payload: { auto = false, ...model } }) {
          // Whatever the payload holds besides `auto` goes on as `model`, so a field added to the
          // payload would end up there too. No check comes first, because a missing or busy
          // session is caught from `summarize` itself.
          yield* summarize({ sessionID, model, auto })
          return true
        },
        Effect.catchTags({ NotFoundError: notFound, SessionBusyError: busy }),
      ),
      prompt: Effect.fn("SessionHttpApi.prompt")(function* ({ params: { sessionID }, payload }) {
        yield* requireSession(sessionID)
        // `sessionID` comes after the spread, so the session in the path wins over one in the
        // body. The other handlers that spread a payload keep the same order.
        const message = yield* orBadRequest(prompts.prompt({ ...payload, sessionID }))
        // The message is complete before the answer begins, so a failure can still be sent with
        // its own status. The stream carries the whole JSON in one piece.
        const body = Stream.make(JSON.stringify(message)).pipe(Stream.encodeText)
        return HttpServerResponse.stream(body, { contentType: "application/json" })
      }),
      promptAsync: Effect.fn("SessionHttpApi.promptAsync")(function* ({ params: { sessionID }, query, payload }) {
        yield* requireSession(sessionID)
        // The handler gives no value, so the client gets no message back from this route. It has
        // to learn the outcome by other means.
        yield* promptAsync({ ...payload, sessionID }, query.run)
      }),
      resume: Effect.fn("SessionHttpApi.resume")(function* ({ params: { sessionID }, query }) {
        yield* requireSession(sessionID)
        // Set up before the loop is handed over. If it came later, a stop that arrives in between
        // could go unnoticed.
        const isStopped = yield* runs.watchStops(sessionID, query.run)
        // `prompts.loop` only describes the work here, and `inBackground` runs it. No payload is
        // read: the loop gets just the session, and goes on with what is already there.
        yield* inBackground("resume", sessionID, prompts.loop({ sessionID }, isStopped))
      }),
      command: Effect.fn("SessionHttpApi.command")(function* ({ params: { sessionID }, payload }) {
        yield* requireSession(sessionID)
        return yield* orBadRequest(prompts.command({ ...payload, sessionID }))
      }),
      shell: Effect.fn("SessionHttpApi.shell")(function* ({ params: { sessionID }, payload }) {
        yield* requireSession(sessionID)
        // Only the busy session is translated, so that the client can tell it from other failures.
        // `orBadRequest` would hide that difference.
        return yield* Effect.catchTag(prompts.shell({ ...payload, sessionID }), "SessionBusyError", busy)
      }),

      revert: Effect.fn("SessionHttpApi.revert")(function* ({ params: { sessionID }, payload }) {
        yield* requireSession(sessionID)
        return yield* Effect.catchTags(reverts.revert({ ...payload, sessionID }), revertFailures(sessionID))
      }),
      unrevert: Effect.fn("SessionHttpApi.unrevert")(function* ({ params: { sessionID } }) {
        yield* requireSession(sessionID)
        return yield* Effect.catchTags(reverts.unrevert({ sessionID }), revertFailures(sessionID))
      }),
      permissionRespond: Effect.fn("SessionHttpApi.permissionRespond")(function* ({ params, payload }) {
        yield* requireSession(params.sessionID)
        // Nothing is sent yet, as this is an effect that the next line runs. A failure of it
        // reaches the client as a permission that wasn't found.
        const answer = permissions.reply({ requestID: params.permissionID, reply: payload.response })
        yield* Effect.mapError(answer, permissionNotFound)
        return true
      }),
      deleteMessage: Effect.fn("SessionHttpApi.deleteMessage")(function* ({ params }) {
        yield* requireSession(params.sessionID)
        // Built as one effect so that `whileIdle` can hold the session idle for all of it: the
        // read, the cleanup and the removal.
        const remove = Effect.gen(function* () {
          // Read afresh, because the revert may have changed since the check above. That check has
          // found the session, so a failure now counts as a defect and not as an answer for the
          // client.
          const session = yield* Effect.orDie(sessions.get(params.sessionID))
          // Its files stay as they are, so without the message nothing could move or undo the revert any more.
          if (session.revert?.messageID === params.messageID) yield* reverts.cleanup(session)
          // Must follow the cleanup, which still works with the reverted message.
          yield* sessions.removeMessage(params)
        })
        // `remove` runs only if the session is idle. Otherwise nothing is deleted, and the client
        // is told that it is busy.
        yield* Effect.catchTag(whileIdle(runs, params.sessionID)(remove), "SessionBusyError", busy)
        return true
      }),
      deletePart: Effect.fn("SessionHttpApi.deletePart")(function* ({ params }) {
        yield* requireSession(params.sessionID)
        yield* sessions.removePart(params)
        return true
      }),
      updatePart: Effect.fn("SessionHttpApi.updatePart")(function* ({ params, payload }) {
        const { sessionID, messageID, partID } = params
        yield* requireSession(sessionID)
        // `updatePart` gets the body alone, so the ids in the path would have no effect if they
        // differed. With "a" as the part in the path and "b" in the body the request is refused,
        // and neither part changes.
        const isSame = payload.id === partID && payload.messageID === messageID && payload.sessionID === sessionID
        if (!isSame) return yield* Effect.fail(Errors.badRequest("The path names another part than the body"))
        return yield* sessions.updatePart(payload)
      }),
    })
    .handleRaw(
      "create",
      Effect.fn("SessionHttpApi.createRaw")(function* ({ request }) {
        // Undefined when no input was sent, and handed to `sessions.create` like that.
        const input = yield* createInput(request)
        // Nobody could open or delete a session of a workspace that this server does not have.
        const id = input?.workspaceID
        // The cheap tests come first, so the lookup runs only for a request that names a workspace
        // on a server without the flag. The result is returned and not failed with, because a raw
        // handler may give the response itself.
        if (id && !Flag.ZODEZIDEZ_WORKSPACE_ID && !(yield* workspaces.get(id))) return unknownWorkspace(id)
        // The raw handler has a span of its own, "createRaw", that includes reading the body. This
        // inner one covers the creation alone.
        return yield* Effect.withSpan(sessions.create(input), "SessionHttpApi.create")
      }),
    )
    .handleRaw(
      "fork",
      Effect.fn("SessionHttpApi.forkRaw")(function* ({ request, params: { sessionID } }) {
        // Read outside the uninterruptible part, so a client that leaves while it still sends its
        // body ends the request.
        const payload = yield* forkPayload(request)
        const fork = Effect.withSpan(sessions.fork({ ...payload, sessionID }), "SessionHttpApi.fork")
        // Once begun, the fork runs to its end even if the client leaves, so it can't stop midway.
        return yield* Effect.catchTag(Effect.uninterruptible(fork), "NotFoundError", notFound)
      }),
    )
})

/**
 * `make` runs when this layer is built, not for each request.
 */
export const sessionHandlers = HttpApiBuilder.group(SessionApi, "session", make)
