// The place in which a location's services work. The service has no implementation of its own: the location service
// map binds it anew for each location.
import type { AbsolutePath } from "@zodezidez/schema/base"
import type { Info, Ref } from "@zodezidez/schema/location"
import { Context, Effect, Layer } from "effect"
import { makeLocationNode } from "./effect/app-node.ts"
import * as LayerNode from "./effect/layer-node.ts"
import * as Project from "./project.ts"

export { Info, Ref, response } from "@zodezidez/schema/location"

export interface Interface extends Info {
  /** Absent outside version control; `store` is the directory that all worktrees of the repository share. */
  readonly vcs?: { readonly type: "git"; readonly store: AbsolutePath } | undefined
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Location") {}

export const node = LayerNode.unbound(Service, "location")

/** The part of a location that names it. */
export const toRef = ({ directory, workspaceID }: Ref): Ref =>
  workspaceID ? { directory, workspaceID } : { directory }

const resolve = Effect.fnUntraced(function* ({ directory, workspaceID }: Ref) {
  const project = yield* Project.Service
  const { id, directory: root, vcs } = yield* project.resolve(directory)
  return Service.of({
    directory,
    ...(workspaceID && { workspaceID }),
    project: { id, directory: root },
    ...(vcs && { vcs }),
  })
})

/** The node that stands in for `node` among the services of one location. */
export const boundNode = (reference: Ref) => {
  const layer = Layer.effect(Service, resolve(reference))
  return makeLocationNode({ service: Service, layer, deps: [Project.node] })
}
