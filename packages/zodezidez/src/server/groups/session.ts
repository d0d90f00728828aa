// The chats of a project. Whoever names one in the path is served in that session's directory.
import * as FileDiff from "@zodezidez/schema/file-diff"
import { SessionID } from "@zodezidez/schema/session-id"
import { Todo } from "@zodezidez/schema/session-todo"
import * as Permission from "@zodezidez/schema/v1/permission"
import * as V1 from "@zodezidez/schema/v1/session"
import * as SessionStatus from "@zodezidez/schema/v1/session-status"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"
import { NotFoundError, PermissionNotFoundError, SessionBusyError, SessionRevertError } from "../errors.ts"
import * as Input from "./session-input.ts"

/**
 * Declares the HTTP contract for sessions in four tuples of endpoints, which SessionApi spreads
 * into one group: reading, the session records themselves, the work that runs in a session, and
 * corrections to what it holds. The option objects below build on `one`; endpoints spread one of
 * them and then add their own payload and success, and a key written later replaces the earlier
 * one whole. Which object a route spreads thus decides the errors it announces, above all whether
 * it can be refused because the session is busy.
 */
const query = WorkspaceRoutingQuery
/**
 * The base for routes on one session. diff and abort take only its `params`, and so declare no
 * NotFoundError.
 */
const one = { params: { sessionID: SessionID }, query, error: NotFoundError }
/**
 * Replaces the query outright; nothing is lost, because RunQuery spreads the routing fields
 * itself. promptAsync and resume use it, the two routes that answer before the work is done.
 */
const startable = { ...one, query: Input.RunQuery }
/**
 * For summarize and shell, which can be refused while the session is at work. deleteMessage
 * borrows just the error list.
 */
const idle = { ...one, error: [NotFoundError, SessionBusyError] }
/**
 * For revert and unrevert. The list repeats the errors of `idle`, since `error` is replaced and
 * not merged.
 */
const withFiles = { ...one, error: [NotFoundError, SessionBusyError, SessionRevertError] }
/**
 * `...one.params` is needed because this `params` replaces the one from `one`; without it
 * `sessionID` would drop out of the decoded path.
 */
const message = { ...one, params: { ...one.params, messageID: V1.MessageID } }
/**
 * Ends up with sessionID, messageID and partID. The single NotFoundError stands for whichever of
 * the three is missing, so its type alone doesn't tell which.
 */
const part = { ...one, params: { ...message.params, partID: V1.PartID } }

/**
 * Being generic in S, it keeps the exact schema type, so an endpoint's answer stays typed. It
 * returns an annotated copy, which lets one schema such as V1.SessionInfo carry a different
 * description per route.
 */
const gives = <S extends Schema.Top>(schema: S, description: string) => schema.annotate({ description })
const session = (description: string) => gives(V1.SessionInfo, description)
const sessions = (description: string) => gives(Schema.Array(V1.SessionInfo), description)
/**
 * prompt, command and shell all answer with one message and its parts.
 */
const answer = gives(V1.WithParts, "Created message")
const done = (description: string) => gives(Schema.Boolean, description)
/**
 * The body is empty: a client learns only that the work was taken, and must read the outcome
 * elsewhere, for instance through messages.
 */
const accepted = (description: string) => gives(HttpApiSchema.NoContent, description)

/**
 * `as const` keeps a tuple with each endpoint's own type, which the spread into the group relies
 * on; a plain array would blur them into one union. `/session/status` also fits
 * `/session/:sessionID`, so the literal path must win, and any further literal segment there has
 * the same need. status answers with a record keyed by session ID, so a client looks a session up
 * in it rather than searching a list.
 */
