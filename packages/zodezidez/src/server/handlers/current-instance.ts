// A folder can become a repository after its instance has booted, and only a new instance can take turns back in it.
import * as ProjectV2 from "@zodezidez/core/project"
import { AbsolutePath } from "@zodezidez/schema/base"
import { Effect, Semaphore } from "effect"
import { InstanceRef } from "../../effect/instance-ref.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import * as InstanceStore from "../../project/instance-store.ts"
import * as SessionStatus from "../../session/status.ts"

/** Runs what starts a turn. Turns that run in the old instance would end with it, so it stays until they are done. */
export const makeInCurrentInstance = Effect.gen(function* () {
  const identities = yield* ProjectV2.Service
  const instances = yield* InstanceStore.Service
  const statuses = yield* SessionStatus.Service
  // The second of two prompts must not replace the instance in which the first has just begun.
  const turns = yield* Semaphore.make(1)

  const replace = Effect.fnUntraced(function* (directory: string) {
    const instance = yield* instances.load({ directory })
    if (instance.project.vcs || (yield* statuses.list()).size > 0) return instance
    const { vcs } = yield* identities.resolve(AbsolutePath.make(directory))
    return vcs ? yield* instances.reload({ directory }) : instance
  }, turns.withPermit)

  return <A, E, R>(work: Effect.Effect<A, E, R>) =>
    Effect.flatMap(InstanceState.context, ({ directory, project }) =>
      project.vcs ? work : Effect.flatMap(replace(directory), (it) => Effect.provideService(work, InstanceRef, it)),
    )
})
