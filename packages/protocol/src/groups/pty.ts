// Declares the routes for the terminals of a location.
import { PositiveInt } from "@zodezidez/schema/base"
import { response } from "@zodezidez/schema/location"
import * as Pty from "@zodezidez/schema/pty"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { describe, locationQueryOpenApi, LocationQuery as query, titled } from "../declaration.ts"
import { ForbiddenError, PtyNotFoundError } from "../errors.ts"

/**
 * Describes the endpoints for a location's terminals: ordinary calls to list, create, read, update
 * and remove them, and a two-step way to a live connection. A client first posts for a ticket,
 * which comes with its lifetime, and then opens the connect route with the ticket in the URL. The
 * ordinary endpoints join the group first and receive the location query's OpenAPI details
 * together; the connect endpoint joins after that, since it documents its query parameters itself.
 */
export const ConnectToken = Schema.Struct({
  ticket: Schema.String,
  /** In seconds. */
  expires_in: PositiveInt,
}).annotate({ identifier: "PtyTicket.ConnectToken" })
export type ConnectToken = typeof ConnectToken.Type

const params = { ptyID: Pty.ID }
/**
 * The connect-token route spreads this and then sets `error` again. The later key wins outright,
 * so its list has to repeat PtyNotFoundError to keep it.
 */
const one = { params, query, error: PtyNotFoundError }
const success = response(Pty.Info)

/** Read straight from the URL, so they are only named in the document. */
const socketParameters = ["location[directory]", "location[workspace]", "cursor", "ticket"].map((name) => ({
  name,
  in: "query",
  required: false,
  schema: { type: "string" },
}))

/**
 * No `query` schema is given, so the endpoint itself neither decodes nor checks the query string.
 * The transform changes only the OpenAPI operation: it keeps the parameters already there, such as
 * ptyID from the path, and appends the four socket names after them.
 */
const connect = HttpApiEndpoint.get("pty.connect", "/api/pty/:ptyID/connect", {
  params,
  success: Schema.Boolean,
  error: [ForbiddenError, PtyNotFoundError],
})
  .annotateMerge(
    describe(
      "v2.pty.connect",
      "Connect to PTY session",
      "Establish a WebSocket connection streaming PTY output and accepting terminal input.",
    ),
  )
  .annotate(OpenApi.Transform, (operation) => ({
    ...operation,
    "x-websocket": true,
    parameters: [...operation.parameters, ...socketParameters],
  }))

/**
 * The order of the last two steps matters. Merging endpoint annotations touches only endpoints
 * added before it, so adding `connect` earlier would put the shared location details on a route
 * that already lists its own location parameters.
 */
export const PtyGroup = HttpApiGroup.make("server.pty")
  .annotateMerge(titled("pty", "Experimental location-scoped PTY routes."))
  .add(
    HttpApiEndpoint.get("pty.list", "/api/pty", { query, success: response(Schema.Array(Pty.Info)) }).annotateMerge(
      describe(
        "v2.pty.list",
        "List PTY sessions",
        "List PTY sessions for a location, including exited sessions retained until removal.",
      ),
    ),
    HttpApiEndpoint.post("pty.create", "/api/pty", { query, payload: Pty.CreateInput, success }).annotateMerge(
      describe("v2.pty.create", "Create PTY session", "Create a pseudo-terminal session for a location."),
    ),
    HttpApiEndpoint.get("pty.get", "/api/pty/:ptyID", { ...one, success }).annotateMerge(
      describe("v2.pty.get", "Get PTY session", "Get one PTY session, including its exit code once exited."),
    ),
    HttpApiEndpoint.put("pty.update", "/api/pty/:ptyID", { ...one, payload: Pty.UpdateInput, success }).annotateMerge(
      describe("v2.pty.update", "Update PTY session", "Update the title or viewport size of one PTY session."),
    ),
    HttpApiEndpoint.delete("pty.remove", "/api/pty/:ptyID", { ...one }).annotateMerge(
      describe("v2.pty.remove", "Remove PTY session", "Terminate and remove one PTY session."),
    ),
    HttpApiEndpoint.post("pty.connectToken", "/api/pty/:ptyID/connect-token", {
      ...one,
      success: response(ConnectToken),
      error: [ForbiddenError, PtyNotFoundError],
    }).annotateMerge(
      describe(
        "v2.pty.connectToken",
        "Create PTY WebSocket token",
        "Create a short-lived single-use ticket for opening a PTY WebSocket connection.",
      ),
    ),
  )
  .annotateEndpointsMerge(locationQueryOpenApi)
  .add(connect)
