// Compiles the graphs that hold the instance store, whose bootstrap is bound here.
import * as AppNodeBuilder from "@zodezidez/core/effect/app-node-builder"
import * as Bootstrap from "../project/bootstrap.ts"
import { bootstrapNode } from "../project/instance-store.ts"

export const build: AppNodeBuilder.Build = (root, replacements = []) =>
  AppNodeBuilder.build(root, [...replacements, [bootstrapNode, Bootstrap.node]])
