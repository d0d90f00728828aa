// The MCP servers of a project: how they fare, and signing in to them.
import * as McpConfig from "@zodezidez/core/v1/config/mcp"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { Status } from "../../mcp/status.ts"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"
import { McpServerNotFoundError } from "../errors.ts"

/**
 * Declares the HTTP contract for MCP servers: paths, bodies, answers and errors, with no handling
 * of requests. Listing and adding answer with a whole record of statuses, while the other routes
 * name one server in the path and can fail with McpServerNotFoundError. The error class here, sent
 * with status 400, is declared just where a sign-in begins, by authStart and authAuthenticate. A
 * client signs in either in two calls, authStart for the URL and then authCallback with the code,
 * or in the single call authAuthenticate; both ways end in the same `signedIn` answer.
 */
export class McpUnsupportedOAuthError extends Schema.Error<McpUnsupportedOAuthError>("McpUnsupportedOAuthError")(
  { error: Schema.String },
  { httpApiStatus: 400 },
) {}

/**
 * All eight routes take this query schema, directly or through `one` and `signIn`, so a change
 * here reaches the whole group.
 */
const query = WorkspaceRoutingQuery
/**
 * Meant to be spread first, so that keys written after it win. `name` must match the `:name`
 * segment; as a plain string it lets unknown names through decoding, and they are answered with
 * the not-found error.
 */
const one = { params: { name: Schema.String }, query, error: McpServerNotFoundError }
/**
 * `error` replaces the one from `one` instead of adding to it, which is why McpServerNotFoundError
 * is listed again.
 */
const signIn = { ...one, error: [McpUnsupportedOAuthError, McpServerNotFoundError] as const }
/**
 * Servers "a" and "b" give { a: status, b: status }; an empty record is valid too.
 */
const statuses = (description: string) => Schema.Record(Schema.String, Status).annotate({ description })
const signedIn = Status.annotate({ description: "OAuth authentication completed" })
/**
 * Allows false as well as true, unlike authRemove, whose body can only be { success: true }.
 */
const done = (description: string) => Schema.Boolean.annotate({ description })

/**
 * `/mcp` and `/mcp/:name/auth` each serve two routes that differ only by HTTP method.
 */
export const McpApi = instanceApi(
  HttpApiGroup.make("mcp")
    .annotateMerge(OpenApi.annotations({ title: "mcp", description: "Experimental HttpApi MCP routes." }))
    .add(
      HttpApiEndpoint.get("status", "/mcp", { query, success: statuses("MCP server status") }).annotateMerge(
        describe("mcp.status", "Get MCP status", "Get the status of all Model Context Protocol (MCP) servers."),
      ),
      HttpApiEndpoint.post("add", "/mcp", {
        query,
        payload: Schema.Struct({ name: Schema.String, config: McpConfig.Info }),
        success: statuses("MCP server added successfully"),
      }).annotateMerge(
        describe(
          "mcp.add",
          "Add MCP server",
          "Dynamically add a new Model Context Protocol (MCP) server to the system.",
        ),
      ),
      HttpApiEndpoint.post("authStart", "/mcp/:name/auth", {
        ...signIn,
        success: Schema.Struct({ authorizationUrl: Schema.String, oauthState: Schema.String }).annotate({
          description: "OAuth flow started",
        }),
      }).annotateMerge(
        describe(
          "mcp.auth.start",
          "Start MCP OAuth",
          "Start OAuth authentication flow for a Model Context Protocol (MCP) server.",
        ),
      ),
      HttpApiEndpoint.post("authCallback", "/mcp/:name/auth/callback", {
        ...one,
        payload: Schema.Struct({ code: Schema.String }),
        success: signedIn,
      }).annotateMerge(
        describe(
          "mcp.auth.callback",
          "Complete MCP OAuth",
          "Complete OAuth authentication for a Model Context Protocol (MCP) server using the authorization code.",
        ),
      ),
      HttpApiEndpoint.post("authAuthenticate", "/mcp/:name/auth/authenticate", {
        ...signIn,
        success: signedIn,
      }).annotateMerge(
        describe(
          "mcp.auth.authenticate",
          "Authenticate MCP OAuth",
          "Start OAuth flow and wait for callback (opens browser).",
        ),
      ),
      HttpApiEndpoint.delete("authRemove", "/mcp/:name/auth", {
        ...one,
        success: Schema.Struct({ success: Schema.Literal(true) }).annotate({
          description: "OAuth credentials removed",
        }),
      }).annotateMerge(describe("mcp.auth.remove", "Remove MCP OAuth", "Remove OAuth credentials for an MCP server.")),
      HttpApiEndpoint.post("connect", "/mcp/:name/connect", {
        ...one,
        success: done("MCP server connected successfully"),
      }).annotateMerge(OpenApi.annotations({ identifier: "mcp.connect", description: "Connect an MCP server." })),
      HttpApiEndpoint.post("disconnect", "/mcp/:name/disconnect", {
        ...one,
        success: done("MCP server disconnected successfully"),
      }).annotateMerge(OpenApi.annotations({ identifier: "mcp.disconnect", description: "Disconnect an MCP server." })),
    ),
)
