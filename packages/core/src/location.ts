// The place in which a location's services work. The service has no implementation of its own: the location service
// map binds it anew for each location.
import type { AbsolutePath } from "@zodezidez/schema/base"
import type { Info, Ref } from "@zodezidez/schema/location"
import { Context, Effect, Layer } from "effect"
import { makeLocationNode } from "./effect/app-node.ts"
import * as LayerNode from "./effect/layer-node.ts"
import * as Project from "./project.ts"

export { Info, Ref, response } from "@zodezidez/schema/location"

interface Place extends Info {
  /** Absent outside version control; `store` is the directory that all worktrees of the repository share. */
  readonly vcs?: { readonly type: "git"; readonly store: AbsolutePath } | undefined
}

export interface Interface extends Place {
  /** The location as it is by now: its folder may become a repository while its services are up. */
  readonly current: Effect.Effect<Place>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Location") {}

export const node = LayerNode.unbound(Service, "location")

/** The part of a location that names it. */
export const toRef = ({ directory, workspaceID }: Ref): Ref =>
  workspaceID ? { directory, workspaceID } : { directory }

const resolve = Effect.fnUntraced(function* (reference: Ref) {
  const projects = yield* Project.Service
  const look = Effect.map(projects.resolve(reference.directory), ({ id, directory, vcs }): Place => {
    return { ...toRef(reference), project: { id, directory }, ...(vcs && { vcs }) }
  })
  const built = yield* look
  let now = built
  const current = Effect.gen(function* () {
    if (!now.vcs) now = yield* look
    return now
  })
  return Service.of({ ...built, current })
})

/** The node that stands in for `node` among the services of one location. */
export const boundNode = (reference: Ref) => {
  const layer = Layer.effect(Service, resolve(reference))
  return makeLocationNode({ service: Service, layer, deps: [Project.node] })
}
