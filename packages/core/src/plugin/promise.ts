// Lets a plugin be written with promises: it gets the same host, with a promise for every task.
import { Effect, type Scope } from "effect"
import type { Facility, Host, Plugin } from "./host.ts"

export interface PromisePlugin {
  readonly id: string
  readonly setup: (host: PromiseHost) => unknown
}

type Run = <A>(task: Effect.Effect<A, unknown, Scope.Scope>) => Promise<A>

/** Transforms and hooks are registered in the same way. */
const registering =
  <Subject>(run: Run, register: Facility<Subject>["transform"]) =>
  async (callback: (subject: Subject) => unknown) => {
    const { dispose } = await run(register((subject) => Effect.promise(async () => callback(subject))))
    return { dispose: () => run(dispose) }
  }

const promised = <Draft>(run: Run, { transform, reload }: Facility<Draft>) => ({
  transform: registering(run, transform),
  reload: () => run(reload()),
})

const promisedRegistries = (host: Host, run: Run) => {
  const { active, resolve } = host.integration.connection
  return {
    options: host.options,
    agent: promised(run, host.agent),
    aisdk: { sdk: registering(run, host.aisdk.sdk), language: registering(run, host.aisdk.language) },
    catalog: promised(run, host.catalog),
    command: promised(run, host.command),
    reference: promised(run, host.reference),
    skill: promised(run, host.skill),
    integration: {
      ...promised(run, host.integration),
      connection: {
        active: (...args: Parameters<typeof active>) => run(active(...args)),
        resolve: (...args: Parameters<typeof resolve>) => run(resolve(...args)),
      },
    },
  }
}

export interface PromiseHost extends ReturnType<typeof promisedRegistries> {
  readonly plugin: {
    readonly add: (plugin: PromisePlugin) => Promise<void>
    readonly remove: (id: string) => Promise<void>
  }
}

export const fromPromise = (plugin: PromisePlugin): Plugin => ({
  id: plugin.id,
  effect: Effect.fnUntraced(function* (host) {
    const runWithContext = Effect.runPromiseWith(yield* Effect.context<Scope.Scope>())
    const run: Run = (task) => {
      const promise = runWithContext(task)
      // A plugin that does not wait for it must not end the process. One that does still gets the rejection.
      promise.catch(() => {})
      return promise
    }
    const promiseHost: PromiseHost = {
      ...promisedRegistries(host, run),
      plugin: {
        add: (other) => run(host.plugin.add(fromPromise(other))),
        remove: (id) => run(host.plugin.remove(id)),
      },
    }
    yield* Effect.promise(async () => plugin.setup(promiseHost))
  }),
})
