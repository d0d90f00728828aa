// Answers the routes for the projects that the server knows.
import * as ProjectV2 from "@zodezidez/core/project"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as InstanceState from "../../effect/instance-state.ts"
import * as InstanceStore from "../../project/instance-store.ts"
import * as Project from "../../project/project.ts"
import { markInstanceForReload } from "../disposal.ts"
import { ProjectNotFoundError } from "../errors.ts"
import { ProjectApi } from "../groups/project.ts"

/**
 * Compares just the fields that decide whether the running instance is out of date. A changed name
 * or icon would not count.
 */
const isSame = (a: Project.Info, b: Project.Info) => a.id === b.id && a.vcs === b.vcs && a.worktree === b.worktree

const notFound = ({ projectID }: Project.NotFoundError) =>
  new ProjectNotFoundError({ projectID, message: `Project not found: ${projectID}` })

export const projectHandlers = HttpApiBuilder.group(
  ProjectApi,
  "project",
  Effect.fnUntraced(function* (handlers) {
    // Only the directories route asks this service; the other routes go through `projects`.
    const identities = yield* ProjectV2.Service
    const instances = yield* InstanceStore.Service
    const projects = yield* Project.Service
    return handlers.handleAll({
      list: Effect.fn("ProjectHttpApi.list")(() => projects.list()),
      current: Effect.fn("ProjectHttpApi.current")(() => Effect.map(projects.current(), ({ project }) => project)),
      initGit: Effect.fn("ProjectHttpApi.initGit")(function* () {
        // The project as the running instance knows it, kept to be compared with the result.
        const { directory, project: before } = yield* InstanceState.context
        // The handler is uninterruptible because a client that leaves after this step would
        // otherwise keep the instance from being marked, and later requests would still see the
        // old project.
        const project = yield* projects.initGit({ directory, project: before })
        // A folder that was under Git already comes back the same, and its instance goes on
        // running. Otherwise the instance is marked with the new project, and the directory
        // becomes its worktree.
        if (!isSame(project, before))
          yield* markInstanceForReload(instances, { directory, worktree: directory, project })
        return project
      }, Effect.uninterruptible),
      update: Effect.fn("ProjectHttpApi.update")(({ params, payload }) =>
        Effect.mapError(projects.update({ ...payload, ...params }), notFound),
      ),
      directories: Effect.fn("ProjectHttpApi.directories")(({ params }) => identities.directories(params)),
    })
  }),
)
