// The platform's own services as nodes, defined once and shared by every graph.
import * as NodeFileSystem from "@effect/platform-node/NodeFileSystem"
import * as NodePath from "@effect/platform-node/NodePath"
import * as LLMClient from "@zodezidez/llm/route/client"
import * as RequestExecutor from "@zodezidez/llm/route/request-executor"
import { FileSystem, Layer, Path } from "effect"
import { FetchHttpClient, HttpClient } from "effect/http"
import { fetch } from "../util/fetch.ts"
import { makeGlobalNode } from "./app-node.ts"

/**
 * Each node here is one module-level object, and the walker of layer-node.ts caches by object, so
 * within one graph a node is built once.
 */
export const filesystem = makeGlobalNode({ service: FileSystem.FileSystem, layer: NodeFileSystem.layer, deps: [] })
export const path = makeGlobalNode({ service: Path.Path, layer: NodePath.layer, deps: [] })

/**
 * The client takes its fetch function from the context, so this line sends its requests through
 * the `fetch` of util.
 */
const httpLayer = Layer.provide(FetchHttpClient.layer, Layer.succeed(FetchHttpClient.Fetch, fetch))
export const httpClient = makeGlobalNode({ service: HttpClient.HttpClient, layer: httpLayer, deps: [] })
/**
 * A replacement for `httpClient` therefore reaches this node, and `llmClient` through it, since
 * dependencies are swapped by name at any depth.
 */
export const requestExecutor = makeGlobalNode({
  service: RequestExecutor.Service,
  layer: RequestExecutor.layer,
  deps: [httpClient],
})
export const llmClient = makeGlobalNode({ service: LLMClient.Service, layer: LLMClient.layer, deps: [requestExecutor] })
