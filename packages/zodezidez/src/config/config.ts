// The configuration of each project directory: one document, merged from every source that has a say, and kept until
// the directory's instance is disposed.
import { existsSync } from "node:fs"
import * as Platform from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Npm from "@zodezidez/core/npm"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { Cause, Context, Effect, Exit, Fiber, Layer } from "effect"
import { HttpClient } from "effect/http"
import * as Account from "../account/account.ts"
import * as Auth from "../auth/index.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as Env from "../env/index.ts"
import * as Directory from "./directory.ts"
import { finish, settings } from "./finish.ts"
import { globalConfigFile, loadGlobal } from "./global.ts"
import * as Layers from "./layers.ts"
import { addLayer, type Info, writable, writableGlobal } from "./merge.ts"
import * as Paths from "./paths.ts"
import { type Updated, updateConfigFile } from "./update.ts"

export { patchJsonc } from "@zodezidez/core/config/edit"
export { configSchemaUrl, normalizeLoadedConfig, resolveLoadedPlugins } from "./document.ts"
export { globalConfigFile, loadGlobal } from "./global.ts"
export { type Info, mergeConfig, mergeConfigConcatArrays, writable, writableGlobal } from "./merge.ts"
export { fetchRemoteJson, substituteWellKnownRemoteConfig } from "./remote.ts"

/** What the user's organisation decides. */
export interface ConsoleState {
  readonly consoleManagedProviders: ReadonlyArray<string>
  readonly activeOrgName?: string
  readonly switchableOrgCount: number
}

/** Configuration that can't be read ends an operation as a defect: one of the errors in core's `v1/config/error.ts`. */
export interface Interface {
  /** The configuration of the current instance. */
  readonly get: () => Effect.Effect<Info>
  /** The user's own files alone; nothing when they can't be read. */
  readonly getGlobal: () => Effect.Effect<Info>
  readonly getConsoleState: () => Effect.Effect<ConsoleState>
  /** The configuration directories of the current instance in the order in which they were read. */
  readonly directories: () => Effect.Effect<ReadonlyArray<string>>
  /** Waits until the packages that plugin files import are installed, or could not be. */
  readonly waitForDependencies: () => Effect.Effect<void>
  /** Changes the project's file. The instance keeps its configuration until it is disposed. */
  readonly update: (patch: Info) => Effect.Effect<void>
  readonly updateGlobal: (patch: Info) => Effect.Effect<Updated>
  /** Forgets the user's own files, so that they are read again. */
  readonly invalidate: () => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Config") {}

/** Reads all layers of a directory and merges them. */
const load = Effect.fn("Config.loadInstanceState")(function* (instance: InstanceContext, global: Effect.Effect<Info>) {
  const directories = yield* Effect.orDie(Paths.directories(instance.directory, instance.worktree))
  const context: Layers.Context = { instance, directories, global, variables: { wellKnown: {}, organisation: {} } }
  const layers = (yield* Effect.forEach(Layers.sources, (source) => source(context))).flat()
  const merged = layers.reduce<Info>((config, layer) => addLayer(config, layer, instance), {})
  const managed = layers.filter((layer) => layer.isOrganisation).flatMap(({ document }) => document.provider ?? {})
  return {
    config: finish(merged, yield* settings),
    directories,
    consoleState: { consoleManagedProviders: managed.flatMap(Object.keys), switchableOrgCount: 0 },
  }
})

export const make = Effect.gen(function* () {
  const scope = yield* Effect.scope
  const services = Context.pick(
    FSUtil.Service,
    Auth.Service,
    Env.Service,
    Account.Service,
    Npm.Service,
    HttpClient.HttpClient,
  )(yield* Effect.context<Layers.Services | Npm.Service>())

  const [global, invalidate] = yield* Effect.cachedInvalidateWithTTL(
    Effect.provideContext(loadGlobal(), services),
    (exit) => (Exit.isSuccess(exit) ? Number.POSITIVE_INFINITY : 0),
  )

  const state = yield* InstanceState.make(
    Effect.fn("Config.state")(function* (instance: InstanceContext) {
      const loaded = yield* load(instance, global)
      const directories = yield* Effect.filter(loaded.directories, (each) => Directory.canPrepare(each, instance))
      yield* Effect.orDie(Effect.forEach(directories, Directory.ensureGitignore, { discard: true }))
      // An install goes on when the instance is disposed meanwhile: the next one needs it too.
      const installs = yield* Effect.forEach(directories, (each) =>
        Effect.forkIn(Directory.installPackages(each, instance), scope),
      )
      return { ...loaded, installs }
    }, Effect.provideContext(services)),
  )

  return Service.of({
    get: Effect.fn("Config.get")(() => InstanceState.use(state, ({ config }) => config)),
    getGlobal: Effect.fn("Config.getGlobal")(function* () {
      return yield* Effect.catchCause(global, (cause) =>
        Cause.hasInterruptsOnly(cause)
          ? Effect.failCause(cause)
          : Effect.as(
              Effect.logError("failed to load global config, using defaults", {
                error: errorMessage(Cause.squash(cause)),
              }),
              {},
            ),
      )
    }),
    getConsoleState: Effect.fn("Config.getConsoleState")(() =>
      InstanceState.use(state, ({ consoleState }) => consoleState),
    ),
    directories: Effect.fn("Config.directories")(() => InstanceState.use(state, ({ directories }) => directories)),
    waitForDependencies: Effect.fn("Config.waitForDependencies")(() =>
      InstanceState.useEffect(state, ({ installs }) => Effect.asVoid(Fiber.awaitAll(installs))),
    ),
    update: Effect.fn("Config.update")(function* (patch) {
      const [json, jsonc] = Paths.fileInDirectory(yield* InstanceState.directory, "zodezidez")
      yield* updateConfigFile(existsSync(jsonc) ? jsonc : json, writable(patch))
    }, Effect.orDie),
    updateGlobal: Effect.fn("Config.updateGlobal")(function* (patch) {
      const updated = yield* updateConfigFile(globalConfigFile(), writableGlobal(patch))
      if (updated.changed) yield* invalidate
      return updated
    }, Effect.orDie),
    invalidate: Effect.fn("Config.invalidate")(() => invalidate),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [FSUtil.node, Auth.node, Env.node, Account.node, Npm.node, Platform.httpClient],
})
export const use = serviceUse(Service)
