// Prepares a fresh instance: first what it can't do without, then the services that would otherwise start only when they
// are first asked for something.
import { makeGlobalNode } from "@zodezidez/core/effect/app-node"
import { Effect, Layer } from "effect"
import * as Config from "../config/config.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as Format from "../format/index.ts"
import * as LSP from "../lsp/lsp.ts"
import * as Plugin from "../plugin/index.ts"
import * as Snapshot from "../snapshot/index.ts"
import { Service } from "./bootstrap-service.ts"
import * as Project from "./project.ts"
import * as Vcs from "./vcs.ts"

const make = Effect.gen(function* () {
  const config = yield* Config.Service
  const plugins = yield* Plugin.Service
  // Fetched once, when the layer is built; `init` is then called on these same services for every
  // instance.
  const services = [
    yield* LSP.Service,
    yield* Format.Service,
    yield* Vcs.Service,
    yield* Snapshot.Service,
    yield* Project.Service,
  ]

  // Only a description until `run` yields it. Each service's failure, defects included, becomes a
  // warning, so the others still start. They start side by side, so none may rely on another being
  // ready.
  const start = Effect.forEach(
    services,
    (service) => Effect.catchCause(service.init(), (cause) => Effect.logWarning("init failed", { cause })),
    { concurrency: "unbounded", discard: true },
  ).pipe(Effect.withSpan("InstanceBootstrap.init"))

  return Service.of({
    run: Effect.fn("InstanceBootstrap")(function* () {
      // The directory is that of the current instance, so the caller must provide one.
      yield* Effect.logInfo("bootstrapping", { directory: yield* InstanceState.directory })
      // Nothing is caught here or for the plugins: a failure of either ends the boot before any
      // service starts.
      yield* config.get()
      yield* plugins.init()
      // Waits until every service has started or failed.
      yield* start
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [Config.node, Plugin.node, LSP.node, Format.node, Vcs.node, Snapshot.node, Project.node],
})
