// Terminals: programs that run in a project's directory and that clients attach to over a WebSocket.
import * as Pty from "@zodezidez/schema/pty"
import { ConnectToken } from "@zodezidez/server/pty-ticket"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiError from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { describe, instanceApi, routing, terminalSocketApi, WorkspaceRoutingQuery } from "../declaration.ts"
import { PtyForbiddenError, PtyNotFoundError } from "../errors.ts"

/**
 * Declares two groups for terminals, because they go through different wrappers: PtyApi holds the
 * plain HTTP routes under instanceApi, and PtyConnectApi the one WebSocket route under
 * terminalSocketApi. A client may look up the shells, creates a session, asks connectToken for a
 * ticket and then opens the connect route with that ticket in the URL. Both groups take the
 * session's ID from the same `params`, but connect has a query and errors of its own.
 */
export const ShellItem = Schema.Struct({ path: Schema.String, name: Schema.String, acceptable: Schema.Boolean })

const query = WorkspaceRoutingQuery
/**
 * Stands apart from `one` because the connect route needs the ID without the query and error that
 * go with it there.
 */
const params = { ptyID: Pty.ID }
/**
 * For the routes on one existing session; shells, list and create name no session and so take only
 * the query.
 */
const one = { params, query, error: PtyNotFoundError }
/**
 * create, get and update answer with the same Pty.Info, each under its own description.
 */
const info = (description: string) => Pty.Info.annotate({ description })

/**
 * In connectToken, `error` comes after `...one` and replaces its error, so PtyNotFoundError is
 * listed again; set before the spread, the list would be lost. `/pty/shells` also fits the pattern
 * `/pty/:ptyID`, so the literal path has to win over the parameter.
 */
export const PtyApi = instanceApi(
  HttpApiGroup.make("pty")
    .annotateMerge(OpenApi.annotations({ title: "pty", description: "Experimental HttpApi PTY routes." }))
    .add(
      HttpApiEndpoint.get("shells", "/pty/shells", {
        query,
        success: Schema.Array(ShellItem).annotate({ description: "List of shells" }),
      }).annotateMerge(
        describe("pty.shells", "List available shells", "Get a list of available shells on the system."),
      ),
      HttpApiEndpoint.get("list", "/pty", {
        query,
        success: Schema.Array(Pty.Info).annotate({ description: "List of sessions" }),
      }).annotateMerge(
        describe(
          "pty.list",
          "List PTY sessions",
          "Get a list of all active pseudo-terminal (PTY) sessions managed by ZodezIdez.",
        ),
      ),
      HttpApiEndpoint.post("create", "/pty", {
        query,
        payload: Pty.CreateInput,
        success: info("Created session"),
      }).annotateMerge(
        describe(
          "pty.create",
          "Create PTY session",
          "Create a new pseudo-terminal (PTY) session for running shell commands and processes.",
        ),
      ),
      HttpApiEndpoint.get("get", "/pty/:ptyID", { ...one, success: info("Session info") }).annotateMerge(
        describe(
          "pty.get",
          "Get PTY session",
          "Retrieve detailed information about a specific pseudo-terminal (PTY) session.",
        ),
      ),
      HttpApiEndpoint.put("update", "/pty/:ptyID", {
        ...one,
        payload: Pty.UpdateInput,
        success: info("Updated session"),
      }).annotateMerge(
        describe("pty.update", "Update PTY session", "Update properties of an existing pseudo-terminal (PTY) session."),
      ),
      HttpApiEndpoint.delete("remove", "/pty/:ptyID", {
        ...one,
        success: Schema.Boolean.annotate({ description: "Session removed" }),
      }).annotateMerge(
        describe("pty.remove", "Remove PTY session", "Remove and terminate a specific pseudo-terminal (PTY) session."),
      ),
      HttpApiEndpoint.post("connectToken", "/pty/:ptyID/connect-token", {
        ...one,
        success: ConnectToken.annotate({ description: "WebSocket connect token" }),
        error: [PtyForbiddenError, PtyNotFoundError],
      }).annotateMerge(
        describe(
          "pty.connectToken",
          "Create PTY WebSocket token",
          "Create a short-lived ticket for opening a PTY WebSocket connection.",
        ),
      ),
    ),
)

/**
 * Spreads `routing` so that connect takes the same routing fields and a cursor on top. The cursor
 * is an unchecked string here: "abc" passes the schema as well as "120", and leaving it out is
 * allowed.
 */
const CursorQuery = Schema.Struct({ ...routing, cursor: Schema.optionalKey(Schema.String) })

/** `ticketOf` reads the ticket straight from the URL, so it is only named in the document. */
const ticketParameter = { name: "ticket", in: "query", required: false, schema: { type: "string" } }

/**
 * The errors are the variants without a body, so a refused connection gets a bare 403 or 404
 * rather than the error objects of PtyApi. The transform copies the finished operation and appends
 * the ticket to its parameters, keeping those derived from `params` and `CursorQuery`; without the
 * inner spread they would vanish from the document.
 */
export const PtyConnectApi = terminalSocketApi(
  HttpApiGroup.make("pty-connect")
    .annotateMerge(OpenApi.annotations({ title: "pty", description: "PTY websocket route." }))
    .add(
      HttpApiEndpoint.get("connect", "/pty/:ptyID/connect", {
        params,
        query: CursorQuery,
        success: Schema.Boolean.annotate({ description: "Connected session" }),
        error: [HttpApiError.ForbiddenNoContent, HttpApiError.NotFoundNoContent],
      })
        .annotateMerge(
          describe(
            "pty.connect",
            "Connect to PTY session",
            "Establish a WebSocket connection to interact with a pseudo-terminal (PTY) session in real-time.",
          ),
        )
        .annotate(OpenApi.Transform, (operation) => ({
          ...operation,
          parameters: [...operation.parameters, ticketParameter],
        })),
    ),
)