const reading = [
  HttpApiEndpoint.get("list", "/session", {
    query: Input.ListQuery,
    success: sessions("List of sessions"),
  }).annotateMerge(
    describe("session.list", "List sessions", "Get a list of all ZodezIdez sessions, sorted by most recently updated."),
  ),
  HttpApiEndpoint.get("status", "/session/status", {
    query,
    success: gives(Schema.Record(SessionID, SessionStatus.Info), "Get session status"),
  }).annotateMerge(
    describe(
      "session.status",
      "Get session status",
      "Retrieve the current status of all sessions, including active, idle, and completed states.",
    ),
  ),
  HttpApiEndpoint.get("get", "/session/:sessionID", { ...one, success: session("Get session") }).annotateMerge(
    describe("session.get", "Get session", "Retrieve detailed information about a specific ZodezIdez session."),
  ),
  HttpApiEndpoint.get("children", "/session/:sessionID/children", {
    ...one,
    success: sessions("List of children"),
  }).annotateMerge(
    describe(
      "session.children",
      "Get session children",
      "Retrieve all child sessions that were forked from the specified parent session.",
    ),
  ),
  HttpApiEndpoint.get("todo", "/session/:sessionID/todo", {
    ...one,
    success: gives(Schema.Array(Todo), "Todo list"),
  }).annotateMerge(
    describe(
      "session.todo",
      "Get session todos",
      "Retrieve the todo list associated with a specific session, showing tasks and action items.",
    ),
  ),
  HttpApiEndpoint.get("diff", "/session/:sessionID/diff", {
    params: one.params,
    query: Input.DiffQuery,
    success: gives(Schema.Array(FileDiff.Info), "Successfully retrieved diff"),
  }).annotateMerge(
    describe(
      "session.diff",
      "Get message diff",
      "Get the file changes (diff) that resulted from a specific user message in the session.",
    ),
  ),
  HttpApiEndpoint.get("messages", "/session/:sessionID/message", {
    ...one,
    query: Input.MessagesQuery,
    success: gives(Schema.Array(V1.WithParts), "List of messages"),
  }).annotateMerge(
    describe(
      "session.messages",
      "Get session messages",
      "Retrieve all messages in a session, including user prompts and AI responses.",
    ),
  ),
  HttpApiEndpoint.get("message", "/session/:sessionID/message/:messageID", {
    ...message,
    success: gives(V1.WithParts, "Message"),
  }).annotateMerge(
    describe("session.message", "Get message", "Retrieve a specific message from a session by its message ID."),
  ),
] as const

/**
 * create and fork list NoContent beside their input, so a POST without any body is accepted as
 * well as one with JSON; whoever serves them must handle the missing payload. create names no
 * session and so declares no NotFoundError. The endpoint key and the published identifier are
 * separate: `remove` appears in the document as session.delete, and renaming either leaves the
 * other as it is.
 */
const records = [
  HttpApiEndpoint.post("create", "/session", {
    query,
    payload: [HttpApiSchema.NoContent, Input.CreateInput],
    success: session("Successfully created session"),
  }).annotateMerge(
    describe(
      "session.create",
      "Create session",
      "Create a new ZodezIdez session for interacting with AI assistants and managing conversations.",
    ),
  ),
  HttpApiEndpoint.delete("remove", "/session/:sessionID", {
    ...one,
    success: done("Successfully deleted session"),
  }).annotateMerge(
    describe(
      "session.delete",
      "Delete session",
      "Delete a session and permanently remove all associated data, including messages and history.",
    ),
  ),
  HttpApiEndpoint.patch("update", "/session/:sessionID", {
    ...one,
    payload: Input.UpdatePayload,
    success: session("Successfully updated session"),
  }).annotateMerge(
    describe(
      "session.update",
      "Update session",
      "Update properties of an existing session, such as title or other metadata.",
    ),
  ),
  HttpApiEndpoint.post("fork", "/session/:sessionID/fork", {
    ...one,
    payload: [HttpApiSchema.NoContent, Input.ForkPayload],
    success: session("200"),
  }).annotateMerge(
    describe(
      "session.fork",
      "Fork session",
      "Create a new session by forking an existing session at a specific message point.",
    ),
  ),
] as const

/**
 * abort takes the same RunQuery as promptAsync and resume, so a client that starts a prompt with
 * run=a can later abort with run=a. prompt and promptAsync share a payload but not an answer: the
 * first gives the created message, the second an empty body. prompt takes no run name, as it
 * spreads `one`. It also shares its path with messages in `reading`, set apart by POST against
 * GET. Only summarize and shell announce SessionBusyError here.
 */
