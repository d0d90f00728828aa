// The other places in which the sessions of a project can run.
import { optional } from "@zodezidez/schema/base"
import { SessionID } from "@zodezidez/schema/session-id"
import { ConnectionStatus } from "@zodezidez/schema/workspace-event"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Schema, Struct } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import { CreateInput, Info, WorkspaceAdapterEntry } from "../../control-plane/workspace-record.ts"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"
import { NotFoundError } from "../errors.ts"
import { VcsApplyError } from "./instance.ts"

const root = "/experimental/workspace"
const query = WorkspaceRoutingQuery
/**
 * Both error classes below carry this, so a client can read `data.message` without first asking
 * which of the two it got.
 */
const data = Schema.Struct({ message: Schema.String })

/**
 * The tag sits in `name`, and the constructor fills it in, so whoever raises the error passes
 * `data` alone. Both this error and the next answer with status 400, which leaves `name` as the
 * field that tells them apart.
 */
export class ApiWorkspaceCreateError extends Schema.Error<ApiWorkspaceCreateError>("WorkspaceCreateError")(
  { name: Schema.tag("WorkspaceCreateError"), data },
  { httpApiStatus: 400 },
) {}

/**
 * Warp declares two further errors beside this one, so a client should branch on the error's body
 * and not on a 400 alone.
 */
export class ApiWorkspaceWarpError extends Schema.Error<ApiWorkspaceWarpError>("WorkspaceWarpError")(
  { name: Schema.tag("WorkspaceWarpError"), data },
  { httpApiStatus: 400 },
) {}

/**
 * `id` may be null but may not be missing: null asks to detach the session to the local project,
 * and a forgotten `id` is refused instead of being taken for that. `copyChanges` can be left out,
 * so a handler has to treat its absence as a case of its own.
 */
const WarpPayload = Schema.Struct({
  id: Schema.NullOr(WorkspaceID),
  sessionID: SessionID,
  copyChanges: optional(Schema.Boolean),
})

/**
 * Create drops `projectID` from the body, so a caller cannot name the project there; any field
 * added to CreateInput later becomes part of the body by itself. The `:id` path serves DELETE
 * only, which keeps it apart from the GET routes `adapter` and `status`; a GET on `:id` would have
 * the same shape as those two. Remove may succeed without a record, so its answer has to be
 * checked before use. syncList and warp succeed with no content, and a client must not try to
 * parse a body from them.
 */
export const WorkspaceApi = instanceApi(
  HttpApiGroup.make("workspace")
    .annotateMerge(OpenApi.annotations({ title: "workspace", description: "Experimental HttpApi workspace routes." }))
    .add(
      HttpApiEndpoint.get("adapters", `${root}/adapter`, {
        query,
        success: Schema.Array(WorkspaceAdapterEntry).annotate({ description: "Workspace adapters" }),
      }).annotateMerge(
        describe(
          "experimental.workspace.adapter.list",
          "List workspace adapters",
          "List all available workspace adapters for the current project.",
        ),
      ),
      HttpApiEndpoint.get("list", root, {
        query,
        success: Schema.Array(Info).annotate({ description: "Workspaces" }),
      }).annotateMerge(describe("experimental.workspace.list", "List workspaces", "List all workspaces.")),
      HttpApiEndpoint.post("create", root, {
        query,
        payload: Schema.Struct(Struct.omit(CreateInput.fields, ["projectID"])),
        success: Info.annotate({ description: "Workspace created" }),
        error: ApiWorkspaceCreateError,
      }).annotateMerge(
        describe("experimental.workspace.create", "Create workspace", "Create a workspace for the current project."),
      ),
      HttpApiEndpoint.post("syncList", `${root}/sync-list`, {
        query,
        success: HttpApiSchema.NoContent.annotate({ description: "Workspace list synced" }),
      }).annotateMerge(
        describe(
          "experimental.workspace.syncList",
          "Sync workspace list",
          "Register missing workspaces returned by workspace adapters.",
        ),
      ),
      HttpApiEndpoint.get("status", `${root}/status`, {
        query,
        success: Schema.Array(ConnectionStatus).annotate({ description: "Workspace status" }),
      }).annotateMerge(
        describe(
          "experimental.workspace.status",
          "Workspace status",
          "Get connection status for workspaces in the current project.",
        ),
      ),
      HttpApiEndpoint.delete("remove", `${root}/:id`, {
        params: { id: WorkspaceID },
        query,
        success: Schema.UndefinedOr(Info).annotate({ description: "Workspace removed" }),
      }).annotateMerge(describe("experimental.workspace.remove", "Remove workspace", "Remove an existing workspace.")),
      HttpApiEndpoint.post("warp", `${root}/warp`, {
        query,
        payload: WarpPayload,
        success: HttpApiSchema.NoContent.annotate({ description: "Session warped" }),
        error: [ApiWorkspaceWarpError, VcsApplyError, NotFoundError],
      }).annotateMerge(
        describe(
          "experimental.workspace.warp",
          "Warp session into workspace",
          "Move a session's sync history into the target workspace, or detach it to the local project.",
        ),
      ),
    ),
)
