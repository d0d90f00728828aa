// Compiles any graph of the server, and supplies the location service map to a graph that needs one.
import type { Layer } from "effect"
import * as LocationServiceMap from "../location-service-map.ts"
import { buildLocationServiceMap } from "../location-services.ts"
import { makeGlobalNode } from "./app-node.ts"
import * as LayerNode from "./layer-node.ts"

type Replacements = ReadonlyArray<LayerNode.Replacement>

export type Build = <N extends LayerNode.Node>(
  root: N,
  replacements?: Replacements,
) => Layer.Layer<LayerNode.Provides<N>, LayerNode.Failure<N>>

/** The services of the locations see the same replacements as the graph that holds the map. */
export const builder =
  (buildLocationServiceMap: (replacements: Replacements) => Layer.Layer<LocationServiceMap.Service>): Build =>
  (root, replacements = []) => {
    const { node } = LocationServiceMap
    if (!LayerNode.hasUnbound(root, node) || replacements.some(([source]) => source.name === node.name)) {
      return LayerNode.compile(root, replacements)
    }
    const map = makeGlobalNode({
      service: LocationServiceMap.Service,
      layer: buildLocationServiceMap(replacements),
      deps: [],
    })
    return LayerNode.compile(root, [...replacements, [node, map]])
  }

export const build: Build = builder(buildLocationServiceMap)
