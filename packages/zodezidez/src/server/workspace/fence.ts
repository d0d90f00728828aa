// Lets a client read its own writes. The server of a workspace says in a header how far a request has moved its sessions,
// and the control plane holds the answer back until its copy is as far.
import { Flag } from "@zodezidez/core/flag/flag"
import { isPlainObject } from "@zodezidez/core/util/merge"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Effect } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as EventLog from "../../control-plane/event-log.ts"
import { type SequenceState, sequenceOf } from "../../control-plane/event-log.ts"
import type * as Workspace from "../../control-plane/workspace.ts"

const HEADER = "x-zodezidez-sync"
const READS = ["GET", "HEAD", "OPTIONS"]

/** -1 stands for an aggregate that is gone. */
export const diff = (previous: SequenceState, next: SequenceState): SequenceState =>
  Object.fromEntries(
    [...new Set([...Object.keys(previous), ...Object.keys(next)])]
      .filter((id) => sequenceOf(previous, id) !== sequenceOf(next, id))
      .map((id) => [id, sequenceOf(next, id)]),
  )

export const parse = (headers: Readonly<Record<string, string>>): SequenceState | undefined => {
  try {
    const state: unknown = JSON.parse(headers[HEADER] ?? "null")
    if (!isPlainObject(state)) return undefined
    return Object.fromEntries(Object.entries(state).filter(([, seq]) => Number.isInteger(seq))) as SequenceState
  } catch {
    // A header that can't be read asks for no wait.
    return undefined
  }
}

export const wait = Effect.fnUntraced(function* (
  workspaces: Workspace.Interface,
  workspaceID: WorkspaceID,
  state: SequenceState,
  signal?: AbortSignal,
) {
  yield* Effect.logInfo("waiting for state", { workspaceID, state })
  yield* workspaces.waitForSync(workspaceID, state, signal)
  yield* Effect.logInfo("state fully synced", { workspaceID, state })
})

/** The side of the workspace's server. Any other server lets requests pass untouched. */
export const fence = Effect.map(EventLog.make, ({ load }) => {
  const isWorkspaceServer = !!Flag.ZODEZIDEZ_WORKSPACE_ID
  return <E, R>(handle: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>) =>
    Effect.flatMap(HttpServerRequest, ({ method }) => {
      if (!isWorkspaceServer || READS.includes(method)) return handle
      return Effect.map(Effect.all([load, handle, load]), ([before, response, after]) => {
        const moved = diff(before, after)
        if (Object.keys(moved).length === 0) return response
        return HttpServerResponse.setHeader(response, HEADER, JSON.stringify(moved))
      })
    })
})
