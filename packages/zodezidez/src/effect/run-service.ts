// Carries the current instance and workspace into a task that is started from outside the services' tasks.
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Effect, Fiber } from "effect"
import type { InstanceContext } from "./instance-context.ts"
import { InstanceRef, WorkspaceRef } from "./instance-ref.ts"
import { WorkspaceContext } from "./workspace-context.ts"

export interface References {
  readonly instance: InstanceContext | undefined
  readonly workspace: WorkspaceID | undefined
}

/** What the task that is running right now carries; nothing when none is. */
export const currentReferences = (): References => {
  const fiber = Fiber.getCurrent()
  return { instance: fiber?.getRef(InstanceRef), workspace: fiber?.getRef(WorkspaceRef) }
}

export const attachWith = <A, E, R>(effect: Effect.Effect<A, E, R>, { instance, workspace }: References) => {
  const inInstance = instance ? Effect.provideService(effect, InstanceRef, instance) : effect
  return workspace ? Effect.provideService(inInstance, WorkspaceRef, workspace) : inInstance
}

/** A workspace that the calling code is bound to goes before that of the running task. */
export const attach = <A, E, R>(effect: Effect.Effect<A, E, R>) => {
  const { instance, workspace } = currentReferences()
  return attachWith(effect, { instance, workspace: WorkspaceContext.workspaceID ?? workspace })
}
