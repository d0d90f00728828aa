// Answers the routes for moving a session between the directories of its project.
import * as MoveSession from "@zodezidez/core/control-plane/move-session"
import * as SessionV2 from "@zodezidez/core/session"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as AddedSchema from "../../control-plane/added-schema.ts"
import * as RunningTurns from "../../control-plane/running-turns.ts"
import * as Session from "../../session/session.ts"
import { ControlPlaneApi, MoveSessionError } from "../groups/control-plane.ts"

/**
 * The default branch compiles only while each remaining kind of failure has a `message`; a new
 * kind without one needs its own case.
 */
const messageOf = (failure: MoveSession.Failure) => {
  switch (failure._tag) {
    case "Session.NotFoundError":
      return `Session not found: ${failure.sessionID}`
    case "MoveSession.DestinationProjectMismatchError":
      return "Destination directory belongs to another project"
    case "MoveSession.ApplyChangesError":
      return "Unable to apply your changes in the destination directory. The files may conflict with existing changes."
    default:
      return failure.message
  }
}

export const controlPlaneHandlers = HttpApiBuilder.group(ControlPlaneApi, "controlPlane", (handlers) =>
  Effect.gen(function* () {
    const drains = yield* SessionV2.Service
    const { moveSession } = yield* MoveSession.Service
    const sessions = yield* Session.Service
    // Made once, when the group is built, and shared by all requests that move a session.
    const turns = yield* RunningTurns.make
    const undoAddedSchema = yield* AddedSchema.make
    return handlers.handleAll({
      moveSession: Effect.fn("ControlPlaneHttpApi.moveSession")(({ payload }) => {
        const { sessionID, destination, moveChanges } = payload
        // Only described here and handed to moveSession, which decides when it runs. Turns are
        // stopped before the undo, so that they are no longer at work in the directories it
        // touches. Both ends of the move are treated, and only if changes travel along. A failure
        // in here becomes a defect and so never reaches messageOf.
        const stop = Effect.gen(function* () {
          const session = yield* sessions.get(sessionID)
          yield* turns.stop(session)
          if (moveChanges) yield* Effect.forEach([session.directory, destination.directory], undoAddedSchema)
        }).pipe(Effect.orDie, Effect.provideService(SessionV2.Service, drains))
        // The scope closes when the move ends, whether it succeeded or not, and releases what was
        // acquired in it.
        return Effect.mapError(
          Effect.scoped(moveSession(payload, stop)),
          (failure) => new MoveSessionError({ data: { message: messageOf(failure) } }),
        )
      }),
    })
  }),
)
