// The plugin host. It loads the plugins of each project directory once, keeps what they return, and lets them take part
// wherever the server triggers a hook.

import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import type * as EventV2 from "@zodezidez/core/event"
import { NamedError } from "@zodezidez/core/util/error"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { promiseTry } from "@zodezidez/core/util/promise-try"
import * as SessionV1 from "@zodezidez/schema/v1/session"
import type { Hooks, Plugin, PluginOptions, Trigger, Triggers } from "@zodezidez-ai/plugin"
import { Context, Effect, Layer, Predicate } from "effect"
import * as Auth from "../auth/index.ts"
import * as Config from "../config/config.ts"
import type { Origin } from "../config/plugin.ts"
import * as EffectBridge from "../effect/bridge.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as PluginInput from "./input.ts"
import { experimentalWebSocketsEnabled, internalPlugins } from "./internal.ts"
import * as PluginLoader from "./loader.ts"
import { pluginsOf } from "./module.ts"
import * as ServerAccess from "./server-access.ts"
import { parsePluginSpecifier } from "./shared.ts"
import type { Host } from "./sign-in/host.ts"

export type { Hooks } from "@zodezidez-ai/plugin"
export { experimentalWebSocketsEnabled } from "./internal.ts"

/** Every operation is about the plugins of the current instance, which the first one loads. */
export interface Interface {
  /**
   * Calls a hook of all plugins that have it, one after the other, and gives the output as they left it. A hook that
   * fails ends the caller's operation as a defect: that is how a plugin refuses something.
   */
  readonly trigger: <Name extends Trigger>(
    name: Name,
    input: Triggers[Name]["input"],
    output: Triggers[Name]["output"],
  ) => Effect.Effect<Triggers[Name]["output"]>
  /** What the plugins returned, in the order in which they were loaded. */
  readonly list: () => Effect.Effect<ReadonlyArray<Hooks>>
  readonly init: () => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Plugin") {}

/** Calls code of a plugin. Its failure is logged and harms nobody else. */
const attempt = (run: () => unknown, failure: string, details?: Readonly<Record<string, string>>) =>
  EffectBridge.fromPromise(run).pipe(
    Effect.catchDefect((error) => Effect.logError(failure, { ...details, error: errorMessage(error) })),
  )

/** What the user reads when a configured plugin could not be loaded. */
const failureText = (spec: string, stage: PluginLoader.FailureStage, error: unknown) => {
  if (stage === "load") return `Failed to load plugin ${spec}: ${errorMessage(error)}`
  const message = errorMessage((error instanceof Error && error.cause) || error)
  if (stage === "compatibility") return `Plugin ${spec} skipped: ${message}`
  if (stage === "entry") return `Failed to load plugin ${spec}: ${message}`
  const { pkg, version } = parsePluginSpecifier(spec)
  return `Failed to install plugin ${pkg}@${version}: ${message}`
}

const make = Effect.gen(function* () {
  const auth = yield* Auth.Service
  const config = yield* Config.Service
  const events = yield* EventV2Bridge.Service
  const flags = yield* RuntimeFlags.Service
  const server = yield* ServerAccess.Service

  const loadExternal = Effect.fnUntraced(function* (items: ReadonlyArray<Origin>) {
    if (items.length === 0) return []
    yield* config.waitForDependencies()
    const { fork } = yield* EffectBridge.make()
    const publish = (message: string) =>
      fork(events.publish(SessionV1.Event.Error, { error: new NamedError.Unknown({ message }).toObject() }))
    return yield* EffectBridge.fromPromise(() =>
      PluginLoader.loadExternal({
        items,
        kind: "server",
        report: { error: ({ plan }, _retry, stage, error) => void publish(failureText(plan.spec, stage, error)) },
      }),
    )
  })

  /** Hands the directory's events to the plugins while they are being published. */
  const forwardEvents = Effect.fnUntraced(function* (directory: string, loaded: ReadonlyArray<Hooks>) {
    const { fork } = yield* EffectBridge.make()
    const listener: EventV2.Listener = ({ id, type, location, data }) =>
      Effect.sync(() => {
        if (location?.directory !== directory) return
        for (const hooks of loaded) {
          if (!hooks.event) continue
          promiseTry(() => hooks.event?.({ event: { id, type, properties: data } })).catch((error) =>
            fork(Effect.logError("plugin event hook failed", { type, error: errorMessage(error) })),
          )
        }
      })
    yield* Effect.acquireRelease(events.listen(listener), (remove) => remove)
  })

  const makeHost = Effect.map(
    Effect.suspend(() => EffectBridge.make()),
    ({ promise, fork }): Host => ({
      get: (providerID) => promise(auth.get(providerID)),
      replace: (providerID, expected, next) => promise(auth.replace(providerID, expected, next)),
      warn: (message, error) => void fork(Effect.logWarning(message, { error: errorMessage(error) })),
      experimentalWebSockets: experimentalWebSocketsEnabled({ enabled: flags.experimentalWebSockets }),
    }),
  )

  const load = Effect.fn("Plugin.state")(function* (instance: InstanceContext) {
    const loaded: Array<Hooks> = []
    const input = PluginInput.make(instance, server)
    const start = async (plugins: ReadonlyArray<Plugin>, options?: PluginOptions) => {
      for (const plugin of plugins) {
        const hooks: unknown = await plugin(input, options)
        if (Predicate.isObject(hooks)) loaded.push(hooks)
      }
    }

    const configuration = yield* config.get()
    const host = yield* makeHost
    for (const { name, plugin } of flags.disableDefaultPlugins ? [] : internalPlugins) {
      yield* attempt(() => start([(input) => plugin(input, host)]), "failed to load internal plugin", { name })
    }
    for (const external of yield* loadExternal((!flags.pure && configuration.plugin_origins) || [])) {
      const { spec, options } = external
      yield* attempt(async () => start(await pluginsOf(external), options), "failed to load plugin", { path: spec })
    }
    for (const hooks of loaded) yield* attempt(() => hooks.config?.(configuration), "plugin config hook failed")

    yield* forwardEvents(instance.directory, loaded)
    yield* Effect.addFinalizer(() =>
      Effect.forEach(loaded, (hooks) => attempt(() => hooks.dispose?.(), "plugin dispose hook failed")),
    )
    return loaded
  })
  const state = yield* InstanceState.make(load)

  return Service.of({
    trigger: Effect.fn("Plugin.trigger")(function* (name, input, output) {
      if (!name) return output
      for (const hooks of yield* InstanceState.get(state)) {
        const hook = hooks[name] as ((...args: ReadonlyArray<unknown>) => unknown) | undefined
        if (hook) yield* EffectBridge.fromPromise(() => hook.call(hooks, input, output))
      }
      return output
    }),
    list: Effect.fn("Plugin.list")(() => InstanceState.get(state)),
    init: Effect.fn("Plugin.init")(() => Effect.asVoid(InstanceState.get(state))),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Auth.node, Config.node, EventV2Bridge.node, RuntimeFlags.node, ServerAccess.node],
})
export const use = serviceUse(Service)
