// The place in which a location's services work. The service has no implementation of its own: the location service
// map binds it anew for each location.
import type { AbsolutePath } from "@zodezidez/schema/base"
import type { Info } from "@zodezidez/schema/location"
import { Context } from "effect"
import * as LayerNode from "./effect/layer-node.ts"

export { Info, Ref, response } from "@zodezidez/schema/location"

export interface Interface extends Info {
  /** Absent outside version control; `store` is the directory that all worktrees of the repository share. */
  readonly vcs?: { readonly type: "git"; readonly store: AbsolutePath } | undefined
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Location") {}

export const node = LayerNode.unbound(Service, "location")