const work = [
  HttpApiEndpoint.post("abort", "/session/:sessionID/abort", {
    params: one.params,
    query: Input.RunQuery,
    success: done("Aborted session"),
  }).annotateMerge(
    describe(
      "session.abort",
      "Abort session",
      "Abort an active session and stop any ongoing AI processing or command execution.",
    ),
  ),
  HttpApiEndpoint.post("init", "/session/:sessionID/init", {
    ...one,
    payload: Input.InitPayload,
    success: done("200"),
  }).annotateMerge(
    describe(
      "session.init",
      "Initialize session",
      "Analyze the current application and create an AGENTS.md file with project-specific agent configurations.",
    ),
  ),
  HttpApiEndpoint.post("summarize", "/session/:sessionID/summarize", {
    ...idle,
    payload: Input.SummarizePayload,
    success: done("Summarized session"),
  }).annotateMerge(
    describe(
      "session.summarize",
      "Summarize session",
      "Generate a concise summary of the session using AI compaction to preserve key information.",
    ),
  ),
  HttpApiEndpoint.post("prompt", "/session/:sessionID/message", {
    ...one,
    payload: Input.PromptPayload,
    success: answer,
  }).annotateMerge(
    describe(
      "session.prompt",
      "Send message",
      "Create and send a new message to a session, streaming the AI response.",
    ),
  ),
  HttpApiEndpoint.post("promptAsync", "/session/:sessionID/prompt_async", {
    ...startable,
    payload: Input.PromptPayload,
    success: accepted("Prompt accepted"),
  }).annotateMerge(
    describe(
      "session.prompt_async",
      "Send async message",
      "Create and send a new message to a session asynchronously, starting the session if needed and returning immediately.",
    ),
  ),
  HttpApiEndpoint.post("resume", "/session/:sessionID/resume", {
    ...startable,
    success: accepted("Resume accepted"),
  }).annotateMerge(
    describe(
      "session.resume",
      "Resume session",
      "Resume processing from the existing session history without creating a new user message.",
    ),
  ),
  HttpApiEndpoint.post("command", "/session/:sessionID/command", {
    ...one,
    payload: Input.CommandPayload,
    success: answer,
  }).annotateMerge(
    describe("session.command", "Send command", "Send a new command to a session for execution by the AI assistant."),
  ),
  HttpApiEndpoint.post("shell", "/session/:sessionID/shell", {
    ...idle,
    payload: Input.ShellPayload,
    success: answer,
  }).annotateMerge(
    describe(
      "session.shell",
      "Run shell command",
      "Execute a shell command within the session context and return the AI's response.",
    ),
  ),
] as const

/**
 * revert needs a message ID and may narrow to a part, while unrevert takes no body and works on
 * the session as a whole. permissionRespond is marked deprecated in the document but still served;
 * the permission group has a reply route that needs no session ID. deleteMessage sets `error`
 * after the spread, so it can be refused as busy, which the two part routes don't announce.
 * updatePart takes a full V1.Part, not a set of changed fields, and answers with the same schema.
 */
const corrections = [
  HttpApiEndpoint.post("revert", "/session/:sessionID/revert", {
    ...withFiles,
    payload: Input.RevertPayload,
    success: session("Updated session"),
  }).annotateMerge(
    describe(
      "session.revert",
      "Revert message",
      "Revert a specific message in a session, undoing its effects and restoring the previous state.",
    ),
  ),
  HttpApiEndpoint.post("unrevert", "/session/:sessionID/unrevert", {
    ...withFiles,
    success: session("Updated session"),
  }).annotateMerge(
    describe("session.unrevert", "Restore reverted messages", "Restore all previously reverted messages in a session."),
  ),
  HttpApiEndpoint.post("permissionRespond", "/session/:sessionID/permissions/:permissionID", {
    params: { ...one.params, permissionID: Permission.ID },
    query,
    payload: Input.PermissionResponsePayload,
    success: done("Permission processed successfully"),
    error: [NotFoundError, PermissionNotFoundError],
  })
    .annotateMerge(
      describe(
        "permission.respond",
        "Respond to permission",
        "Approve or deny a permission request from the AI assistant.",
      ),
    )
    .annotate(OpenApi.Deprecated, true),
  HttpApiEndpoint.delete("deleteMessage", "/session/:sessionID/message/:messageID", {
    ...message,
    success: done("Successfully deleted message"),
    error: idle.error,
  }).annotateMerge(
    describe(
      "session.deleteMessage",
      "Delete message",
      "Permanently delete a specific message and all of its parts from a session without reverting file changes.",
    ),
  ),
  HttpApiEndpoint.delete("deletePart", "/session/:sessionID/message/:messageID/part/:partID", {
    ...part,
    success: done("Successfully deleted part"),
  }).annotateMerge(OpenApi.annotations({ identifier: "part.delete", description: "Delete a part from a message." })),
  HttpApiEndpoint.patch("updatePart", "/session/:sessionID/message/:messageID/part/:partID", {
    ...part,
    payload: V1.Part,
    success: gives(V1.Part, "Successfully updated part"),
  }).annotateMerge(OpenApi.annotations({ identifier: "part.update", description: "Update a part in a message." })),
] as const

/**
 * An endpoint is served only if its tuple is spread here, so a new tuple must be added to this
 * call. instanceApi wraps the finished group, and so applies to all four alike.
 */
export const SessionApi = instanceApi(
  HttpApiGroup.make("session")
    .annotateMerge(OpenApi.annotations({ title: "session", description: "Experimental HttpApi session routes." }))
    .add(...reading, ...records, ...work, ...corrections),
)
