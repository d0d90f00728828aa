// Opens and closes project instances for code outside the services. They are apart from those of any HTTP listener.

import { context, type InstanceContext } from "../effect/instance-context.ts"
import * as InstanceStore from "../project/instance-store.ts"
import { AppRuntime } from "./runtime.ts"

export const load = (input: InstanceStore.LoadInput) => AppRuntime.runPromise(InstanceStore.use.load(input))
export const reloadInstance = (input: InstanceStore.LoadInput) => AppRuntime.runPromise(InstanceStore.use.reload(input))
export const disposeInstance = (instance: InstanceContext) => AppRuntime.runPromise(InstanceStore.use.dispose(instance))
export const disposeAllInstances = () => AppRuntime.runPromise(InstanceStore.use.disposeAll())

/** Runs a function inside the instance of a directory, and disposes the instance whatever becomes of it. */
export const bootstrap = async <A>(directory: string, callback: () => A | PromiseLike<A>): Promise<A> => {
  const instance = await load({ directory })
  try {
    return await context.provide(instance, callback)
  } finally {
    await disposeInstance(instance)
  }
}
