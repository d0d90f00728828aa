// Compiles the graphs that hold the instance store, whose bootstrap is bound here.
import type { Build } from "@zodezidez/core/effect/app-node-builder"
import type { Replacement } from "@zodezidez/core/effect/layer-node"

export const builderV1 =
  (build: Build, bootstrap: Replacement): Build =>
  (root, replacements = []) =>
    build(root, [...replacements, bootstrap])
