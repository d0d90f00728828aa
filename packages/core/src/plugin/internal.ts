// Boots a location: adds the built-in plugins and builds each registry once. It runs in the background, and whoever reads
// a registry meanwhile waits for that one only.
import { Effect, Layer } from "effect"
import * as Agent from "../agent.ts"
import * as Catalog from "../catalog.ts"
import * as Command from "../command.ts"
import * as Config from "../config.ts"
import { makeLocationNode } from "../effect/app-node.ts"
import * as Platform from "../effect/app-node-platform.ts"
import * as Event from "../event.ts"
import * as FileSystem from "../filesystem.ts"
import * as FSUtil from "../fs-util.ts"
import * as Global from "../global.ts"
import * as Integration from "../integration.ts"
import * as Location from "../location.ts"
import * as ModelFeed from "../model-feed.ts"
import * as Npm from "../npm.ts"
import * as Plugin from "../plugin.ts"
import * as Reference from "../reference.ts"
import * as Skill from "../skill.ts"
import * as State from "../state.ts"
import type { Services } from "./define.ts"
import type * as PluginHost from "./host.ts"

export { define } from "./define.ts"

/** A plugin that fails is logged, and the others are added all the same. */
export const boot = Effect.fnUntraced(function* (list: ReadonlyArray<PluginHost.Plugin<Services>>) {
  const plugins = yield* Plugin.Service
  // Those that wait for the model feed come last.
  const registries = {
    references: yield* Reference.Service,
    agents: yield* Agent.Service,
    commands: yield* Command.Service,
    skills: yield* Skill.Service,
    integrations: yield* Integration.Service,
    catalog: yield* Catalog.Service,
  }
  const add = ({ id, effect }: PluginHost.Plugin<Services>) =>
    // The load runs in this task, so it finds the services.
    plugins.add(Plugin.ID.make(id), effect as PluginHost.Load).pipe(
      Effect.catchDefect(Effect.fail),
      Effect.catch((error) => Effect.logError("failed to load built-in plugin", { id, error })),
    )
  const addAll: Effect.Effect<void, never, Services> = Effect.forEach(list, add, { discard: true })
  // Stops the loader of the user's plugins first: a rebuild that it waits for would keep the others from being unloaded.
  yield* Effect.addFinalizer(() => Effect.ignoreCause(plugins.remove(Plugin.ID.make("config-plugin"))))
  yield* State.fill(registries, Effect.withSpan(addAll, "PluginInternal.boot"))
})

export const layer = Layer.effectDiscard(
  // Loaded with the first location: the start of the server does not need them.
  Effect.flatMap(
    Effect.promise(() => import("./built-in.ts")),
    ({ builtIn }) => boot(builtIn),
  ),
)

export const node = makeLocationNode({
  name: "plugin-internal",
  layer,
  deps: [
    ...([Catalog.node, Command.node, Plugin.node, Integration.node, Agent.node, Config.node, Location.node] as const),
    ...([
      ModelFeed.node,
      Npm.node,
      Event.node,
      FSUtil.node,
      FileSystem.node,
      Global.node,
      Platform.httpClient,
    ] as const),
    ...([Skill.node, Reference.node] as const),
  ],
})
