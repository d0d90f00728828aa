// Answers the routes for the workspaces of a project.
import * as SessionV2 from "@zodezidez/core/session"
import { Cause, Effect, Fiber } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Workspace from "../../control-plane/workspace.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import { notFound } from "../errors.ts"
import { VcsApplyError } from "../groups/instance.ts"
import { ApiWorkspaceCreateError, ApiWorkspaceWarpError, WorkspaceApi } from "../groups/workspace.ts"

/**
 * An effect and not a value: each yield reads the project of the request at hand.
 */
const project = Effect.map(InstanceState.context, ({ project }) => project)

/**
 * Takes unknown, because a squashed cause can be anything. A thrown string, or an Error without a
 * message, gives "Workspace creation failed".
 */
const createError = (error: unknown) =>
  new ApiWorkspaceCreateError({
    data: { message: (error instanceof Error && error.message) || "Workspace creation failed" },
  })

/**
 * The first two failures have an answer of their own, and a patch that doesn't apply also keeps
 * its reason. All others share the general warp error.
 */
const warpError = (failure: Workspace.WarpFailure) => {
  const { message } = failure
  if (failure._tag === "WorkspaceNotFoundError") return notFound(message)
  if (failure._tag === "VcsPatchApplyError") return new VcsApplyError({ data: { message, reason: failure.reason } })
  return new ApiWorkspaceWarpError({ data: { message } })
}

export const workspaceHandlers = HttpApiBuilder.group(
  WorkspaceApi,
  "workspace",
  Effect.fnUntraced(function* (handlers) {
    const workspaces = yield* Workspace.Service
    // `sessionWarp` needs this service from its environment. `warp` provides it before `toTheEnd`,
    // which accepts only work without open requirements.
    const engine = yield* SessionV2.Service
    // The scope of the group, not of a request. Work forked into it outlives the request, and is
    // interrupted when the scope closes.
    const scope = yield* Effect.scope
    /** It goes on when the client leaves, but may wait for another server, and so must not keep this one from stopping. */
    const toTheEnd = <A, E>(work: Effect.Effect<A, E>) => Effect.flatMap(Effect.forkIn(work, scope), Fiber.join)

    return handlers.handleAll({
      adapters: Effect.fn("WorkspaceHttpApi.adapters")(function* () {
        return yield* workspaces.listAdapters((yield* project).id)
      }),
      list: Effect.fn("WorkspaceHttpApi.list")(() => Effect.flatMap(project, workspaces.list)),
      create: Effect.fn("WorkspaceHttpApi.create")(function* ({ payload }) {
        // `projectID` comes after the spread, so the project of the instance wins. A missing
        // `extra` is stored as null.
        const input = { ...payload, extra: payload.extra ?? null, projectID: (yield* project).id }
        // Catches the whole cause, so defects and interruptions are reported as a failed creation
        // too, not just expected errors. `squash` picks one error out of it.
        return yield* Effect.catchCause(toTheEnd(workspaces.create(input)), (cause) =>
          Effect.fail(createError(Cause.squash(cause))),
        )
      }),
      syncList: Effect.fn("WorkspaceHttpApi.syncList")(function* () {
        // The request waits for the sync, but a client that leaves does not stop it.
        yield* toTheEnd(workspaces.syncList(yield* project))
      }),
      status: Effect.fn("WorkspaceHttpApi.status")(function* () {
        // `status` takes no project, so its result is narrowed here. With workspaces "a" and "b"
        // in this project, an entry for "c" is left out.
        const ids = new Set((yield* workspaces.list(yield* project)).map(({ id }) => id))
        return (yield* workspaces.status()).filter(({ workspaceID }) => ids.has(workspaceID))
      }),
      remove: Effect.fn("WorkspaceHttpApi.remove")(({ params }) => toTheEnd(workspaces.remove(params.id))),
      warp: Effect.fn("WorkspaceHttpApi.warp")(({ payload: { id, sessionID, copyChanges } }) =>
        workspaces
          .sessionWarp({ workspaceID: id, sessionID, copyChanges })
          .pipe(Effect.provideService(SessionV2.Service, engine), toTheEnd, Effect.mapError(warpError)),
      ),
    })
  }),
)
