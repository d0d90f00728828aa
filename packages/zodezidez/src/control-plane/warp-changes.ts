// Carries the uncommitted changes of the workspace that a session leaves to the place where it goes.
import type { SessionID } from "@zodezidez/schema/session-id"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Effect, Option, Schema } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
import * as InstanceStore from "../project/instance-store.ts"
import * as Vcs from "../project/vcs.ts"
import * as AddedSchema from "./added-schema.ts"
import { SessionWarpHttpError } from "./errors.ts"
import { type Answer, request, type Target } from "./workspace-server.ts"

/** A workspace, and where it is reached. */
export interface Place {
  readonly id: WorkspaceID
  readonly target: Target
}

/**
 * The action has to end with a preposition, since the workspace follows it: "read the changes of
 * session ses_1 in" gives "Failed to read the changes of session ses_1 in workspace ...". The
 * error is only built here; the caller has to yield it.
 */
export const refused = (action: string, sessionID: SessionID, workspaceID: WorkspaceID, { status, body }: Answer) => {
  const message = `Failed to ${action} workspace ${workspaceID}: HTTP ${status} ${body}`
  return new SessionWarpHttpError({ message, workspaceID, sessionID, status, body })
}

const { message, reason } = Vcs.PatchApplyError.fields
/**
 * A body that is not JSON, or has another shape, gives none instead of a failure, so that apply
 * can fall back to the general HTTP error.
 */
const decodeConflict = Schema.decodeUnknownOption(
  Schema.fromJsonString(Schema.Struct({ data: Schema.Struct({ message, reason }) })),
)

export const make = Effect.gen(function* () {
  const instances = yield* InstanceStore.Service
  const vcs = yield* Vcs.Service
  const undoAddedSchema = yield* AddedSchema.make

  const read = Effect.fnUntraced(function* (sessionID: SessionID, { id, target }: Place) {
    if (target.type === "local") return yield* instances.provide({ directory: target.directory }, vcs.diffRaw())
    const answer = yield* request(target, "/vcs/diff/raw")
    return answer.ok
      ? answer.body
      : yield* refused(`read the changes of session ${sessionID} in`, sessionID, id, answer)
  })

  const apply = Effect.fnUntraced(function* (sessionID: SessionID, { id, target }: Place, patch: string) {
    if (target.type === "local") {
      return yield* Effect.asVoid(instances.provide({ directory: target.directory }, vcs.apply({ patch })))
    }
    const answer = yield* request(target, "/vcs/apply", { patch })
    if (answer.ok) return
    const conflict = decodeConflict(answer.body)
    // A patch that doesn't fit on a remote server fails with the same error class as a local one,
    // so callers need to handle only one.
    if (Option.isSome(conflict)) return yield* new Vcs.PatchApplyError(conflict.value.data)
    return yield* refused(`apply the changes of session ${sessionID} in`, sessionID, id, answer)
  })

  /** Without a destination the changes go to the current instance. */
  return Effect.fnUntraced(function* (sessionID: SessionID, source: Place, destination: Place | undefined) {
    const here = { type: "local", directory: yield* InstanceState.directory } as const
    // Both ends are cleared before the changes are read: the source's patch then lacks the added
    // address, and the destination has no such edit of its own to collide with. Remote ends are
    // skipped, as their files are not on this server. The scope spans the whole carry, so a
    // failure in reading or applying puts the addresses back.
    for (const target of [source.target, destination?.target ?? here]) {
      if (target.type === "local") yield* undoAddedSchema(target.directory)
    }
    const patch = yield* read(sessionID, source)
    // Without changes the destination is not contacted at all.
    if (!patch) return
    if (destination) yield* apply(sessionID, destination, patch)
    else yield* vcs.apply({ patch })
  }, Effect.scoped)
})
