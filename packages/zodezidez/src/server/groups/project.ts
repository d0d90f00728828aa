// The projects that the server knows, and the one of the request's directory.
import { Directories } from "@zodezidez/schema/project-directories"
import { ProjectID } from "@zodezidez/schema/project-id"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as Project from "../../project/project.ts"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"
import { ProjectNotFoundError } from "../errors.ts"

/**
 * Declares the HTTP contract for projects. current and initGit name no project, so the query
 * shared here is all they receive to find it by, while update and directories take an ID from the
 * path. Four of the five routes answer with Project.Info, alone or in an array, so a change to
 * that schema reaches them all.
 */
const query = WorkspaceRoutingQuery
/**
 * Kept apart from any error, because update declares ProjectNotFoundError and directories declares
 * none of its own.
 */
const params = { projectID: ProjectID }

/**
 * `/project/current` would also fit the pattern `/project/:projectID`, but that one is declared
 * for PATCH alone, so the two don't meet; a GET added there would share its place with current.
 * Each annotate call gives a new schema, so the descriptions here don't overwrite one another on
 * Project.Info.
 */
export const ProjectApi = instanceApi(
  HttpApiGroup.make("project")
    .annotateMerge(OpenApi.annotations({ title: "project", description: "Experimental HttpApi project routes." }))
    .add(
      HttpApiEndpoint.get("list", "/project", {
        query,
        success: Schema.Array(Project.Info).annotate({ description: "List of projects" }),
      }).annotateMerge(
        describe("project.list", "List all projects", "Get a list of projects that have been opened with ZodezIdez."),
      ),
      HttpApiEndpoint.get("current", "/project/current", {
        query,
        success: Project.Info.annotate({ description: "Current project information" }),
      }).annotateMerge(
        describe(
          "project.current",
          "Get current project",
          "Retrieve the currently active project that ZodezIdez is working with.",
        ),
      ),
      HttpApiEndpoint.post("initGit", "/project/git/init", {
        query,
        success: Project.Info.annotate({ description: "Project information after git initialization" }),
      }).annotateMerge(
        describe(
          "project.initGit",
          "Initialize git repository",
          "Create a git repository for the current project and return the refreshed project info.",
        ),
      ),
      HttpApiEndpoint.patch("update", "/project/:projectID", {
        params,
        query,
        payload: Project.UpdatePayload,
        success: Project.Info.annotate({ description: "Updated project information" }),
        error: ProjectNotFoundError,
      }).annotateMerge(
        describe("project.update", "Update project", "Update project properties such as name, icon, and commands."),
      ),
      HttpApiEndpoint.get("directories", "/project/:projectID/directories", {
        params,
        query,
        success: Directories.annotate({ description: "Project directories" }),
      }).annotateMerge(
        describe(
          "project.directories",
          "List project directories",
          "List known local absolute directories for a project.",
        ),
      ),
    ),
)
