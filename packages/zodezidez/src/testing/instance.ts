// For tests of services that belong to a project directory: an instance to run them in, and the events they publish.
import { Effect, Layer } from "effect"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"

export const inInstance = (directory: string, worktree = directory) =>
  Effect.provideService(InstanceRef, { directory, worktree, project: { id: "global" } } as InstanceContext)

/** Stands in for the event bridge, and keeps the type and the data of everything that is published. */
export const recordEvents = () => {
  const published: Array<readonly [type: string, data: any]> = []
  const layer = Layer.mock(EventV2Bridge.Service, {
    publish: (definition, data) =>
      Effect.sync(() => {
        published.push([definition.type, data])
        return {} as never
      }),
  })
  return { published, layer }
}
