// Whether an unfinished answer is abandoned is known only where its session runs, and for the session of a workspace that
// is not the instance in which it is read.
import { Flag } from "@zodezidez/core/flag/flag"
import type { SessionID } from "@zodezidez/schema/session-id"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import * as Workspace from "../../control-plane/workspace.ts"
import { InstanceRef, WorkspaceRef } from "../../effect/instance-ref.ts"
import * as InstanceStore from "../../project/instance-store.ts"
import * as Abandoned from "../../session/abandoned.ts"

/** Reads messages of the request's session as clients should see them. */
export const view = Effect.fnUntraced(function* <P extends { readonly items: ReadonlyArray<V1.WithParts> }, E, R>(
  sessionID: SessionID,
  read: Effect.Effect<P, E, R>,
) {
  const workspaces = yield* Workspace.Service
  const id = yield* WorkspaceRef
  const workspace = id && !Flag.ZODEZIDEZ_WORKSPACE_ID ? yield* workspaces.get(id) : undefined
  const judged = Abandoned.view(sessionID, read)
  if (!workspace) return yield* judged

  // A chat can be read whatever has become of its workspace; the status tells of an adapter that fails.
  const target = yield* Effect.catchDefect(workspaces.target(workspace), () => Effect.undefined)
  if (target?.type !== "local") return yield* read
  const instance = yield* (yield* InstanceStore.Service).running(target.directory)
  return yield* instance ? Effect.provideService(judged, InstanceRef, instance) : judged
})
