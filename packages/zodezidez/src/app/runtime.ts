// Runs operations of the services for code outside of them. The services are built on the first run.
import { memoMap } from "@zodezidez/core/effect/memo-map"
import * as Observability from "@zodezidez/core/observability"
import { type Effect, Layer, ManagedRuntime } from "effect"
import { build } from "../effect/app-node-builder-v1.ts"
import { attach } from "../effect/run-service.ts"
import { services } from "./services.ts"

export const AppLayer = Layer.provideMerge(build(services), Observability.layer)

const runtime = ManagedRuntime.make(AppLayer, { memoMap })
type Services = Layer.Success<typeof AppLayer>

/** Each run goes on with the caller's instance and workspace. */
export const AppRuntime = {
  runSync: <A, E>(task: Effect.Effect<A, E, Services>) => runtime.runSync(attach(task)),
  runPromise: <A, E>(task: Effect.Effect<A, E, Services>, options?: Effect.RunOptions) =>
    runtime.runPromise(attach(task), options),
  runPromiseExit: <A, E>(task: Effect.Effect<A, E, Services>, options?: Effect.RunOptions) =>
    runtime.runPromiseExit(attach(task), options),
  runFork: <A, E>(task: Effect.Effect<A, E, Services>) => runtime.runFork(attach(task)),
  runCallback: <A, E>(task: Effect.Effect<A, E, Services>) => runtime.runCallback(attach(task)),
  /** Ends the services; they have disposed every instance that was loaded here. */
  dispose: () => runtime.dispose(),
}
