// What a task works for. Both values are inherited by the tasks that it starts, and are absent unless a request or
// the instance store sets them.
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Context } from "effect"
import type { InstanceContext } from "./instance-context.ts"

export const InstanceRef = Context.Reference<InstanceContext | undefined>("~zodezidez/InstanceRef", {
  defaultValue: () => undefined,
})

export const WorkspaceRef = Context.Reference<WorkspaceID | undefined>("~zodezidez/WorkspaceRef", {
  defaultValue: () => undefined,
})
