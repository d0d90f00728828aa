// For tests of what the session engine does with a model: a provider "local" whose one model "m" is played by the scripted
// server, and hooks in place of plugins.
import type * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as ModelFeed from "@zodezidez/core/model-feed"
import type * as ConfigV1 from "@zodezidez/core/v1/config/config"
import type { TriggerHooks } from "@zodezidez-ai/plugin"
import { Effect, Layer } from "effect"
import * as Config from "../config/config.ts"
import * as Plugin from "../plugin/index.ts"
import type { ModelServer } from "./model-server.ts"

export interface World {
  readonly config?: ConfigV1.Info
  /** Of the provider. */
  readonly options?: object
  /** Of the model. */
  readonly model?: object
  readonly hooks?: TriggerHooks
}

/** A plugin host whose only plugin has these hooks. */
export const hooked = (hooks: TriggerHooks): Plugin.Interface => ({
  init: () => Effect.void,
  list: () => Effect.succeed([hooks]),
  trigger: (name, input, output) =>
    Effect.as(
      Effect.promise(async () => hooks[name]?.(input as never, output as never)),
      output,
    ),
})

export const scripted = (
  models: Pick<ModelServer, "url">,
  { config = {}, options = {}, model = {}, hooks = {} }: World = {},
): ReadonlyArray<LayerNode.Replacement> => {
  const provider = { local: { options: { baseURL: models.url, apiKey: "secret", ...options }, models: { m: model } } }
  const settings = Layer.mock(Config.Service, {
    get: () => Effect.succeed({ provider, ...config } as ConfigV1.Info),
    directories: () => Effect.succeed([]),
  })
  return [
    [Config.node, settings],
    [ModelFeed.node, Layer.mock(ModelFeed.Service, { get: () => Effect.succeed({}) })],
    [Plugin.node, Layer.succeed(Plugin.Service, hooked(hooks))],
  ]
}
