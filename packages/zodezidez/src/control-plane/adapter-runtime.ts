// Calls adapters, which are ordinary asynchronous code, on behalf of the current instance and workspace. Whatever they
// throw is a defect.
import type { WorkspaceAdapter, WorkspaceAdapterContext, WorkspaceInfo } from "@zodezidez-ai/plugin"
import { Effect } from "effect"
import { fromPromise } from "../effect/bridge.ts"
import { InstanceRef, WorkspaceRef } from "../effect/instance-ref.ts"
import type { Adapters } from "./adapters.ts"
import type { Info } from "./workspace-record.ts"

const call = <A>(member: (context: WorkspaceAdapterContext) => A | PromiseLike<A>) =>
  Effect.flatMap(Effect.all({ instance: InstanceRef, workspaceID: WorkspaceRef }), (context) =>
    fromPromise(() => member(context)),
  )

export const make = ({ getAdapter }: Adapters) => ({
  configure: (adapter: WorkspaceAdapter, info: WorkspaceInfo) => call((context) => adapter.configure(info, context)),
  create: (
    adapter: WorkspaceAdapter,
    info: WorkspaceInfo,
    environment: Readonly<Record<string, string | undefined>>,
    from?: WorkspaceInfo,
  ) => call((context) => adapter.create(info, environment, from, context)),
  list: (adapter: WorkspaceAdapter) => call((context) => adapter.list?.(context) ?? []),
  remove: (info: Info) => call((context) => getAdapter(info.projectID, info.type).remove(info, context)),
  target: (info: Info) => call((context) => getAdapter(info.projectID, info.type).target(info, context)),
})

export type WorkspaceAdapterRuntime = ReturnType<typeof make>
