// Runs tests with services of a location. Only the model feed is made up.
import { Effect, Layer, Logger } from "effect"
import * as LayerNode from "../effect/layer-node.ts"
import * as ModelFeed from "../model-feed.ts"
import { locationAt } from "./location.ts"

export const feedOf = (get: () => Effect.Effect<unknown>): LayerNode.Replacement => [
  ModelFeed.node,
  Layer.mock(ModelFeed.Service, { get: get as ModelFeed.Interface["get"] }),
]

/** Keeps the warnings and errors that are logged, each as the JSON of its message and its details. */
export const recordLogs = () => {
  const logs: Array<string> = []
  const logger = Logger.make(({ logLevel, message }) => {
    if (logLevel === "Warn" || logLevel === "Error") logs.push(JSON.stringify(message))
  })
  return { logs, layer: Logger.layer([logger]) }
}

export const servicesAt = <N extends LayerNode.Node>(
  directory: string,
  node: N,
  ...replacements: ReadonlyArray<LayerNode.Replacement>
) => LayerNode.compile(node, [locationAt(directory), feedOf(() => Effect.succeed({})), ...replacements])
