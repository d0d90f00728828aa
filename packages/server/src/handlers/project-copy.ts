// Answers the routes for making, removing and refreshing the copies of a project.
import * as Location from "@zodezidez/core/location"
import * as ProjectCopy from "@zodezidez/core/project/copy"
import { ProjectCopyError } from "@zodezidez/protocol/groups/project-copy"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"

interface Failure {
  readonly message: string
  readonly forceRequired?: boolean | undefined
}

const use = <A>(operation: (copies: ProjectCopy.Interface) => Effect.Effect<A, Failure>) =>
  Effect.mapError(
    ProjectCopy.Service.use(operation),
    ({ message, forceRequired }) => new ProjectCopyError({ data: { message, forceRequired } }),
  )

export const ProjectCopyHandler = HttpApiBuilder.group(Api, "server.projectCopy", (handlers) =>
  handlers.handleAll({
    "projectCopy.create": Effect.fnUntraced(function* ({ params, payload }) {
      const { project } = yield* Location.Service
      return yield* use((copies) => copies.create({ ...payload, ...params, sourceDirectory: project.directory }))
    }),
    "projectCopy.remove": ({ params, payload }) => use((copies) => copies.remove({ ...payload, ...params })),
    "projectCopy.refresh": ({ params }) => Effect.asVoid(use((copies) => copies.refresh(params))),
  }),
)
