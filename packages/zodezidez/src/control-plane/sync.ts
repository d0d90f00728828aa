// The connections to workspaces: a status for each, and for a remote one a task that follows its server and comes back to
// it, however the connection was lost.
import * as FSUtil from "@zodezidez/core/fs-util"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { type ConnectionStatus, Status } from "@zodezidez/schema/workspace-event"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Cause, Effect, Exit, FiberMap } from "effect"
import { GlobalBus } from "../bus/global.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import type { WorkspaceAdapterRuntime } from "./adapter-runtime.ts"
import type { Replica } from "./replica.ts"
import type { Info } from "./workspace-record.ts"
import { connectSSE } from "./workspace-server.ts"

/** In milliseconds. */
const pause = (attempt: number) => Math.min(120_000, 1000 * 2 ** attempt)

/**
 * The tasks belong to the scope in which this is run and are interrupted when it closes. The map
 * of connections is separate: it also holds local workspaces, which have no lasting task, and
 * keeps a status after its task has ended.
 */
export const make = Effect.fnUntraced(function* (adapters: WorkspaceAdapterRuntime, replica: Replica) {
  const flags = yield* RuntimeFlags.Service
  const fs = yield* FSUtil.Service
  const tasks = yield* FiberMap.make<WorkspaceID>()
  const connections = new Map<WorkspaceID, ConnectionStatus>()

  // A status that stays the same is not announced again. The map is updated before the event goes
  // out, so a listener that asks for the status at once gets the new one.
  const setStatus = (workspaceID: WorkspaceID, status: ConnectionStatus["status"]) =>
    Effect.sync(() => {
      if (connections.get(workspaceID)?.status === status) return
      const properties = { workspaceID, status }
      connections.set(workspaceID, properties)
      const payload = { type: Status.type, properties }
      GlobalBus.emit("event", { directory: "global", workspace: workspaceID, payload })
    })

  const failed = (id: WorkspaceID, warning: string, fields: object, cause: Cause.Cause<unknown>) =>
    Effect.andThen(
      setStatus(id, "error"),
      Effect.logWarning(warning, { ...fields, error: errorMessage(Cause.squash(cause)) }),
    )

  // A task that is pausing after an error doesn't count as syncing. That lets startSync replace it
  // and try again at once instead of sitting out a pause of up to two minutes.
  const isSyncing = (id: WorkspaceID) => FiberMap.hasUnsafe(tasks, id) && connections.get(id)?.status !== "error"

  /** The adapter is asked each time: a server that was started again may have another address. */
  const connect = Effect.fnUntraced(function* (workspace: Info) {
    const target = yield* adapters.target(workspace)
    if (target.type === "local") return undefined
    // The stream first: what happens while the history is read waits in it.
    const stream = yield* connectSSE(target)
    yield* replica.syncHistory(workspace.id, target)
    return { target, stream }
  })

  /** One connection, from the attempt to its end. */
  const follow = Effect.fnUntraced(function* (workspace: Info) {
    const { id, name } = workspace
    yield* setStatus(id, "connecting")
    // The failure becomes a value here, so a refused connection leads to the next attempt instead
    // of ending the loop.
    const opened = yield* Effect.exit(connect(workspace))
    if (Exit.isFailure(opened)) {
      yield* failed(id, "failed to connect to global sync", { workspace: name }, opened.cause)
      return "refused"
    }
    yield* setStatus(id, "connected")
    if (!opened.value) return "local"
    // A stream that ends and one that fails differ only in the status they leave; the loop treats
    // both as lost. The scope closes with each connection, before the pause begins.
    yield* Effect.matchCauseEffect(replica.follow(id, opened.value.target, opened.value.stream), {
      onSuccess: () => setStatus(id, "disconnected"),
      onFailure: (cause) => failed(id, "workspace listener failed", { workspaceID: id }, cause),
    })
    return "lost"
  }, Effect.scoped)

  const syncWorkspaceLoop = Effect.fn("Workspace.syncWorkspaceLoop")(function* (workspace: Info) {
    for (let attempt = 0; ; attempt++) {
      const end = yield* follow(workspace)
      if (end === "local") return
      if (end === "lost") attempt = 0
      // Refusals in a row wait 1, 2, 4 seconds and so on, up to 120 from the eighth. A lost
      // connection had worked, so it starts over with 1 second; a refusal right after that waits
      // 2.
      yield* Effect.sleep(pause(attempt))
    }
  })

  const startSync = Effect.fn("Workspace.startSync")(function* (workspace: Info) {
    if (!flags.experimentalWorkspaces) return
    const { id } = workspace
    const found = yield* Effect.exit(adapters.target(workspace))
    // An adapter that fails shows up as a status and a warning, not as a failure of the caller.
    if (Exit.isFailure(found)) return yield* failed(id, "workspace target failed", { workspaceID: id }, found.cause)
    const target = found.value
    if (target.type === "local") {
      return yield* setStatus(id, (yield* fs.existsSafe(target.directory)) ? "connected" : "error")
    }
    if (isSyncing(id)) return
    // This also clears an earlier error before the task has set a status of its own. Otherwise a
    // second call right after this one would not see the workspace as syncing and would replace
    // the new task.
    yield* setStatus(id, "disconnected")
    yield* FiberMap.run(tasks, id, syncWorkspaceLoop(workspace))
  })

  const stopSync = Effect.fn("Workspace.stopSync")(function* (id: WorkspaceID) {
    // The task goes first, since one still running could put its status back into the map.
    // Removing the status announces nothing.
    yield* FiberMap.remove(tasks, id)
    connections.delete(id)
  })

  return { startSync, stopSync, isSyncing, status: () => [...connections.values()] }
})
