// What a project's instance is made of: its paths, its version control, and the helpers that work in it.
import { NonNegativeInt } from "@zodezidez/schema/base"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import * as Agent from "../../agent/agent.ts"
import * as Command from "../../command/index.ts"
import * as Format from "../../format/index.ts"
import * as LSP from "../../lsp/lsp.ts"
import * as Vcs from "../../project/vcs.ts"
import * as Skill from "../../skill/index.ts"
import { describe, instanceApi, routing, WorkspaceRoutingQuery } from "../declaration.ts"

const query = WorkspaceRoutingQuery
/**
 * The two options that most routes below share. `gives(Vcs.Info, "VCS info")` makes the routing
 * query and the described success; a route with more to declare spreads the result into its own
 * options.
 */
const gives = <S extends Schema.Top>(schema: S, description: string) => ({
  query,
  success: schema.annotate({ description }),
})

/**
 * All five are required, so a handler must fill in each of them, whatever the project.
 */
export const Path = Schema.Struct({
  home: Schema.String,
  state: Schema.String,
  config: Schema.String,
  worktree: Schema.String,
  directory: Schema.String,
}).annotate({ identifier: "Path" })

/**
 * `reason` is taken from the error of the service, so a reason added there is accepted here
 * without a change. The status is 400 for all reasons, which leaves `data.reason` as the way to
 * tell them apart.
 */
export class VcsApplyError extends Schema.Error<VcsApplyError>("VcsApplyError")(
  {
    name: Schema.tag("VcsApplyError"),
    data: Schema.Struct({ message: Schema.String, reason: Vcs.PatchApplyError.fields.reason }),
  },
  { httpApiStatus: 400 },
) {}

/**
 * In the diff route `query` has to stand after the spread of `gives`, or the plain routing query
 * would win and `mode` and `context` would be lost. The raw diff does not use `gives`, because its
 * success must also be turned into text with a content type of its own. `as const` keeps a tuple
 * of exact endpoint types; as a plain array the list would lose which endpoint is which when it is
 * spread into the group.
 */
const versionControl = [
  HttpApiEndpoint.get("vcs", "/vcs", gives(Vcs.Info, "VCS info")).annotateMerge(
    describe(
      "vcs.get",
      "Get VCS info",
      "Retrieve version control system (VCS) information for the current project, such as git branch.",
    ),
  ),
  HttpApiEndpoint.get("vcsStatus", "/vcs/status", gives(Schema.Array(Vcs.FileStatus), "VCS status")).annotateMerge(
    describe("vcs.status", "Get VCS status", "Retrieve changed files in the current working tree without patches."),
  ),
  HttpApiEndpoint.get("vcsDiff", "/vcs/diff", {
    ...gives(Schema.Array(Vcs.FileDiff), "VCS diff"),
    query: Schema.Struct({ ...routing, mode: Vcs.Mode, context: Schema.optionalKey(NonNegativeInt) }),
  }).annotateMerge(
    describe(
      "vcs.diff",
      "Get VCS diff",
      "Retrieve the current git diff for the working tree or against the default branch.",
    ),
  ),
  HttpApiEndpoint.get("vcsDiffRaw", "/vcs/diff/raw", {
    query,
    success: Schema.String.annotate({ description: "Raw VCS diff" }).pipe(
      HttpApiSchema.asText({ contentType: "text/x-diff; charset=utf-8" }),
    ),
  }).annotateMerge(
    describe("vcs.diff.raw", "Get raw VCS diff", "Retrieve a raw patch for current uncommitted changes."),
  ),
  HttpApiEndpoint.post("vcsApply", "/vcs/apply", {
    ...gives(Vcs.ApplyResult, "VCS patch applied"),
    payload: Vcs.ApplyInput,
    error: VcsApplyError,
  }).annotateMerge(describe("vcs.apply", "Apply VCS patch", "Apply a raw patch to the current working tree.")),
] as const

/**
 * All of these answer with a whole list and take nothing but the routing query, so there is no
 * paging or filter. The paths lie at the top level, and the operation ids do not follow them:
 * `/agent` is `app.agents` and `/skill` is `app.skills`. Generated clients go by the ids.
 */
const helpers = [
  HttpApiEndpoint.get("command", "/command", gives(Schema.Array(Command.Info), "List of commands")).annotateMerge(
    describe("command.list", "List commands", "Get a list of all available commands in the ZodezIdez system."),
  ),
  HttpApiEndpoint.get("agent", "/agent", gives(Schema.Array(Agent.Info), "List of agents")).annotateMerge(
    describe("app.agents", "List agents", "Get a list of all available AI agents in the ZodezIdez system."),
  ),
  HttpApiEndpoint.get("skill", "/skill", gives(Schema.Array(Skill.Info), "List of skills")).annotateMerge(
    describe("app.skills", "List skills", "Get a list of all available skills in the ZodezIdez system."),
  ),
  HttpApiEndpoint.get("lsp", "/lsp", gives(Schema.Array(LSP.Status), "LSP server status")).annotateMerge(
    describe("lsp.status", "Get LSP status", "Get LSP server status"),
  ),
  HttpApiEndpoint.get("formatter", "/formatter", gives(Schema.Array(Format.Status), "Formatter status")).annotateMerge(
    describe("formatter.status", "Get formatter status", "Get formatter status"),
  ),
] as const

/**
 * Disposing is a POST because it changes state, and it concerns only the instance that the query
 * names; `/global/dispose` is the one for all. The two tuples are spread last, so an endpoint
 * added to either is served without a change here, but its handler has to be supplied under the
 * same endpoint name. `Path` is given bare, without a description of its success.
 */
export const InstanceApi = instanceApi(
  HttpApiGroup.make("instance")
    .annotateMerge(
      OpenApi.annotations({ title: "instance", description: "Experimental HttpApi instance read routes." }),
    )
    .add(
      HttpApiEndpoint.post("dispose", "/instance/dispose", gives(Schema.Boolean, "Instance disposed")).annotateMerge(
        describe(
          "instance.dispose",
          "Dispose instance",
          "Clean up and dispose the current ZodezIdez instance, releasing all resources.",
        ),
      ),
      HttpApiEndpoint.get("path", "/path", { query, success: Path }).annotateMerge(
        describe(
          "path.get",
          "Get paths",
          "Retrieve the current working directory and related path information for the ZodezIdez instance.",
        ),
      ),
      ...versionControl,
      ...helpers,
    ),
)
