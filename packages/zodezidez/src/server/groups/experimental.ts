// Capabilities, the console's organisations, the tool catalogue, worktrees, the sessions of all projects, MCP resources.
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiError from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import * as MCP from "../../mcp/status.ts"
import { GlobalSession, SessionID } from "../../session/schema.ts"
import * as Worktree from "../../worktree/schema.ts"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"
import * as Records from "./experimental-schema.ts"

/**
 * For routes without filters of their own. The tool list and the session list use queries from the
 * records instead, which spread the same routing fields beside their own. A new route needs one of
 * the two forms, or its requests could not say which project they mean.
 */
const query = WorkspaceRoutingQuery

/**
 * The three worktree routes on one path differ only in the method, and creating accepts either no
 * body or a `CreateInput`, so a client may leave all choices to the server. Worktree failures are
 * declared with status 400 and a name, while the two console reads declare a bare 500 and the
 * switch declares no error at all. The session list answers with a plain array: the cursor for the
 * next page travels in the `x-next-cursor` header, which this declaration does not mention, so
 * whoever changes the paging must look at the handler as well.
 */
export const ExperimentalApi = instanceApi(
  HttpApiGroup.make("experimental")
    .annotateMerge(
      OpenApi.annotations({ title: "experimental", description: "Experimental HttpApi read-only routes." }),
    )
    .add(
      HttpApiEndpoint.get("capabilities", "/experimental/capabilities", {
        query,
        success: Records.Capabilities.annotate({ description: "Experimental capabilities" }),
      }).annotateMerge(
        describe(
          "experimental.capabilities.get",
          "Get experimental capabilities",
          "Get experimental features enabled on the ZodezIdez server.",
        ),
      ),
      HttpApiEndpoint.get("console", "/experimental/console", {
        query,
        success: Records.ConsoleState.annotate({ description: "Active Console provider metadata" }),
        error: HttpApiError.InternalServerError,
      }).annotateMerge(
        describe(
          "experimental.console.get",
          "Get active Console provider metadata",
          "Get the active Console org name and the set of provider IDs managed by that Console org.",
        ),
      ),
      HttpApiEndpoint.get("consoleOrgs", "/experimental/console/orgs", {
        query,
        success: Records.ConsoleOrgs.annotate({ description: "Switchable Console orgs" }),
        error: HttpApiError.InternalServerError,
      }).annotateMerge(
        describe(
          "experimental.console.listOrgs",
          "List switchable Console orgs",
          "Get the available Console orgs across logged-in accounts, including the current active org.",
        ),
      ),
      HttpApiEndpoint.post("consoleSwitch", "/experimental/console/switch", {
        query,
        payload: Records.ConsoleSwitchPayload,
        success: Schema.Boolean.annotate({ description: "Switch success" }),
      }).annotateMerge(
        describe(
          "experimental.console.switchOrg",
          "Switch active Console org",
          "Persist a new active Console account/org selection for the current local ZodezIdez state.",
        ),
      ),
      HttpApiEndpoint.get("tool", "/experimental/tool", {
        query: Records.ToolListQuery,
        success: Records.ToolList.annotate({ description: "Tools" }),
      }).annotateMerge(
        describe(
          "tool.list",
          "List tools",
          "Get a list of available tools with their JSON schema parameters for a specific provider and model combination.",
        ),
      ),
      HttpApiEndpoint.get("toolIDs", "/experimental/tool/ids", {
        query,
        success: Records.ToolIDs.annotate({ description: "Tool IDs" }),
      }).annotateMerge(
        describe(
          "tool.ids",
          "List tool IDs",
          "Get a list of all available tool IDs, including both built-in tools and dynamically registered tools.",
        ),
      ),
      HttpApiEndpoint.get("worktree", "/experimental/worktree", {
        query,
        success: Schema.Array(Schema.String).annotate({ description: "List of worktree directories" }),
        error: Records.WorktreeError,
      }).annotateMerge(
        describe("worktree.list", "List worktrees", "List all sandbox worktrees for the current project."),
      ),
      HttpApiEndpoint.post("worktreeCreate", "/experimental/worktree", {
        query,
        payload: [HttpApiSchema.NoContent, Worktree.CreateInput],
        success: Worktree.Info.annotate({ description: "Worktree created" }),
        error: Records.WorktreeError,
      }).annotateMerge(
        describe(
          "worktree.create",
          "Create worktree",
          "Create a new git worktree for the current project and run any configured startup scripts.",
        ),
      ),
      HttpApiEndpoint.delete("worktreeRemove", "/experimental/worktree", {
        query,
        payload: Worktree.RemoveInput,
        success: Schema.Boolean.annotate({ description: "Worktree removed" }),
        error: Records.WorktreeError,
      }).annotateMerge(describe("worktree.remove", "Remove worktree", "Remove a git worktree and delete its branch.")),
      HttpApiEndpoint.post("worktreeReset", "/experimental/worktree/reset", {
        query,
        payload: Worktree.ResetInput,
        success: Schema.Boolean.annotate({ description: "Worktree reset" }),
        error: Records.WorktreeError,
      }).annotateMerge(
        describe("worktree.reset", "Reset worktree", "Reset a worktree branch to the primary default branch."),
      ),
      HttpApiEndpoint.get("session", "/experimental/session", {
        query: Records.SessionListQuery,
        success: Schema.Array(GlobalSession).annotate({ description: "List of sessions" }),
      }).annotateMerge(
        describe(
          "experimental.session.list",
          "List sessions",
          "Get a list of all ZodezIdez sessions across projects, sorted by most recently updated. Archived sessions are excluded by default.",
        ),
      ),
      HttpApiEndpoint.post("sessionBackground", "/experimental/session/:sessionID/background", {
        params: { sessionID: SessionID },
        query,
        success: Schema.Boolean.annotate({ description: "Backgrounded subagents" }),
      }).annotateMerge(
        describe(
          "experimental.session.background",
          "Background subagents",
          "Detach any synchronous subagents currently blocking the session and continue them in the background.",
        ),
      ),
      HttpApiEndpoint.get("resource", "/experimental/resource", {
        query,
        success: Schema.Record(Schema.String, MCP.Resource).annotate({ description: "MCP resources" }),
      }).annotateMerge(
        describe(
          "experimental.resource.list",
          "Get MCP resources",
          "Get all available MCP resources from connected servers. Optionally filter by name.",
        ),
      ),
    ),
)
