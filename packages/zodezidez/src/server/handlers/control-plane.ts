// Answers the routes for moving a session between the directories of its project.
import * as MoveSession from "@zodezidez/core/control-plane/move-session"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { ControlPlaneApi, MoveSessionError } from "../groups/control-plane.ts"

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
  Effect.map(MoveSession.Service, ({ moveSession }) =>
    handlers.handleAll({
      moveSession: Effect.fn("ControlPlaneHttpApi.moveSession")(({ payload }) =>
        Effect.mapError(
          moveSession(payload),
          (failure) => new MoveSessionError({ data: { message: messageOf(failure) } }),
        ),
      ),
    }),
  ),
)
