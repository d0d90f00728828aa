// Offers the operations of one service to code outside the services' tasks.
import { type Context, Effect, Layer, ManagedRuntime } from "effect"
import * as Observability from "../observability.ts"
import { memoMap } from "./memo-map.ts"

/** The runtime is built when it is first used and kept for the life of the process. */
export const makeRuntime = <I, S, E>(service: Context.Key<I, S>, layer: Layer.Layer<I, E>) => {
  let built: ManagedRuntime.ManagedRuntime<I, E> | undefined
  const runtime = () => {
    built ??= ManagedRuntime.make(Layer.provideMerge(layer, Observability.layer), { memoMap })
    return built
  }
  const call = <A, F>(use: (service: S) => Effect.Effect<A, F, I>) => Effect.flatMap(Effect.service(service), use)

  return {
    runSync: <A, F>(use: (service: S) => Effect.Effect<A, F, I>) => runtime().runSync(call(use)),
    runPromise: <A, F>(use: (service: S) => Effect.Effect<A, F, I>, options?: Effect.RunOptions) =>
      runtime().runPromise(call(use), options),
    runPromiseExit: <A, F>(use: (service: S) => Effect.Effect<A, F, I>, options?: Effect.RunOptions) =>
      runtime().runPromiseExit(call(use), options),
    runFork: <A, F>(use: (service: S) => Effect.Effect<A, F, I>) => runtime().runFork(call(use)),
    runCallback: <A, F>(use: (service: S) => Effect.Effect<A, F, I>) => runtime().runCallback(call(use)),
  }
}
